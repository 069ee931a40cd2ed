#include "qir/passes/ResultConversion.h"

namespace quiren::qir {

bool CanConvertResult(const Layer& layer, compiler::TargetId::Kind target) {
  return layer.Is<Conv2DLayer, TransposeConv2DLayer, TransposeConv2DVariant,
                  FullyConnectedLayer>() ||
         (target >= compiler::TargetId::ZUNA_3_0 && layer.Is<DepthwiseConv2DLayer, Conv3DLayer>());
}

bool ConvertsResult(const Layer& layer, compiler::TargetId::Kind target) {
  // Every target converts the result of a depthwise convolution if its elements stay as wide.
  return CanConvertResult(layer, target) ||
         (layer.Is<DepthwiseConv2DLayer>() && GetDataTypeSize(layer.GetInput(0)->shape.type) ==
                                                  GetDataTypeSize(layer.GetOutput()->shape.type));
}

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
