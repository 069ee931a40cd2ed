#pragma once

#include "proprietary/backends/zuna/Tiles.h"
#include "proprietary/backends/zuna/v3/tiling/StepTiles.h"

// Lists the tile sizes that a search tries for the output of the last step, in the order in which
// it tries them.

namespace quiren::zuna::V3_0 {

// A box is a range of tile sizes. Each of its two corners is a width, a height and a number of
// channels. A search tries sizes from the first corner to the last one, until one fits.
using TileBox = TileGenerator;
using TileBoxes = llvm::SmallVector<TileBox, 6>;

// Collects boxes.
class TileCandidateSpace {
 public:
  // No tile size will be smaller than `smallest`, except for fully connected layers. The functions
  // with "Shrink" in their names normally add no tile size that is larger than `largest`.
  TileCandidateSpace(const TileContext& context, ConvWeightMode weightMode,
                     const TileSize& smallest, const TileSize& largest);

  // Adds a box, which is a range of tile sizes, that goes from the size `from` to the size `to`.
  // Between them, widths, heights and numbers of channels are normally multiples of `increments`,
  // and of what the engines compute at once.
  void AddBox(const TileSize& from, const TileSize& to, const TileSize& increments = {1, 1, 1});
  // Adds a box whose only tile is the whole output.
  void AddFullOutputBox();
  // Adds a box with a single tile size, for fully connected layers.
  void AddFCBox();
  // Each of these functions adds a box, which is a range of tile sizes, that goes from larger tiles
  // to smaller ones. The function's name tells along which axes they get smaller.
  void AddHeightShrinkBox(const TileSize& increments);
  void AddWidthHeightShrinkBox(const TileSize& increments);
  void AddAllShrinkBox(const TileSize& increments);
  // Adds the box of AddAllShrinkBox, where the tiles get smaller along all axes. For 2-D
  // convolutions, first adds boxes where the tile size only changes along some axes, such as the
  // height.
  void AddShrinkBoxes(const TileSize& increments);

  TileBoxes boxes;

 private:
  // Returns the tile size with which a search should begin if it goes from larger tiles to smaller
  // ones. It normally has half of the output's width and height. Larger tiles would be just as
  // many, but less even: for 40 rows, for example, 28 + 12 rows instead of 20 + 20. The size has as
  // many channels as `largest_`.
  TileSize GetShrinkStart(const TileSize& increments) const;
  void AddWidthShrinkBox(const TileSize& increments);
  void AddChannelGrowBox(const TileSize& increments);

  const TileCtx& last_;
  const TilingFlags canBeCut_;
  const TileSize smallest_, largest_;
  TileSize alignment_ = {1, 1, 16};
};

}  // namespace quiren::zuna::V3_0
