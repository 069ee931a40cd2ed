#pragma once

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

namespace quiren::zuna::V1_X::tile {

// Works out which tiles of its input a command reads. Made once for a command, whose description
// must outlive it.
class TileDerivation {
 public:
  TileDerivation(compiler::TargetId::Kind target, const TileLayerInfo& info);

  // Starts the record anew, with results in tiles of this size. False when a tile reads nothing.
  bool Derive(const TileSize& oTile, TileEncodeConfig& config) const;
  // Likewise for the first of two commands: its results are what the tiles of the second one read.
  bool DeriveProducer(const TileEncodeConfig& consumer, TileEncodeConfig& config) const;

 private:
  bool DeriveInputs(TileEncodeConfig& config) const;
  void DeriveGathered(TileEncodeConfig& config) const;
  void DeriveConvolved(TileEncodeConfig& config) const;
  bool DeriveTransposed(TileEncodeConfig& config) const;
  TileSize GetWindow(const MemberInfo& member, const TileSize& tile) const;

  const TileLayerInfo& info_;
  const MemberInfo* reader_ = nullptr;  // the convolution or resize, which reads the input, or null
  const MemberInfo* gatherer_ = nullptr;  // the pool or rearrangement behind it, or null
  bool swapsRows_ = false;                // a transpose exchanges columns with rows
  bool swapsChannels_ = false;            // or with channels,
  bool swapsGathered_ = false;            // and it stands behind the gatherer
  double scaleX_ = 0, scaleY_ = 0;        // of a resize
};

}  // namespace quiren::zuna::V1_X::tile
