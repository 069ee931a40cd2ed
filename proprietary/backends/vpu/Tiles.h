#pragma once

#include <algorithm>

#include "proprietary/backends/vpu/LocalMemory.h"

// How tensors are cut into tiles that fit the DSP's local memory. What serves one operation alone
// stands with its engine.

namespace quiren::vpu {

inline uint64_t CountElements(const Dims3& dims) { return uint64_t{dims.d} * dims.w * dims.h; }
inline uint64_t CountElements(const Dims4& dims) {
  return uint64_t{dims.d} * dims.w * dims.h * dims.n;
}

// What is left of a bank when so many bytes of it are in use.
constexpr uint64_t SubtractReserve(uint64_t bank, uint64_t reserve) {
  return bank - std::min(bank, reserve);
}

// As many rows as fit; if it isn't two, one row and as many columns; if it isn't two either, one
// pixel and as many channels, one at least. `row`, `column` and `element` are the bytes that one of
// each needs of those available.
Dims3 FindTile(const Dims3& whole, uint64_t available, uint64_t row, uint64_t column,
               uint64_t element);
// The same, by how many of each fit.
Dims3 FindTile(const Dims3& whole, uint64_t rows, uint64_t columns, uint64_t elements);

// Cuts extents as far as needed, pictures first, then rows, columns and channels: as many as fit,
// but if it isn't two, one, and the next axis is cut as well. Those of `keptAxes` stay whole: bit 0
// is channels, bit 3 pictures. `available` counts elements; for all that lies along the kept axes,
// there is one result, which takes as much as `resultSize` of them.
Dims4 CutTile(const Dims4& whole, uint32_t keptAxes, uint64_t available, uint32_t resultSize = 0);

// A tile, and the memory that it takes with all that belongs to it.
struct TilePlan {
  Dims3 tile;
  uint32_t memTileSize = 0;
};
// Nothing when no tile fits.

// For operations on 8-bit numbers that write their result over the tile that they read: the whole
// tensor in one tile, or tiles in two buffers, so that the next one is read meanwhile. `tables` are
// bytes that the operation keeps beside its tiles.
std::optional<TilePlan> PlanInPlaceTiles(const Dims3& whole, uint32_t batch, uint32_t bank,
                                         uint32_t tables = 0, bool triesWhole = true);

// For operations whose operand and result lie apart: one tile has each of them in a bank of its
// own, of which it counts one; several share the smaller bank.
std::optional<TilePlan> PlanPairedTiles(const Dims3& whole, uint32_t batch, uint32_t elementSize,
                                        const LocalMemory& memory);

}  // namespace quiren::vpu
