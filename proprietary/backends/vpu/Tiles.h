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
// `whole`. A tile has as many rows as fit. If fewer than two rows fit, it is one row or a part of
// it. If fewer than two pixels of a row fit either, it has some channels of one pixel, but at least
// one, even if that doesn't fit.
//
// `rowBytes`, `columnBytes` and `elementBytes` tell how much memory the operation needs for each
// row, for each pixel of a row, and for each channel of a pixel. Usually, that includes its result.
Dims3 FitTile(const Dims3& whole, uint64_t available, uint64_t rowBytes, uint64_t columnBytes,
              uint64_t elementBytes);
// Like FitTile, but takes the limits themselves: how many rows fit into the memory, how many pixels
// of a single row, and how many channels of a single pixel.
Dims3 LimitTile(const Dims3& whole, uint64_t maxRows, uint64_t maxColumns, uint64_t maxChannels);

// Returns the extents of tiles that fit into a memory for `available` elements, for a tensor with
// the extents `whole`. Cuts the batch first, then rows, columns and channels: a tile has as many
// images as fit; if fewer than two fit, it is one image or a part of it, and so on. If not even
// the smallest tile fits, returns it anyway.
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
// The tile is a whole image of the batch if `buffersForImage` buffers for it fit into the bank.
// Otherwise it is a part of an image, and has two buffers. `tableBytes` is the size of a table that
// the operation keeps in the bank, beside its tiles.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& image, uint32_t buffersForImage,
                                         uint32_t bankSize, uint32_t tableBytes = 0);

// Like PlanInPlaceTiles(), but always has two buffers, and leaves a reserve for their alignment. So
// the tile can be smaller than an image that would just fit.
std::optional<TilePlan> CutInPlaceTiles(const Dims3& image, uint32_t bankSize,
                                        uint32_t tableBytes = 0);

// Plans tiles for operations that write their result beside the tile that they read. Operand and
// result have the same extents. If the operand is a single image that fits into the smaller bank,
// it lies in one bank and the result in the other, and `memTileSize` counts only one of them.
// Otherwise, each tile shares the smaller bank with its result.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory);

}  // namespace quiren::vpu
