#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns true if the layer has an effect outside the graph, such as an output. It is then needed
// even if no other layer reads its results.
bool HasEffect(const Layer& layer) {
  const auto* load = layer.As<LoadLayer>();
  return layer.Is<OutputLayer, UpdateInputLayer, WaitLayer, WakeLayer>() ||
         (load && load->volatility);
}

bool IsRead(const OpResult& result) { return !result.uses.empty(); }

}  // namespace

// Erases the layers whose results aren't needed. Goes from the last layer to the first: when it
// comes to a layer, it has already erased the unneeded layers that read its results.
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
  // The layers of a dead graph may run further graphs. These become dead when the first graph is
  // erased, so repeat until no dead graph is left.
  while (std::erase_if(module.graphs, isDead) != 0) continue;
  return true;
}

}  // namespace quiren::qir
