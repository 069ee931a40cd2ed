#include "qir/GraphBuilder.h"

namespace quiren::qir {

Tensor* MakeBiasTensor(Context& context, const Shape& result, const Tensor* input,
                       const Tensor* weights, Tensor* bias) {
  if (bias && !bias->IsInvalid()) return bias;
  const Dimensions dims{result.Back()};
  if (!input->shape.IsQuantized() || !weights->shape.IsQuantized()) {
    return context.CreateFilledConstant({input->shape.type, dims}, 0);
  }
  const float inputScale = input->shape.GetScale();
  auto weightScales = weights->shape.quant.GetScales();
  if (!weights->shape.IsPerChannelQuantized()) weightScales = weightScales.take_front(1);
  auto scales = context.AllocateArray<float>(weightScales.size());
  llvm::transform(weightScales, scales.begin(), [&](float scale) { return inputScale * scale; });
  return context.CreateFilledConstant({DataType::Int32Symmetric, dims, QuantInfo(scales, {})}, 0);
}

}  // namespace quiren::qir
