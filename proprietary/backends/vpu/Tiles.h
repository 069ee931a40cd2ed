#pragma once

#include <algorithm>

#include "proprietary/backends/vpu/LocalMemory.h"

// Cut tensors into tiles that fit the DSP's local memory. These functions serve several operations.
// engines/PlanTiles.h has functions that each write the tiles into one type of parameter record.

namespace quiren::vpu {

inline uint64_t CountElements(const Dims3& dims) { return uint64_t{dims.d} * dims.w * dims.h; }
inline uint64_t CountElements(const Dims4& dims) {
  return uint64_t{dims.d} * dims.w * dims.h * dims.n;
}

// Buffers in local memory take multiples of 64 bytes, which adds up to 63 bytes to their size.
// Functions that look for a tile usually keep this much memory free for each buffer.
inline constexpr uint32_t kAlignmentReserve = 64;

// Returns memorySize - reserve, or 0 if `reserve` is larger. Tells how much memory is left for
// tiles.
constexpr uint64_t SubtractOrZero(uint64_t memorySize, uint64_t reserve) {
  return memorySize - std::min(memorySize, reserve);
}

// Returns how large each of two buffers in a bank of `bankSize` bytes may be. Some memory is kept
// free, because the sizes of buffers are rounded up.
constexpr uint64_t GetMaxSizeOfTwoBuffers(uint64_t bankSize) {
  return SubtractOrZero(bankSize, 2 * kAlignmentReserve) / 2;
}

// Returns the extents of tiles that fit into `available` bytes, for a tensor with the extents
// `whole`. If several rows fit, a tile has as many whole rows as fit. Otherwise, it has as many
// pixels of one row as fit, which can be all of them. If at most one pixel fits, the tile has as
// many channels of one pixel as fit, but at least one, even if there is no room for it.
//
// `rowBytes`, `columnBytes` and `elementBytes` tell how much memory the operation needs for each
// row, for each pixel of a row, and for each channel of a pixel. Usually, that includes its result.
Dims3 FitTile(const Dims3& whole, uint64_t available, uint64_t rowBytes, uint64_t columnBytes,
              uint64_t elementBytes);
// Like FitTile, but takes the limits themselves: how many rows fit into the memory, how many pixels
// of a single row, and how many channels of a single pixel.
Dims3 LimitTile(const Dims3& whole, uint64_t maxRows, uint64_t maxColumns, uint64_t maxChannels);

// Returns the extents of tiles that fit into a memory for `available` elements, for a tensor with
// the extents `whole`. If several images of the batch fit, a tile has as many whole images as fit.
// Otherwise, it has as many rows of one image as fit, which can be all of them. If at most one row
// fits, the tile has as many columns of one row as fit, or else as many channels of one pixel. If
// not even the smallest tile fits, returns it anyway.
//
// The axes in `keptAxes` are never cut. Bit 0 stands for the channels, bit 1 for the columns, bit 2
// for the rows and bit 3 for the batch. An operation that reduces these axes can also need memory
// for its results: `resultSize` is the size of one result, measured in elements of the tile.
Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize = 0);

// The tiles into which a command cuts its operand.
struct TilePlan {
  Dims3 tile;                // extents of one tile
  uint32_t memTileSize = 0;  // bytes that the buffers and the table, if any, take in a bank
};

// Returns how many buffers the DSP needs if each image of a batch is one tile. With two, it can
// load the next image while it computes one.
constexpr uint32_t CountBuffers(uint32_t batch) { return batch > 1 ? 2 : 1; }

// The functions below return std::nullopt if not even the smallest tile fits.

// Plans tiles for operations on 8-bit numbers that write their result over the tile that they read.
// If the bank has room for `buffersForImage` buffers of the size of `image`, the whole image is one
// tile. Otherwise, the image is cut, and the bank gets two buffers for its tiles: the DSP can load
// one tile while it computes another. `tableBytes` is the size of a table that the operation keeps
// in the bank, beside its tiles.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& image, uint32_t buffersForImage,
                                         uint32_t bankSize, uint32_t tableBytes = 0);

// Like PlanInPlaceTiles(), but always plans two buffers, and keeps some memory free for their
// alignment. So the image can be cut even if two buffers of its size would just fit into the bank.
std::optional<TilePlan> CutInPlaceTiles(const Dims3& image, uint32_t bankSize,
                                        uint32_t tableBytes = 0);

// Plans tiles for operations that write their result beside the tile that they read. Operand and
// result have the same extents. If the operand is a single image that fits into the smaller bank,
// it lies in one bank and the result in the other, and `memTileSize` counts only one of them.
// Otherwise, each tile shares the smaller bank with its result.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory);

}  // namespace quiren::vpu
