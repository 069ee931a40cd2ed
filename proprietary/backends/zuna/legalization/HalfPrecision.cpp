#include "proprietary/backends/zuna/legalization/HalfPrecision.h"

#include "proprietary/backends/zuna/legalization/Constants.h"

namespace quiren::zuna {

using qir::DataType;
using qir::Shape;
using qir::Tensor;

Tensor* ToHalf(qir::GraphBuilder& builder, Tensor* tensor, DataType type) {
  if (tensor->shape.type == type) return tensor;
  const Shape half(type, tensor->shape);
  if (const qir::Constant* constant = AsConstant(tensor)) {
    if (const auto numbers = ReadNumbers(*constant)) {
      return WriteNumbers(builder.context, half, *numbers);
    }
  }
  return tensor->shape.IsQuantized() ? Add<qir::DequantizeLayer>(builder, half, tensor)
                                     : Add<qir::CastLayer>(builder, half, tensor);
}

void FromHalf(qir::GraphBuilder& builder, Tensor* tensor, const Shape& result) {
  const Shape converted = WithDims(result, tensor->shape);
  if (result.IsQuantized()) {
    tensor = Add<qir::QuantizeLayer>(builder, converted, tensor);
  } else if (result.type != tensor->shape.type) {
    tensor = Add<qir::CastLayer>(builder, converted, tensor);
  }
  Reshape(builder, tensor, result);
}

bool ComputeInHalves(Rewriter& rewriter, const qir::Layer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const auto isQuantised = [](const Tensor* tensor) {
    return tensor && tensor->shape.IsQuantized();
  };
  if (!result.IsQuantized() && llvm::none_of(layer.GetInputTensors(), isQuantised)) return false;
  qir::GraphBuilder builder = rewriter.Builder();
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  for (uint32_t i = 0; i < copy->GetNumInputs(); ++i) {
    Tensor* operand = copy->GetInput(i);
    if (isQuantised(operand)) copy->SetInput(i, ToHalf(builder, operand));
  }
  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  FromHalf(builder, builder.Insert(std::move(copy))->GetOutput(), result);
  return true;
}

}  // namespace quiren::zuna
