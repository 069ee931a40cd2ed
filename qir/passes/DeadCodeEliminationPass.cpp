#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Something outside the graph sees what these do.
bool HasEffect(const Layer& layer) {
  const auto* load = layer.As<LoadLayer>();
  return layer.Is<OutputLayer, UpdateInputLayer, WaitLayer, WakeLayer>() ||
         (load && load->volatility);
}

bool IsRead(const OpResult& result) { return !result.uses.empty(); }

}  // namespace

// Users stand behind what they read, and are gone by the time it is looked at.
bool DeadCodeEliminationPass::Run(Graph& graph) {
  for (auto position = graph.end(); position != graph.begin();) {
    Layer& layer = *--position;
    if (HasEffect(layer) || llvm::any_of(layer.GetOutputs(), IsRead)) continue;
    position = graph.Erase(&layer);
  }
  return true;
}

bool DeadCodeEliminationPass::RunOnModule(Module& module) {
  const auto isDead = [](const auto& graph) { return !graph->IsMain() && graph->uses.empty(); };
  if (!Pass::RunOnModule(module)) return false;
  // Dead graphs refer to others.
  while (std::erase_if(module.graphs, isDead) != 0) continue;
  return true;
}

}  // namespace quiren::qir
