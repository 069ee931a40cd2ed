#pragma once

#include <algorithm>

#include "proprietary/backends/vpu/LocalMemory.h"

// Cutting tensors into tiles that fit the DSP's local memory. These functions serve several
// operations; those for a single operation stand beside its engine.

namespace quiren::vpu {

inline uint64_t CountElements(const Dims3& dims) { return uint64_t{dims.d} * dims.w * dims.h; }
inline uint64_t CountElements(const Dims4& dims) {
  return uint64_t{dims.d} * dims.w * dims.h * dims.n;
}

// Returns how many bytes are left of a bank of `bank` bytes when `reserve` of them are in use, or 0
// if that is more than the bank has.
constexpr uint64_t SubtractReserve(uint64_t bank, uint64_t reserve) {
  return bank - std::min(bank, reserve);
}

// Returns the extents of tiles that fit into `available` bytes, for a tensor with the extents
// `whole`. A tile has as many rows as fit. If fewer than two rows fit, it is one row or a part of
// it. If fewer than two pixels of a row fit either, it has some channels of one pixel, but at least
// one.
//
// `row`, `column` and `element` are the bytes that the operation needs for each row, for each pixel
// of a row, and for each channel of a pixel.
Dims3 FindTile(const Dims3& whole, uint64_t available, uint64_t row, uint64_t column,
               uint64_t element);
// The same for callers that know how many rows, pixels of a row, and channels of a pixel fit.
Dims3 FindTile(const Dims3& whole, uint64_t rows, uint64_t columns, uint64_t elements);

// Returns the extents of tiles that fit into the memory of `available` elements, for a tensor with
// the extents `whole`. Cuts the batch first, then rows, columns and channels: a tile has as many
// images as fit; if fewer than two fit, it is a part of one image, and so on. A tile has at least
// one element, even if that doesn't fit.
//
// The axes in `keptAxes` are never cut. Bit 0 stands for the channels, bit 1 for the columns, bit 2
// for the rows and bit 3 for the batch. An operation that reduces these axes also needs memory for
// its results: `resultSize` is that of one result, in elements of the tile.
Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize = 0);

// The extents of the tiles into which a command cuts its operand.
struct TilePlan {
  Dims3 tile;
  uint32_t memTileSize = 0;  // bytes of local memory for all buffers of the command
};

// Both functions below return std::nullopt if not even the smallest tile fits.

// For operations on 8-bit numbers that write their result over the tile that they read. The tile is
// a whole image of the batch if that fits and `triesWhole` is set. Where there are several tiles,
// they take turns in two buffers, so that the DSP can load the next one while it computes. `bank`
// is the size of the bank; `tables` are the bytes that the operation keeps there beside its tiles.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& whole, uint32_t batch, uint32_t bank,
                                         uint32_t tables = 0, bool triesWhole = true);

// For operations that write their result beside the tile that they read. If the whole operand fits,
// it lies in one bank and the result in the other, and `memTileSize` counts only one of them. If
// there are several tiles, operand and result share the smaller bank.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory);

}  // namespace quiren::vpu
