#pragma once

#include "proprietary/backends/zuna/Tiles.h"
#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

// Lists the sizes of tiles that a search tries for the last step, and in which order.

namespace quiren::zuna::V3_0 {

// All sizes between two corners: a width, a height and a number of channels each. A search walks
// from the first corner to the last.
using TileBox = TileGenerator;
using TileBoxes = llvm::SmallVector<TileBox, 6>;

class TileCandidateSpace {
 public:
  // `smallest` and `largest` are the limits of tiles that make sense.
  TileCandidateSpace(const TileContext& context, ConvWeightMode weightMode,
                     const TileSize& smallest, const TileSize& largest);

  // Adds a box from one corner to the other. Sizes change by multiples of `steps`, and are rounded
  // to what the engines compute at once.
  void AddBox(const TileSize& from, const TileSize& to, const TileSize& steps = {1, 1, 1});
  // Adds a box whose only tile is the whole output.
  void AddFullOutputBox();
  // Adds a box with the only tile that suits fully connected layers.
  void AddFCBox();
  // Add boxes in which tiles shrink along the axes of their names.
  void AddHeightShrinkBox(const TileSize& steps);
  void AddWidthHeightShrinkBox(const TileSize& steps);
  void AddAllShrinkBox(const TileSize& steps);
  // Adds the box of AddAllShrinkBox. For 2-D convolutions, adds other boxes before it, in which
  // tiles change along some axes only. In one of them, the number of channels grows.
  void AddShrinkBoxes(const TileSize& steps);

  TileBoxes boxes;

 private:
  // Returns the size from which tiles shrink. Its width and height are normally half of the
  // output's, since larger ones would cut the output into just as many, but less even parts. Its
  // channels are those of `largest_`.
  TileSize GetHalf(const TileSize& steps) const;

  const TileCtx& last_;
  const TilingFlags flags_;
  const TileSize smallest_, largest_;
  TileSize alignment_ = {1, 1, 16};
};

}  // namespace quiren::zuna::V3_0
