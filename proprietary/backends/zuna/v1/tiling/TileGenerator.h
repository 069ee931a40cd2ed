#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>
#include <llvm/ADT/SmallVector.h>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"

// Which sizes of tiles are tried, and in which order.

namespace quiren::zuna::V1_X::tile {

using TileGenerators = llvm::SmallVector<TileGenerator, 5>;

// Makes generators of tile sizes. The sizes are those of a tile of the command's result (oTile).
// Functions with a parameter `block` generate multiples of the block's extents. Only the first size
// along an axis can be another number. For example, if the result has 20 columns and the block has
// 8, the widths can be 20, 16 and 8.
class TileGeneratorFactory {
 public:
  // `info` is the command, or the second of two fused commands if `isFused`. Below mode 3 (see
  // TilingSettings) the search for good tiles skips many large ones, which makes it faster.
  TileGeneratorFactory(const TileLayerInfo& info, bool isFused, uint32_t mode);

  // Returns the smallest tile for each way to cut the result: along rows, columns and channels,
  // only along rows and columns, only along channels, and not at all.
  std::array<TileSize, 4> GetSmallestTiles() const {
    return {{{w_.min, h_.min, c_.min},
             {w_.min, h_.min, c_.max},
             {w_.max, h_.max, c_.min},
             {w_.max, h_.max, c_.max}}};
  }

  // Returns generators for a search that ends with the first tile that fits, whether it is a good
  // one or not. If only one size is possible, there is a single generator, for this size. Otherwise
  // there are three:
  // - a single size, with all rows and columns, and as few channels as possible
  // - a single size, with all channels, and as few rows and columns as possible
  // - many sizes, from small to large along all axes
  TileGenerators MakeGeneral() const;
  // Returns generators for a search for good tiles. A convolution has several, each of which cuts
  // the result along other axes. Other commands have a single one.
  TileGenerators MakeByKind(const TileSize& block) const;
  // Returns generators for good tiles of results with 1 or 4 channels, which are never cut along
  // the channels.
  TileGenerators MakeForFewChannels(const TileSize& block) const;
  // Returns generators for resizes on ZUNA 1.5 that enlarge both the width and the height. The
  // tiles of such a resize must have the full height of its result.
  TileGenerators MakeForEnlarging() const;
  // Returns a single generator that cuts the result along all axes, from large tiles to small ones.
  TileGenerators MakeShrinkAll(const TileSize& block) const;

 private:
  // Sets `c_`, the numbers of channels that a tile can have.
  void SetChannels(const TileLayerInfo& info, bool isFused);

  // The sizes that a tile can have along one axis.
  struct Side {
    TileAxis Make(uint32_t start, uint32_t last, uint32_t step, bool isGrowing) const;
    // One size only.
    TileAxis Fix(uint32_t size) const { return Make(size, size, 1, /*isGrowing=*/true); }
    // Sizes from the smallest up.
    TileAxis Grow() const { return Make(min, max, 1, /*isGrowing=*/true); }
    // Sizes from `start` down to the smallest.
    TileAxis Shrink(uint32_t start, uint32_t step) const {
      return Make(start, min, step, /*isGrowing=*/false);
    }

    uint32_t min = 1, max = 1;
    uint32_t alignment = 1;          // all sizes but `max` are multiples of this
    uint32_t firstSizeMultiple = 1;  // the first size that is tried is a multiple of this
  };
  uint32_t GetReducedStart(const Side& side, uint32_t step) const;
  TileAxis ShrinkReduced(const Side& side, uint32_t step) const;
  TileAxis Shrink(const Side& side, uint32_t step) const;
  TileAxis GrowChannels(uint32_t step) const;

  Side w_, h_, c_;
  bool isConvolution_ = false;
  bool skipsLargeTiles_ = false;  // to make the search faster
};

}  // namespace quiren::zuna::V1_X::tile
