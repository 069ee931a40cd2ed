#pragma once

#include <llvm/ADT/SmallVector.h>

#include <array>
#include <cstdint>
#include <vector>

#include "qir/Dimensions.h"

// How an axis is cut.

namespace quiren::compiler::graphite {

// N, H, W or C of a tensor with four axes.
using Axis = qir::Dimensions::Index;
inline constexpr std::array<Axis, 4> kAxes = {qir::Dimensions::N, qir::Dimensions::H,
                                              qir::Dimensions::W, qir::Dimensions::C};

// Neighbouring positions along an axis.
struct Range {
  uint32_t begin = 0, size = 0;
  uint32_t GetEnd() const { return begin + size; }
  bool operator==(const Range&) const = default;
};

// One for each tile that stands along the axis.
using Ranges = llvm::SmallVector<Range, 4>;

// The smallest range that has both.
Range Unite(Range a, Range b);

// What the caller asked for, one behind the other.
Ranges MakeRanges(llvm::ArrayRef<uint32_t> sizes);

// `count` parts of nearly the same size, the larger ones first. Fewer when there isn't enough.
std::vector<uint32_t> SplitLargerFirst(uint32_t total, uint32_t count);
// The same in multiples of `granule`; the last part also has what is left over.
std::vector<uint32_t> SplitWithGranule(uint32_t total, uint32_t granule, uint32_t count);
// All of the same size but for the last one, which also has what is left over.
std::vector<uint32_t> SplitEvenly(uint32_t total, uint32_t count);

// Of 12: 2, 2, 3.
std::vector<uint32_t> GetPrimeFactors(uint32_t number);

// A number for each axis of a tensor.
using Grid = std::array<uint32_t, 4>;
inline uint32_t CountTiles(const Grid& grid) { return grid[0] * grid[1] * grid[2] * grid[3]; }

// How many tiles to make along each axis: as many as asked for, or fewer. The longest axis that may
// be cut, and hasn't come below the smallest tile, is cut next.
Grid ChooseGrid(const qir::Dimensions& dims, const std::array<bool, 4>& canCut,
                const Grid& smallestTile, uint32_t tiles);

}  // namespace quiren::compiler::graphite
