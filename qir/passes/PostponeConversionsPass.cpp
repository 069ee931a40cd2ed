#include <llvm/ADT/DenseMap.h>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Whether the layer converts its first operand element by element. Backends turn some conversions
// into channel-wise layers with constants, so these count as well.
bool IsConversion(const Layer& layer) {
  if (layer.Is<ChannelWiseBase>()) {
    return llvm::all_of(layer.GetInputs().drop_front(),
                        [](const InputLink& input) { return input.Get()->IsConstant(); });
  }
  return layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer, CastLayer>();
}

}  // namespace

bool PostponeConversionsPass::Run(Graph& graph) {
  // Goes from the last layer to the first, so that readers are in their final places before the
  // conversions that they read move. Each layer has a number, by which the first reader is found. A
  // conversion that moves takes over the number of the reader that it now stands before.
  llvm::DenseMap<const Layer*, size_t> numbers;
  size_t number = graph.size();
  size_t barrier = number + 1;  // number of the next WaitLayer or WakeLayer, which no layer crosses
  for (auto position = graph.end(); position != graph.begin();) {
    Layer& layer = *--position;
    if (layer.Is<WaitLayer, WakeLayer>()) barrier = number;
    numbers[&layer] = number--;
    // If nothing else reads the operand, there is nothing to save: the operand would have to stay
    // in memory in place of the result.
    if (!IsConversion(layer) || layer.GetInput(0)->HasSingleUse()) continue;

    Layer* firstReader = nullptr;
    for (const InputLink& use : layer.GetOutput()->uses) {
      const size_t lowest = firstReader ? numbers.lookup(firstReader) : SIZE_MAX;
      const size_t own = numbers.lookup(use.user);
      // With equal numbers, a conversion stands before the layer that it has moved to.
      if (own < lowest || (own == lowest && IsConversion(*use.user))) firstReader = use.user;
    }
    // Several conversions can have moved to one layer. Their equal numbers don't tell which of them
    // comes first, so the layer stays where it is.
    if (!firstReader || firstReader->GetOwner() != &graph || IsConversion(*firstReader)) continue;
    if (numbers.lookup(firstReader) > barrier) continue;

    numbers[&layer] = numbers.lookup(firstReader);
    const auto next = std::next(position);
    if (&*next == firstReader) continue;  // stands there already
    position = next;
    graph.MoveBefore(PositionOf(firstReader), graph, &layer);
  }
  return true;
}

}  // namespace quiren::qir
