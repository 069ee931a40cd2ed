#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool CanConvertResult(const Layer& layer, compiler::TargetId::Kind target) {
  return layer.Is<Conv2DLayer, TransposeConv2DLayer, TransposeConv2DVariant,
                  FullyConnectedLayer>() ||
         (target >= compiler::TargetId::ZUNA_3_0 && layer.Is<DepthwiseConv2DLayer, Conv3DLayer>());
}

bool ConvertsResult(const Layer& layer, compiler::TargetId::Kind target) {
  // Every version of ZUNA converts the result of a depthwise convolution if the new elements are as
  // large as those of the input.
  return CanConvertResult(layer, target) ||
         (layer.Is<DepthwiseConv2DLayer>() && GetDataTypeSize(layer.GetInput(0)->shape.type) ==
                                                  GetDataTypeSize(layer.GetOutput()->shape.type));
}

// Erases `conversion`, which must be the only layer that reads `result`. Gives `result` the type to
// which `conversion` has converted it. If this type is quantised, it must have a single scale.
void AbsorbConversion(Tensor& result, Layer& conversion) {
  Tensor* converted = conversion.GetOutput();
  result.shape.type = converted->shape.type;
  if (converted->shape.IsQuantized()) {
    result.shape.quant = QuantInfo(converted->shape.GetScale(), converted->shape.GetZeroPoint());
  }
  converted->ReplaceAllUsesWith(&result);
  conversion.GetOwner()->Erase(&conversion);
}

}  // namespace quiren::qir
