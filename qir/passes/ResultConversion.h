#pragma once

#include "common/TargetId.h"
#include "qir/GraphBuilder.h"

// A layer may compute in one type and write its result in another. Or it leaves the conversion to a
// layer behind it that does nothing else, such as a RequantizeLayer. These functions tell which
// layers a target can run in the first form, and change one form into the other.

namespace quiren::qir {

// Whether the target can convert the layer's result while it computes the layer, even to elements
// of another size.
bool CanConvertResult(const Layer& layer, compiler::TargetId::Kind target);
// Whether the target can convert the layer's result to the type that the result has now.
bool ConvertsResult(const Layer& layer, compiler::TargetId::Kind target);

// Changes the type of the layer's result to `computedType`, and puts a new layer of class
// Conversion behind it that converts the result to the type that it had.
template <typename Conversion>
void SplitOffConversion(Context& context, Layer& layer, const Shape& computedType) {
  Tensor* result = layer.GetOutput();
  auto* conversion = GraphBuilder::After(context, layer).Create<Conversion>(result->shape, result);
  result->shape = computedType;
  result->ReplaceUsesExcept(conversion->GetOutput(), {conversion});
}

// Gives `result` the type that `conversion`, its only reader, converts it to, and erases the
// conversion.
void AbsorbConversion(Tensor& result, Layer& conversion);

}  // namespace quiren::qir
