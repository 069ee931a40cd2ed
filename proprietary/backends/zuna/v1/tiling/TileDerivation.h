#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

// How a feature map is cut into tiles. If it is the input of a resize, only `size` is in pixels of
// this input. `step` and `smallerBy` are in pixels of the result of the resize.
struct Tiles {
  TileSize size;        // of most tiles
  TileSize step;        // from the start of a tile to the start of the next one
  NNPadding smallerBy;  // how many fewer rows or columns the tiles at each edge have
  TileSize counts;
};

// Calculates which part of its input a command reads for a tile of its result. See TileEncodeConfig
// for the three stages of a tile: this goes from the last, oTile, to cTile and then to iTile.
//
// `info` must outlive this object, which serves for any number of tile sizes.
class TileDerivation {
 public:
  TileDerivation(compiler::TargetId::Kind target, const TileLayerInfo& info);

  // Cuts the command's result into tiles of the size `oTile`, and calculates what each of them
  // reads of the input. Sets `config` to these tiles. Returns false if the input can't be cut
  // accordingly.
  bool Derive(const TileSize& oTile, TileEncodeConfig& config) const;
  // Sets `config` to the tiles of the first of two fused commands. `consumer` has the tiles of the
  // second command. What the second command reads for a tile is a tile of the first command's
  // result. Returns false if the input of the first command can't be cut accordingly.
  bool DeriveProducer(const TileEncodeConfig& consumer, TileEncodeConfig& config) const;

 private:
  // Sets `swapsChannels_`, `swapsRows_` and `swapsAfterPool_`. `transposeCode` is a sum of
  // TransposeStep. Its step kSwapsRowsFirst is ignored, since it takes place while the command
  // reads its input.
  void SetExchangedAxes(uint8_t transposeCode);
  void CalculateScales(compiler::TargetId::Kind target, const MemberInfo& resize);
  // Reverses the command's transpose, if it has one, for the tiles in `config`. For the step
  // kSwapsRowsLast, exchanges their columns and rows. For the step kSwapsChannels, exchanges
  // `tileCount.w` and `tileCount.c`, and GetComputedTiles later exchanges the extents.
  void ExchangeAxesBack(TileEncodeConfig& config) const;
  // Sets cTile and iTile, with their steps and modifiers, from oTile. Returns false for some tiles
  // of transposed convolutions, which a command can't describe.
  bool DeriveInputs(TileEncodeConfig& config) const;
  // The steps of DeriveInputs, in this order.
  Tiles GetComputedTiles(const Tiles& results, TileEncodeConfig& config) const;
  Tiles GetReadTiles(const Tiles& computed, TileEncodeConfig& config) const;

  const TileLayerInfo& info_;
  // The convolution or the resize of the command, or nullptr. It reads the command's input.
  const MemberInfo* convolutionOrResize_ = nullptr;
  // The pool, SpaceToDepthLayer, SpaceToBatchLayer or DepthToSpaceLayer of the command, or nullptr.
  const MemberInfo* poolOrRearranger_ = nullptr;
  bool swapsChannels_ = false;  // whether a transpose exchanges columns with channels
  bool swapsRows_ = false;      // whether a transpose has the step kSwapsRowsLast
  // Whether a transpose exchanges columns with channels, and `poolOrRearranger_` runs before it.
  bool swapsAfterPool_ = false;
  // For a resize: the distances in its input between neighbouring columns (`scaleX_`) and rows
  // (`scaleY_`) of its result. They are about 0.5 if the image becomes twice as large.
  double scaleX_ = 0, scaleY_ = 0;
};

}  // namespace quiren::zuna::V1_X::tile
