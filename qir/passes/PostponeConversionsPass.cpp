#include <llvm/ADT/DenseMap.h>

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

// The positions of layers in the graph, counted from 1. A conversion that has moved has the number
// of the layer before which it stands now, so that no other layer needs a new number.
using LayerNumbers = llvm::DenseMap<const Layer*, size_t>;

// Returns the first layer that reads the tensor, or nullptr if none reads it.
//
// A conversion that has moved to just before a layer has the same number as that layer. If both
// read the tensor, the conversion is the first one. A layer outside the graph has the number 0, so
// it comes before all others.
Layer* FindFirstReader(const Tensor& tensor, const LayerNumbers& numbers) {
  Layer* first = nullptr;
  size_t lowest = SIZE_MAX;
  for (const InputLink& use : tensor.uses) {
    const size_t number = numbers.lookup(use.user);
    if (number < lowest || (number == lowest && IsConversion(*use.user))) {
      first = use.user;
      lowest = number;
    }
  }
  return first;
}

}  // namespace

// Moves conversions to just before the first layer that reads their result, so that the converted
// copy doesn't take up memory any earlier. The comments below tell which ones stay.
//
// Goes from the last layer to the first, so that a reader is in its final place before the
// conversion that it reads moves.
bool PostponeConversionsPass::Run(Graph& graph) {
  LayerNumbers numbers;  // of the layers from the present one to the end
  size_t number = graph.size();
  size_t barrier = number + 1;  // number of the next WaitLayer or WakeLayer, which no layer crosses
  for (auto position = graph.end(); position != graph.begin(); --number) {
    Layer& layer = *--position;
    if (layer.Is<WaitLayer, WakeLayer>()) barrier = number;
    numbers[&layer] = number;
    // Only move a conversion if other layers read its operand, too. Otherwise, the operand would
    // have to stay in memory for as long as the converted copy does now.
    if (!IsConversion(layer) || layer.GetInput(0)->HasSingleUse()) continue;

    // The conversion also stays if no layer reads its result, if one outside this graph does, or if
    // there is a barrier before the first reader.
    Layer* reader = FindFirstReader(*layer.GetOutput(), numbers);
    if (!reader || reader->GetOwner() != &graph || numbers.lookup(reader) > barrier) continue;
    // Several conversions may have moved to the same place, and then have the same number. It is
    // unknown which of them comes first. So a conversion stays where it is if another one reads it.
    if (IsConversion(*reader)) continue;

    numbers[&layer] = numbers.lookup(reader);
    const auto next = std::next(position);
    if (&*next == reader) continue;  // stands there already
    graph.MoveBefore(PositionOf(reader), graph, &layer);
    // `position` has moved along with the layer. Set it back to the old place, so that the loop
    // goes on with the layer before that.
    position = next;
  }
  return true;
}

}  // namespace quiren::qir
