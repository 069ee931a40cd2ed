#pragma once

#include "common/TargetId.h"
#include "qir/GraphBuilder.h"

// Layers that compute in one type and answer in another, and layers that only convert.

namespace quiren::qir {

// Whether the target's unit for this layer converts results on their way out.
bool CanConvertResult(const Layer& layer, compiler::TargetId::Kind target);
// The same for the type that the result has.
bool ConvertsResult(const Layer& layer, compiler::TargetId::Kind target);

// Lets the layer answer with `computed`, and a new layer convert that to what the result was.
template <typename Conversion>
void SplitOffConversion(Context& context, Layer& layer, const Shape& computed) {
  Tensor* result = layer.GetOutput();
  auto* conversion = GraphBuilder::After(context, layer).Create<Conversion>(result->shape, result);
  result->shape = computed;
  result->ReplaceUsesExcept(conversion->GetOutput(), {conversion});
}

// Lets the layer that computes `result` answer with what `conversion`, its only reader, makes of
// it, and erases that one.
void AbsorbConversion(Tensor& result, Layer& conversion);

}  // namespace quiren::qir
