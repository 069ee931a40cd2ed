#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

// The tiles into which a feature map is cut. For the input of a resize, `step` and `smallerBy` are
// those of its result.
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

  // Overwrites `config` with tiles whose results have the size `oTile`. Returns false if no input
  // tiles can be derived for them.
  bool Derive(const TileSize& oTile, TileEncodeConfig& config) const;
  // Overwrites `config` with tiles of the first of two fused commands. They compute what the tiles
  // of the second one, `consumer`, read. Returns false if no input tiles can be derived for them.
  bool DeriveProducer(const TileEncodeConfig& consumer, TileEncodeConfig& config) const;

 private:
  // Notes which axes a transpose exchanges, apart from its step kSwapsRowsFirst. `transposeCode` is
  // a sum of TransposeStep.
  void SetExchangedAxes(uint8_t transposeCode);
  void CalculateScales(compiler::TargetId::Kind target, const MemberInfo& resize);
  // If the command has a transpose, exchanges the axes of its tiles back. For columns and channels,
  // this function only exchanges the numbers of tiles, and GetComputedTiles their extents.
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
  // For a resize: how many columns and rows of the input it moves on for each one of the result.
  double scaleX_ = 0, scaleY_ = 0;
};

}  // namespace quiren::zuna::V1_X::tile
