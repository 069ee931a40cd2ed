#include "compiler/graphite/Ranges.h"

#include <llvm/ADT/STLExtras.h>

#include <algorithm>

namespace quiren::compiler::graphite {

Range Unite(Range a, Range b) {
  const uint32_t begin = std::min(a.begin, b.begin);
  return {begin, std::max(a.GetEnd(), b.GetEnd()) - begin};
}

Ranges MakeRanges(llvm::ArrayRef<uint32_t> sizes) {
  Ranges ranges;
  uint32_t begin = 0;
  for (const uint32_t size : sizes) {
    ranges.push_back({begin, size});
    begin += size;
  }
  return ranges;
}

std::vector<uint32_t> SplitLargerFirst(uint32_t total, uint32_t count) {
  return SplitWithGranule(total, 1, count);
}

std::vector<uint32_t> SplitWithGranule(uint32_t total, uint32_t granule, uint32_t count) {
  granule = std::max(granule, 1u);
  count = std::max(count, 1u);
  const uint32_t granules = total / granule;
  std::vector<uint32_t> sizes(count, granules / count * granule);
  for (uint32_t i = 0; i < granules % count; ++i) sizes[i] += granule;
  sizes.back() += total % granule;
  llvm::erase(sizes, 0u);
  return sizes;
}

std::vector<uint32_t> SplitEvenly(uint32_t total, uint32_t count) {
  std::vector<uint32_t> sizes(count, total / count);
  sizes.back() += total % count;
  return sizes;
}

std::vector<uint32_t> GetPrimeFactors(uint32_t number) {
  std::vector<uint32_t> factors;
  for (uint32_t factor = 2; uint64_t{factor} * factor <= number; ++factor) {
    for (; number % factor == 0; number /= factor) factors.push_back(factor);
  }
  if (number > 1) factors.push_back(number);
  return factors;
}

// Returns how many tiles to make along each axis, so that there are `maxTiles` in all, or fewer.
// Goes through the prime factors of `maxTiles`, the largest first. For each factor, cuts the axis
// along which tiles are longest into that many parts. For instance, 12 has the factors 3, 2 and 2.
// Then 100 rows and 60 columns are cut into 3 parts along H, 2 along W, and 2 along H again.
Grid ChooseGrid(const qir::Dimensions& dims, const std::array<bool, 4>& canCut,
                const Grid& minSizeToCut, uint32_t maxTiles) {
  Grid grid = {1, 1, 1, 1};
  std::array<uint32_t, 4> tileSize;
  std::copy_n(dims.begin(), 4, tileSize.begin());
  const std::vector<uint32_t> factors = GetPrimeFactors(maxTiles);
  for (const uint32_t factor : llvm::reverse(factors)) {
    // Find the axis along which tiles are longest. Leave out axes that can't be cut, and those
    // along which tiles are too short to be cut again.
    int longest = -1;  // no axis yet
    for (int axis = 0; axis < 4; ++axis) {
      if (!canCut[axis] || tileSize[axis] < minSizeToCut[axis]) continue;
      if (longest < 0 || tileSize[axis] >= tileSize[longest]) longest = axis;
    }
    if (longest < 0) break;
    tileSize[longest] /= factor;
    grid[longest] *= factor;
  }
  return grid;
}

}  // namespace quiren::compiler::graphite
