#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

// The tiles into which a feature map is cut.
struct Tiles {
  TileSize size;        // of most tiles
  TileSize step;        // from the start of a tile to the start of the next one
  NNPadding smallerBy;  // how many rows or columns the tiles at each edge have less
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
  // Notes which axes a transpose exchanges. `transposeCode` is a sum of TransposeStep.
  void SetTranspose(uint8_t transposeCode);
  void SetScales(compiler::TargetId::Kind target, const MemberInfo& resize);
  // Sets cTile and iTile, with their steps and modifiers, from oTile. Returns false if a tile reads
  // nothing, or if a command can't describe what the tiles read.
  bool DeriveInputs(TileEncodeConfig& config) const;
  // The steps of DeriveInputs, in this order.
  void ExchangeAxesBack(TileEncodeConfig& config) const;
  Tiles GetComputedTiles(const Tiles& results, TileEncodeConfig& config) const;
  Tiles GetReadTiles(const Tiles& computed, TileEncodeConfig& config) const;

  const TileLayerInfo& info_;
  // The convolution or the resize of the command, or nullptr. It reads the command's input.
  const MemberInfo* convolutionOrResize_ = nullptr;
  // The pool, or the layer that moves blocks of pixels into channels or the batch, or back. It is
  // nullptr if the command has none.
  const MemberInfo* poolOrRearranger_ = nullptr;
  bool swapsChannels_ = false;  // whether a transpose exchanges columns with channels
  bool swapsRows_ = false;      // whether it then exchanges columns with rows, as its last step
  // Whether a transpose exchanges columns with channels, and `poolOrRearranger_` runs before it.
  bool swapsAfterPool_ = false;
  // For a resize: how many columns and rows of the input it moves on for each one of the result.
  double scaleX_ = 0, scaleY_ = 0;
};

}  // namespace quiren::zuna::V1_X::tile
