#pragma once

#include <llvm/ADT/DenseMap.h>

#include "proprietary/backends/zuna/graphite/TileCosts.h"

namespace quiren::zuna::V3_0 {

// What plans cost on ZUNA 3.0, whose engines hand results on to each other: within a group of
// layers, data takes no time.
class CostModel : public graphite::CostModel {
 public:
  explicit CostModel(const CompilerOptions& options) : options_(options), memory_(options) {}

  bool Describe(const graphite::TiledLayer& layer, graphite::LayerWork& work) const override;
  uint64_t GetLatency(std::span<const graphite::LayerWork> layers) override;
  uint32_t GetFusionLength(const qir::Layer& first) const override;

 private:
  // In a group of layers; 0 is none.
  struct Place {
    uint32_t group;
    bool isFirst, isLast;
  };
  void FindGroups(std::span<const graphite::LayerWork> layers);
  bool IsReadElsewhere(size_t layer, const graphite::LayerWork& work) const;
  uint32_t FindFusionLength(const qir::Layer& first) const;

  const CompilerOptions& options_;
  ChipMemory memory_;
  mutable llvm::DenseMap<const qir::Layer*, uint32_t> lengths_;  // of groups, by their first layer
  std::vector<Place> places_;                                    // of the run's layers
};

}  // namespace quiren::zuna::V3_0
