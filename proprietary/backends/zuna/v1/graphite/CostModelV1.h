#pragma once

#include "proprietary/backends/zuna/graphite/TileCosts.h"

namespace quiren::zuna::V1_X {

// What plans cost on ZUNA 1.5, 1.7 and 2.0. Layer by layer, data moves while others are computed,
// and the longer of both counts.
class CostModel : public graphite::CostModel {
 public:
  // The bandwidth of L1 and L2, in MB/s, is not the same for everybody who makes plans.
  CostModel(compiler::TargetId::Kind target, const CompilerOptions& options,
            uint32_t chipBandwidth);

  bool Describe(const graphite::TiledLayer& layer, graphite::LayerWork& work) const override;
  uint64_t GetLatency(std::span<const graphite::LayerWork> layers) override;
  uint32_t GetFusionLength(const qir::Layer& first) const override;

 private:
  const compiler::TargetId::Kind target_;
  const CompilerOptions& options_;
  const uint32_t chipBandwidth_;
  ChipMemory memory_;
};

}  // namespace quiren::zuna::V1_X
