#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

// Calculates which part of its input a command reads for a tile of its result. See TileEncodeConfig
// for the three stages of a tile: this goes from the last, oTile, to cTile and then to iTile.
//
// `info` must outlive this object, which serves for any number of tile sizes.
class TileDerivation {
 public:
  TileDerivation(compiler::TargetId::Kind target, const TileLayerInfo& info);

  // Overwrites `config` with tiles whose results have the size `oTile`. Returns false if such a
  // tile reads nothing.
  bool Derive(const TileSize& oTile, TileEncodeConfig& config) const;
  // Overwrites `config` with tiles of the first of two fused commands. They compute what the tiles
  // of the second one, `consumer`, read. Returns false if such a tile reads nothing.
  bool DeriveProducer(const TileEncodeConfig& consumer, TileEncodeConfig& config) const;

 private:
  // Notes which axes a transpose exchanges. `transposeCode` is a sum of TransposeStep.
  void SetTranspose(uint8_t transposeCode);
  // Sets cTile and iTile, with their steps and modifiers, from oTile. Returns false if a tile reads
  // nothing.
  bool DeriveInputs(TileEncodeConfig& config) const;
  // The steps of DeriveInputs, in this order.
  void ExchangeAxesBack(TileEncodeConfig& config) const;
  bool DeriveComputedTiles(TileEncodeConfig& config) const;
  bool DeriveReadTiles(TileEncodeConfig& config) const;
  // Sets cTile for a command with a pool, or with a layer that moves blocks of pixels.
  void DeriveGathererInput(TileEncodeConfig& config) const;
  // Set iTile from cTile, for a resize, for a convolution and for a transposed one.
  void DeriveResizeInput(TileEncodeConfig& config) const;
  void DeriveConvolutionInput(TileEncodeConfig& config) const;
  bool DeriveTransposedInput(TileEncodeConfig& config) const;
  // Returns the extents that a layer of the command reads to compute a tile of its result.
  TileSize GetWindow(const MemberInfo& member, const TileSize& tile) const;

  const TileLayerInfo& info_;
  // The layer that reads the command's input if it is a convolution or a resize, else nullptr.
  const MemberInfo* reader_ = nullptr;
  // The pool, or the layer that moves pixels into channels or the batch or back; else nullptr.
  const MemberInfo* gatherer_ = nullptr;
  bool swapsChannels_ = false;  // whether a transpose exchanges columns with channels
  bool swapsRows_ = false;      // whether it then exchanges columns with rows, as its last step
  // Whether a transpose exchanges columns with channels, and the gatherer runs before it.
  bool hasGathererBeforeSwap_ = false;
  double scaleX_ = 0,
         scaleY_ = 0;  // of a resize: input columns and rows for each one of the result
};

}  // namespace quiren::zuna::V1_X::tile
