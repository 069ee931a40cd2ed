#include <llvm/ADT/DenseMap.h>

#include <vector>

#include "qir/Graph.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Returns true if the layer converts its first operand element by element. Backends turn some
// conversions into channel-wise layers with constants, so these count as well.
bool IsConversion(const Layer& layer) {
  if (layer.Is<ChannelWiseBase>()) {
    return llvm::all_of(layer.GetInputs().drop_front(),
                        [](const InputLink& input) { return input.Get()->IsConstant(); });
  }
  return layer.Is<RequantizeLayer, QuantizeLayer, DequantizeLayer, CastLayer>();
}

// Numbers that rise from the first layer of the graph to the last.
using LayerNumbers = llvm::DenseMap<const Layer*, size_t>;

// Returns the layer with the lowest number that reads the tensor, or nullptr if none reads it. A
// layer outside the graph counts as number 0.
Layer* FindFirstReader(const Tensor& tensor, const LayerNumbers& numbers) {
  Layer* first = nullptr;
  size_t lowest = SIZE_MAX;
  for (const InputLink& use : tensor.uses) {
    const size_t number = numbers.lookup(use.user);
    if (number >= lowest) continue;
    first = use.user;
    lowest = number;
  }
  return first;
}

// A conversion should run late, so that its result doesn't take up memory too early. Returns the
// layer before which it should run: the first one that reads its result. Returns nullptr if the
// conversion should stay in its place. `barrier` is the number of the next WaitLayer or WakeLayer,
// which no layer may cross.
Layer* FindReaderToMoveTo(const Layer& conversion, const LayerNumbers& numbers, size_t barrier) {
  // Don't move a conversion that is the only reader of its operand. If it ran later, its result
  // would take up memory later, but the operand would stay in memory for longer.
  if (conversion.GetInput(0)->HasSingleUse()) return nullptr;

  Layer* reader = FindFirstReader(*conversion.GetOutput(), numbers);
  if (!reader) return nullptr;
  const bool isInSameGraph = reader->GetOwner() == conversion.GetOwner();
  const bool isBehindBarrier = numbers.lookup(reader) > barrier;
  if (!isInSameGraph || isBehindBarrier) return nullptr;

  // Don't move `conversion` if `reader` is a conversion, too: another layer that reads the result
  // of `conversion` may run before `reader`. The `numbers` of the layers can't rule that out, since
  // conversions that have moved can have the same number. For example, if two of them have moved to
  // just before layer 6, both have the number 5.
  return IsConversion(*reader) ? nullptr : reader;
}

}  // namespace

// Moves conversions to just before the first layer that reads their result, so that the converted
// copy doesn't take up memory any earlier.
bool PostponeConversionsPass::Run(Graph& graph) {
  // Number the layers in their order: 2, 4, 6 and so on. The odd numbers are for conversions that
  // move: just before layer 6, a conversion gets the number 5.
  std::vector<Layer*> layers;
  LayerNumbers numbers;
  for (Layer& layer : graph) {
    layers.push_back(&layer);
    numbers[&layer] = 2 * layers.size();
  }

  // Begin with the last layer. So the layers that read a conversion's result are in their final
  // places before the conversion moves.
  size_t barrier = SIZE_MAX;  // number of the next WaitLayer or WakeLayer, which no layer crosses
  for (Layer* layer : llvm::reverse(layers)) {
    if (layer->Is<WaitLayer, WakeLayer>()) barrier = numbers.lookup(layer);
    if (!IsConversion(*layer)) continue;

    Layer* reader = FindReaderToMoveTo(*layer, numbers, barrier);
    if (!reader) continue;  // the conversion stays

    graph.MoveBefore(PositionOf(reader), graph, layer);
    numbers[layer] = numbers.lookup(reader) - 1;
  }
  return true;
}

}  // namespace quiren::qir
