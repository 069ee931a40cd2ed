#pragma once

#include "common/TargetId.h"
#include "qir/GraphBuilder.h"

// The result of a layer can need a conversion, for example from floats to a quantised type. Either
// the layer converts the result itself, or a separate layer behind it does, such as a
// QuantizeLayer. These functions tell which layers can convert their results themselves on a
// version of ZUNA. They also split off a conversion into a separate layer, or merge such a layer
// into the one before it.

namespace quiren::qir {

// Returns true if the target can convert results of this kind of layer while it computes the layer,
// even to elements of another size. It may still not support every type and scale.
bool CanConvertResult(const Layer& layer, compiler::TargetId::Kind target);
// Returns true if the target can convert what the layer computes to the type that the layer's
// result has in the graph. Then no other layer is needed for this conversion. Scales aren't
// checked.
bool ConvertsResult(const Layer& layer, compiler::TargetId::Kind target);

// Changes the type of the layer's result to `computedType`, and adds a layer of class Conversion
// behind it, which converts the result back to its old type.
template <typename Conversion>
void SplitOffConversion(Context& context, Layer& layer, const Shape& computedType) {
  Tensor* result = layer.GetOutput();
  auto* conversion = GraphBuilder::After(context, layer).Create<Conversion>(result->shape, result);
  result->shape = computedType;
  result->ReplaceUsesExcept(conversion->GetOutput(), {conversion});
}

// Erases `conversion`, which must be the only layer that reads `result`. Gives `result` the type to
// which `conversion` has converted it. If this type is quantised, it must have a single scale.
void AbsorbConversion(Tensor& result, Layer& conversion);

}  // namespace quiren::qir
