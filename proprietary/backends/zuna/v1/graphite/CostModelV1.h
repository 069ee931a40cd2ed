#pragma once

#include "proprietary/backends/zuna/graphite/TileCosts.h"

namespace quiren::zuna::V1_X {

// Estimates how long planned layers take on ZUNA 1.5, 1.7 and 2.0. The accelerator moves data while
// it computes, so a layer takes as long as the slower of these two activities.
class CostModel : public graphite::CostModel {
 public:
  // `chipBandwidth` is that of L1 and L2, the memory on the chip, in MB/s. It is a parameter since
  // GNOPass assumes another bandwidth than the rest of the compiler.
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
