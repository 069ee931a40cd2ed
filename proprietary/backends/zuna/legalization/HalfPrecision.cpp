#include "proprietary/backends/zuna/legalization/HalfPrecision.h"

#include <cmath>

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::DataType;
using qir::Shape;
using qir::Tensor;

namespace {

// By how many bits the numbers of a result reach beyond halves, as far as the weight of its
// conversion can make up for them.
int32_t CountExcessBits(Shape result) {
  constexpr int32_t kMost = 15;
  int32_t bits = 0;
  if (!result.IsQuantized() || result.IsPerChannelQuantized()) return bits;
  while (bits < kMost && !IsWithinRange(result, {DataType::Float16, {}})) {
    result.quant = qir::QuantInfo(result.GetScale() / 2, result.GetZeroPoint());
    ++bits;
  }
  return bits;
}

// Operands that are x times as large make results that are x^degree times as large.
struct Growth {
  float degree = 0;       // or 0, for functions that aren't so
  uint32_t operands = 1;  // that have to be as large, the first ones
};
Growth GetGrowth(const qir::Layer& layer) {
  if (layer.Is<qir::PowLayer>()) {
    const qir::Constant* constant = AsConstant(layer.GetInput(1));
    const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
    return {exponents ? std::round(exponents->front()) : 0};
  }
  if (layer.Is<qir::SquareLayer>()) return {2};
  if (layer.Is<qir::SquaredDifferenceLayer>()) return {2, 2};
  if (layer.Is<qir::ElementWiseMulLayer, qir::ChannelWiseMulLayer, qir::ElementWiseDivLayer,
               qir::PReluLayer, qir::SumLayer>()) {
    return {1};
  }
  return layer.Is<qir::ElementWiseBase, qir::ChannelWiseAddLayer>() ? Growth{1, 2} : Growth{};
}

// Bytes are exact in halves, but most often not when they are multiplied by their scale. Where
// large numbers of both signs have a small average, little else would be left of it. So the operand
// gets a power of two as its scale: a larger one, since the smallest halves have fewer digits.
// Answers what the average has to be multiplied by then; 1 for other layers.
float RoundScale(Rewriter& rewriter, qir::Layer& layer) {
  Tensor* operand = layer.GetInput(0);
  const Shape& type = operand->shape;
  if (!layer.Is<qir::AvgPool2DLayer, qir::ResizeBase>() || operand->IsConstant() ||
      !type.IsQuantized() || type.IsPerChannelQuantized() || GetDataTypeSize(type.type) != 1 ||
      !layer.GetOutput()->shape.IsQuantized()) {
    return 1;
  }
  constexpr float kMost = 128;  // 255 times that is still a half
  const float scale = type.GetScale();
  const float rounded = std::exp2(std::floor(std::log2(std::min(32 * scale, kMost))));
  operand = DequantizeTimes(rewriter, operand, {DataType::Float16, type}, rounded / scale);
  if (operand) layer.SetInput(0, operand);
  return scale / rounded;
}

Tensor* Multiply(qir::GraphBuilder& builder, Tensor* half, float factor) {
  if (const qir::Constant* constant = AsConstant(half)) {
    auto numbers = *ReadNumbers(*constant);
    for (float& number : numbers) number *= factor;
    return WriteNumbers(builder.context, half->shape, numbers);
  }
  Tensor* constant = WriteNumbers(builder.context, {half->shape.type, {1}}, factor);
  return Add<qir::ElementWiseMulLayer>(builder, half->shape, {half, constant});
}

}  // namespace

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

Tensor* ToInt16(qir::GraphBuilder& builder, Tensor* tensor, float step) {
  const Shape wide(DataType::Int16Symmetric, tensor->shape, step);
  if (HasSameQuantization(tensor->shape, wide)) return tensor;
  if (const qir::Constant* constant = AsConstant(tensor)) {
    if (const auto numbers = ReadNumbers(*constant)) {
      return WriteNumbers(builder.context, wide, *numbers);
    }
  }
  return Add<qir::RequantizeLayer>(builder, wide, tensor);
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
  const float factor = RoundScale(rewriter, *copy);
  for (uint32_t i = 0; i < copy->GetNumInputs(); ++i) {
    Tensor* operand = copy->GetInput(i);
    if (isQuantised(operand)) copy->SetInput(i, ToHalf(builder, operand));
  }
  copy->GetOutput()->shape = Shape(DataType::Float16, result);

  // Halves end at 65504. Larger results stay small until they are converted.
  const Growth growth = GetGrowth(layer);
  const int32_t excess = growth.degree == 0 ? 0 : CountExcessBits(result);
  for (uint32_t i = 0; excess != 0 && i < growth.operands; ++i) {
    copy->SetInput(i, Multiply(builder, copy->GetInput(i), std::exp2(-excess / growth.degree)));
  }
  Tensor* computed = builder.Insert(std::move(copy))->GetOutput();
  if (excess == 0 && factor == 1) {
    FromHalf(builder, computed, result);
  } else {
    QuantizeTimes(rewriter, computed, result, std::ldexp(factor, excess));
  }
  return true;
}

}  // namespace quiren::zuna
