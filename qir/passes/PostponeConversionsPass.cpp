#include <llvm/ADT/DenseMap.h>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Whether the layer computes each element from one of its first operand, whatever the accelerator
// made of the conversion.
bool IsConversion(const Layer& layer) {
  if (layer.Is<ChannelWiseBase>()) {
    return llvm::all_of(layer.GetInputs().drop_front(),
                        [](const InputLink& input) { return input.Get()->IsConstant(); });
  }
  return layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer, CastLayer>();
}

}  // namespace

bool PostponeConversionsPass::Run(Graph& graph) {
  // Backwards, so that readers have their final places. A layer that moves shares that of its first
  // reader.
  llvm::DenseMap<const Layer*, size_t> places;
  size_t place = graph.size(), barrier = place + 1;
  for (auto position = graph.end(); position != graph.begin();) {
    Layer& layer = *--position;
    if (layer.Is<WaitLayer, WakeLayer>()) barrier = place;
    places[&layer] = place--;
    if (!IsConversion(layer) || layer.GetInput(0)->HasSingleUse()) continue;
    Layer* first = nullptr;
    for (const InputLink& use : layer.GetOutput()->uses) {
      const size_t other = first ? places.lookup(first) : SIZE_MAX, own = places.lookup(use.user);
      // A conversion may have moved there, too.
      if (own < other || (own == other && IsConversion(*use.user))) first = use.user;
    }
    // Of conversions with one place, nothing tells which stands first.
    if (!first || first->GetOwner() != &graph || IsConversion(*first)) continue;
    if (places.lookup(first) > barrier) continue;
    places[&layer] = places.lookup(first);
    const auto next = std::next(position);
    if (&*next == first) continue;
    position = next;
    graph.MoveBefore(PositionOf(first), graph, &layer);
  }
  return true;
}

}  // namespace quiren::qir
