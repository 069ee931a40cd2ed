#pragma once

#include <llvm/ADT/DenseMap.h>

#include "proprietary/backends/zuna/graphite/TileCosts.h"

namespace quiren::zuna::V3_0 {

// Estimates how long tiled layers take on ZUNA 3.0. Its engines pass results to each other, so that
// several layers can run as a group. Results that only their own group reads stay on the chip, and
// transferring them takes no time.
class CostModel : public graphite::CostModel {
 public:
  explicit CostModel(const CompilerOptions& options) : options_(options), memory_(options) {}

  bool Describe(const graphite::TiledLayer& layer, graphite::LayerWork& work) const override;
  uint64_t GetLatency(std::span<const graphite::LayerWork> layers) override;
  uint32_t GetFusionLength(const qir::Layer& first) const override;

 private:
  // The position of a layer in its group. For a layer that runs alone, the number of the group is
  // 0.
  struct Place {
    uint32_t group;
    bool isFirst, isLast;
  };
  // What a layer transfers to or from memory.
  struct Transfers {
    uint64_t bytes = 0;      // outside of the chip
    uint64_t chipBytes = 0;  // on the chip
  };
  // Divides the layers into groups, and writes the result to `places_`.
  void FindGroups(std::span<const graphite::LayerWork> layers);
  // Returns whether the layer at `position` stores its result in memory.
  bool IsStored(size_t position, const graphite::LayerWork& work) const;
  // Returns what the layer at `position` transfers. Must be called for all layers in their order,
  // since it notes in `memory_` which results stay on the chip.
  Transfers SimulateTransfers(size_t position, const graphite::LayerWork& work);
  // Returns whether this model counts a transfer for an operand of the layer at `position`.
  // Normally, it counts none if another layer of the same group computes the operand.
  bool CountsTransfer(size_t position, const qir::Tensor& tensor,
                      const graphite::LayerWork::Operand& operand) const;
  bool IsComputedByOwnGroup(size_t position, const graphite::LayerWork::Operand& operand) const;
  uint32_t FindFusionLength(const qir::Layer& first) const;

  const CompilerOptions& options_;
  ChipMemory memory_;
  mutable llvm::DenseMap<const qir::Layer*, uint32_t> lengths_;  // of groups, by first layer
  std::vector<Place> places_;                                    // by layer
};

}  // namespace quiren::zuna::V3_0
