#pragma once

#include "proprietary/backends/zuna/Tiles.h"
#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

// Which sizes of tiles a search tries for the last step, and in which order.

namespace quiren::zuna::V3_0 {

// A box of sizes, which is walked from its first corner to the last.
using TileBox = TileGenerator;
using TileBoxes = llvm::SmallVector<TileBox, 6>;

class TileCandidateSpace {
 public:
  // Between the smallest and the largest tile that make sense.
  TileCandidateSpace(const TileContext& context, ConvWeightMode weightMode,
                     const TileSize& smallest, const TileSize& largest);

  // Grows or shrinks from one corner to the other, by multiples of `steps`.
  void AddBox(const TileSize& from, const TileSize& to, const TileSize& steps = {1, 1, 1});
  void AddFullOutputBox();
  void AddFCBox();
  void AddHeightShrinkBox(const TileSize& steps);
  void AddWidthHeightShrinkBox(const TileSize& steps);
  void AddAllShrinkBox(const TileSize& steps);
  // Boxes that cut other sides each.
  void AddShrinkBoxes(const TileSize& steps);

  TileBoxes boxes;

 private:
  // The largest size below half of the output, from which on several tiles are alike.
  TileSize GetHalf(const TileSize& steps) const;

  const TileCtx& last_;
  const TilingFlags flags_;
  const TileSize smallest_, largest_;
  TileSize alignment_ = {1, 1, 16};
};

}  // namespace quiren::zuna::V3_0
