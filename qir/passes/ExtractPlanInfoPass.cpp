#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {

bool ExtractPlanInfoPass::Run(Module& module) {
  for (const auto& graph : module.graphs) {
    for (const Layer& layer : *graph) {
      const LayerPlanInfo info = GetLayerPlanInfo(layer);
      // Without a "groupId" annotation, both halves of the group are -1.
      if (info.target == compiler::TargetId::UnknownTarget || info.group[1] < 0) continue;
      planInfo.AddHint(layer, {info.target, static_cast<uint8_t>(info.group[0])});
    }
  }
  return true;
}

}  // namespace quiren::qir
