#pragma once

#include "common/TargetId.h"
#include "qir/GraphBuilder.h"

// A layer can write its result in another type than it computes with. Or it can leave that
// conversion to a layer behind it, such as a RequantizeLayer. These functions tell which layers a
// version of ZUNA can run in the first form, and change one form into the other.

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

// `conversion` is the only layer that reads `result`. Gives `result` the type that the conversion
// makes of it, which must have a single scale, and erases the conversion.
void AbsorbConversion(Tensor& result, Layer& conversion);

}  // namespace quiren::qir
