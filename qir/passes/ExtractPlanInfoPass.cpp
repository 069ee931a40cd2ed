#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {

// Collects the annotations that say on which target a layer should run, for all layers that belong
// to a group.
bool ExtractPlanInfoPass::Run(Module& module) {
  for (const auto& graph : module.graphs) {
    for (const Layer& layer : *graph) {
      const LayerPlanInfo info = GetLayerPlanInfo(layer);
      if (info.target == compiler::TargetId::UnknownTarget || !info.hasGroup) continue;
      planInfo.AddHint(layer, {info.target, static_cast<uint8_t>(info.groupId)});
    }
  }
  return true;
}

}  // namespace quiren::qir
