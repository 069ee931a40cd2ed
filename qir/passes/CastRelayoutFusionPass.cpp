#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns the cast directly before or behind the relayout, or nullptr if there is none, or if
// another layer reads the tensor between the two.
CastLayer* FindAdjacentCast(RelayoutLayer& relayout) {
  Tensor* input = relayout.GetInput(0);
  Layer* producer = input->GetProducer();
  if (producer && producer->Is<CastLayer>() && input->HasSingleUse()) {
    return producer->As<CastLayer>();
  }
  const auto& uses = relayout.GetOutput()->uses;
  return uses.HasSingleUse() ? uses.begin()->user->As<CastLayer>() : nullptr;
}

}  // namespace

// Removes casts next to relayouts. A RelayoutLayer copies an image to memory with another pitch,
// and can convert the element type on the way, which saves a second copy.
bool CastRelayoutFusionPass::Run(Graph& graph) {
  for (Layer& layer : graph) {
    auto* relayout = layer.As<RelayoutLayer>();
    CastLayer* cast = relayout ? FindAdjacentCast(*relayout) : nullptr;
    if (!cast) continue;

    // Let the relayout do the work of the cast. No layer reads the cast's result after that.
    Tensor* result = relayout->GetOutput();
    const bool isCastFirst = relayout->GetInput(0) == cast->GetOutput();
    if (isCastFirst) {
      relayout->SetInput(0, cast->GetInput(0));
    } else {
      // The relayout now converts the elements, so its result gets the type that the cast made.
      result->shape.type = cast->GetOutput()->shape.type;
      result->shape.quant = cast->GetOutput()->shape.quant;
      cast->GetOutput()->ReplaceAllUsesWith(result);
    }
    graph.Erase(cast);
  }
  return true;
}

}  // namespace quiren::qir
