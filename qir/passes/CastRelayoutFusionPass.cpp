#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns the cast that computes the relayout's input, or nullptr if there is none, or if another
// layer reads that input, too.
CastLayer* FindCastBefore(const RelayoutLayer& relayout) {
  const Tensor* input = relayout.GetInput(0);
  Layer* producer = input->GetProducer();
  return producer && input->HasSingleUse() ? producer->As<CastLayer>() : nullptr;
}

// Returns the cast that reads the relayout's result, or nullptr if there is none, or if another
// layer reads that result, too.
CastLayer* FindCastBehind(const RelayoutLayer& relayout) {
  const auto& uses = relayout.GetOutput()->uses;
  return uses.HasSingleUse() ? uses.begin()->user->As<CastLayer>() : nullptr;
}

}  // namespace

// Removes at most one cast next to each relayout. A RelayoutLayer copies an image to memory with
// another pitch, and can convert the element type on the way, which saves a second copy.
bool CastRelayoutFusionPass::Run(Graph& graph) {
  // The loop only erases casts next to `layer`, never `layer` itself. So its iterator stays valid.
  for (Layer& layer : graph) {
    auto* relayout = layer.As<RelayoutLayer>();
    if (!relayout) continue;

    if (CastLayer* castBefore = FindCastBefore(*relayout)) {
      relayout->SetInput(0, castBefore->GetInput(0));
      graph.Erase(castBefore);
    } else if (CastLayer* castBehind = FindCastBehind(*relayout)) {
      // Let the relayout compute what the cast did.
      const Shape& castShape = castBehind->GetOutput()->shape;
      Tensor* result = relayout->GetOutput();
      result->shape.type = castShape.type;
      result->shape.quant = castShape.quant;
      castBehind->GetOutput()->ReplaceAllUsesWith(result);
      graph.Erase(castBehind);
    }
  }
  return true;
}

}  // namespace quiren::qir
