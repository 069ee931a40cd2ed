#pragma once

#include <llvm/ADT/SmallVector.h>

#include <array>
#include <cstdint>
#include <vector>

#include "qir/Dimensions.h"

// How the axes of a tensor are cut into ranges. A tile is a part of a tensor: one range of each
// axis.

namespace quiren::compiler::graphite {

// An axis of a tensor that has four axes: batch (N), height (H), width (W) or channels (C).
using Axis = qir::Dimensions::Index;
inline constexpr std::array<Axis, 4> kAxes = {qir::Dimensions::N, qir::Dimensions::H,
                                              qir::Dimensions::W, qir::Dimensions::C};

// `size` positions along an axis, from `begin` on.
struct Range {
  uint32_t begin = 0, size = 0;
  uint32_t GetEnd() const { return begin + size; }
  bool operator==(const Range&) const = default;
};

// The ranges of all tiles along an axis. They may overlap.
using Ranges = llvm::SmallVector<Range, 4>;

// Returns the smallest range that contains both `a` and `b`.
Range Unite(Range a, Range b);

// Returns ranges of these sizes. The first begins at 0, each other one where the one before it
// ends.
Ranges MakeRanges(llvm::ArrayRef<uint32_t> sizes);

// These functions divide an axis of `total` positions into `count` parts and return their sizes.

// Sizes differ by at most 1, and larger parts come first: 10 in 4 parts gives 3, 3, 2, 2. With
// fewer than `count` positions there are fewer parts.
std::vector<uint32_t> SplitLargerFirst(uint32_t total, uint32_t count);
// Like SplitLargerFirst, but all sizes except the last are multiples of `granule`: 100 in 3 parts
// with granule 16 gives 32, 32, 36.
std::vector<uint32_t> SplitWithGranule(uint32_t total, uint32_t granule, uint32_t count);
// All parts have the same size, and the last one also gets the remainder: 10 in 3 parts gives 3,
// 3, 4. `count` must be from 1 to `total`.
std::vector<uint32_t> SplitEvenly(uint32_t total, uint32_t count);

// Returns the prime factors in ascending order: 2, 2, 3 for 12.
std::vector<uint32_t> GetPrimeFactors(uint32_t number);

// A number for each axis, in the order N, H, W, C. Mostly these are the numbers of tiles along the
// axes. A Grid can also be the position of one tile among all tiles, or the size of a tile.
using Grid = std::array<uint32_t, 4>;
inline uint32_t CountTiles(const Grid& grid) { return grid[0] * grid[1] * grid[2] * grid[3]; }

// Returns how to cut a tensor into `maxTiles` tiles, or fewer: how many there are along each axis.
// It cuts the axis along which tiles are longest, again and again, by the prime factors of
// `maxTiles`. It doesn't cut an axis if `canCut` is false for it, or if tiles are already shorter
// there than `minSizeToCut` says. The last cut can make them shorter than that, or ask for more
// tiles than the axis has positions.
Grid ChooseGrid(const qir::Dimensions& dims, const std::array<bool, 4>& canCut,
                const Grid& minSizeToCut, uint32_t maxTiles);

}  // namespace quiren::compiler::graphite
