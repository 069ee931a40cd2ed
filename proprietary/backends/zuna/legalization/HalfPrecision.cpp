#include "proprietary/backends/zuna/legalization/HalfPrecision.h"

#include "proprietary/backends/zuna/legalization/Constants.h"

namespace quiren::zuna {

using qir::DataType;
using qir::Shape;
using qir::Tensor;

Tensor* ToHalf(qir::GraphBuilder& builder, Tensor* tensor) {
  if (tensor->shape.type == DataType::Float16) return tensor;
  const Shape half(DataType::Float16, tensor->shape);
  if (const qir::Constant* constant = AsConstant(tensor)) {
    if (const auto numbers = ReadNumbers(*constant)) {
      return WriteNumbers(builder.context, half, *numbers);
    }
  }
  return tensor->shape.IsQuantized()
             ? builder.Create<qir::DequantizeLayer>(half, tensor)->GetOutput()
             : builder.Create<qir::CastLayer>(half, tensor)->GetOutput();
}

void FromHalf(qir::GraphBuilder& builder, Tensor* tensor, const Shape& result) {
  const Shape converted = WithDims(result, tensor->shape);
  if (result.IsQuantized()) {
    tensor = builder.Create<qir::QuantizeLayer>(converted, tensor)->GetOutput();
  } else if (result.type != DataType::Float16) {
    tensor = builder.Create<qir::CastLayer>(converted, tensor)->GetOutput();
  }
  Reshape(builder, tensor, result);
}

bool ComputeInHalves(Rewriter& rewriter, const qir::Layer& layer, uint32_t operands) {
  const Shape& result = layer.GetOutput()->shape;
  if (!result.IsQuantized()) return false;
  qir::GraphBuilder builder = rewriter.Builder();
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  for (uint32_t i = 0; i < operands; ++i) copy->SetInput(i, ToHalf(builder, copy->GetInput(i)));
  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  FromHalf(builder, builder.Insert(std::move(copy))->GetOutput(), result);
  return true;
}

}  // namespace quiren::zuna
