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

// Divides an axis into parts whose sizes differ by at most 1. Larger parts come first: 10 positions
// in 4 parts gives 3, 3, 2, 2. If `total` is less than `count`, there are only `total` parts.
std::vector<uint32_t> SplitLargerFirst(uint32_t total, uint32_t count);
// Divides an axis into parts that begin at multiples of `granule`, and whose sizes differ by at
// most `granule`. With granule 16, 80 positions in 3 parts gives 32, 32, 16. If `total` isn't a
// multiple of `granule`, the last part also gets the remainder: 100 positions in 3 parts gives 32,
// 32, 36. Parts that would be empty are left out.
std::vector<uint32_t> SplitWithGranule(uint32_t total, uint32_t granule, uint32_t count);
// Divides an axis into parts of the same size. The last part also gets the remainder: 10 positions
// in 3 parts gives 3, 3, 4. `count` must be from 1 to `total`.
std::vector<uint32_t> SplitEvenly(uint32_t total, uint32_t count);

// Returns the prime factors in ascending order: 2, 2, 3 for 12.
std::vector<uint32_t> GetPrimeFactors(uint32_t number);

// A number for each axis, in the order N, H, W, C. Mostly these are the numbers of tiles along the
// axes. A Grid can also be the position of one tile among all tiles, or the size of a tile.
using Grid = std::array<uint32_t, 4>;
inline uint32_t CountTiles(const Grid& grid) { return grid[0] * grid[1] * grid[2] * grid[3]; }

// Returns how many tiles to make along each axis of a tensor, so that there are `maxTiles` in all,
// or fewer. Goes through the prime factors of `maxTiles`, the largest first. For each factor, cuts
// the axis along which tiles are longest into that many parts. An axis is only cut if `canCut` is
// true for it, and if its tiles have at least `minSizeToCut` positions before the cut. After the
// cut, they can have fewer: if `minSizeToCut` is 8, 9 rows can be cut into 3 tiles of 3 rows. An
// axis can even get more tiles than it has positions.
Grid ChooseGrid(const qir::Dimensions& dims, const std::array<bool, 4>& canCut,
                const Grid& minSizeToCut, uint32_t maxTiles);

}  // namespace quiren::compiler::graphite
