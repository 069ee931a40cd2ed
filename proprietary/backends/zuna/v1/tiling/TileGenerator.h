#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>
#include <llvm/ADT/SmallVector.h>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"
#include "proprietary/backends/zuna/v1/tiling/TileRules.h"

// Which sizes of tiles are tried, and in which order.

namespace quiren::zuna::V1_X::tile {

using TileGenerators = llvm::SmallVector<TileGenerator, 5>;

// Makes generators for a command, or for the second of two that share their tiles. Where they take
// a block, sizes are multiples of its sides.
class TileGeneratorFactory {
 public:
  // From mode 3 on large tiles aren't left out.
  TileGeneratorFactory(const TileLayerInfo& info, bool isFused, uint32_t mode);

  // For all ways to cut the picture, the channels, or both.
  std::array<TileSize, 4> GetSmallestTiles() const {
    return {{{w_.min, h_.min, c_.min},
             {w_.min, h_.min, c_.max},
             {w_.max, h_.max, c_.min},
             {w_.max, h_.max, c_.max}}};
  }

  // To learn whether there are tiles at all: the most likely ones, then from the smallest up.
  TileGenerators MakeGeneral() const;
  // To find good ones: each generator cuts other sides.
  TileGenerators MakeByKind(const TileSize& block) const;
  // For results of 1 or 4 channels, which are never cut.
  TileGenerators MakeForFewChannels(const TileSize& block) const;
  // ZUNA 1.5 enlarges pictures in columns or in slices of channels.
  TileGenerators MakeForEnlarging() const;
  TileGenerators MakeShrinkAll(const TileSize& block) const;

 private:
  struct Side {
    TileAxis Make(uint32_t start, uint32_t last, uint32_t step, bool isGrowing) const;
    TileAxis Fix(uint32_t size) const { return Make(size, size, 1, /*isGrowing=*/true); }
    TileAxis Grow() const { return Make(min, max, 1, /*isGrowing=*/true); }
    TileAxis Shrink(uint32_t start, uint32_t step) const {
      return Make(start, min, step, /*isGrowing=*/false);
    }

    uint32_t min = 1, max = 1;
    uint32_t alignment = 1;
    uint32_t unit = 1;  // of the first size
  };
  uint32_t GetReduced(const Side& side, uint32_t step) const;
  TileAxis ShrinkReduced(const Side& side, uint32_t step) const;
  TileAxis Shrink(const Side& side, uint32_t step) const;
  TileAxis GrowChannels(uint32_t step) const;

  Side w_, h_, c_;
  bool isConvolution_ = false;
  bool isReduced_ = false;
};

}  // namespace quiren::zuna::V1_X::tile
