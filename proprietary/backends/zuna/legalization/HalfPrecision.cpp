#include "proprietary/backends/zuna/legalization/HalfPrecision.h"

#include <cmath>

#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::DataType;
using qir::Shape;
using qir::Tensor;

namespace {

constexpr float kLargestHalf = 65504;

// How the result of a function grows with its operands: if these are multiplied by x, the result is
// multiplied by x^degree. For example, the degree of a square is 2.
struct Growth {
  float degree = 0;       // 0 for functions that don't grow like this, such as a sigmoid
  uint32_t operands = 1;  // how many operands must be multiplied by the same x, from the first on
};
Growth GetGrowth(const qir::Layer& layer) {
  if (layer.Is<qir::PowLayer>()) {
    const qir::Constant* constant = AsConstant(layer.GetInput(1));
    const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
    return {exponents ? std::round(exponents->front()) : 0};
  }
  if (layer.Is<qir::RSqrtLayer>()) return {-0.5f};
  if (layer.Is<qir::SquareLayer>()) return {2};
  if (layer.Is<qir::SquaredDifferenceLayer>()) return {2, 2};
  if (layer.Is<qir::ElementWiseMulLayer, qir::ChannelWiseMulLayer, qir::ElementWiseDivLayer,
               qir::PReluLayer, qir::AvgPool2DLayer, qir::MeanLayer, qir::ResizeBase,
               qir::SumLayer>()) {
    return {1};
  }
  return layer.Is<qir::ElementWiseBase, qir::ChannelWiseAddLayer>() ? Growth{1, 2} : Growth{};
}

// Returns the largest absolute value that the type can hold.
float GetLargest(const Shape& type) {
  if (!type.IsQuantized()) return kLargestHalf;
  const auto [lowest, highest] = qir::GetRange(type);
  return static_cast<float>(std::max(-lowest, highest));
}

// Rounds down the factor by which a tensor is multiplied when it is converted to half precision.
// Before that, brings it into the range from kMinFactor to the largest factor that a command can
// hold.
//
// The factor is a power of two, since multiplying by it loses no digits. An 8-bit element is its
// stored value times a scale. For these, factor * scale becomes a power of two instead: half
// precision then holds every product exactly.
float RoundFactor(const Rewriter& rewriter, const Shape& type, float factor) {
  constexpr float kMinFactor = 0x1p-24f;
  const float maxFactor = rewriter.target >= compiler::TargetId::ZUNA_2_0 ? 0x1p20f : 0x1p5f;
  const float unit = GetDataTypeSize(type.type) == 1 ? type.GetScale() : 1;
  const float exponent = std::floor(std::log2(std::clamp(factor, kMinFactor, maxFactor) * unit));
  return std::exp2(exponent) / unit;
}

// The factors by which a layer's operands are multiplied before it is computed in half precision,
// and the factor by which that multiplies its result. They keep the numbers in the middle of the
// range: half precision ends at 65504, and its smallest numbers have few digits.
struct Factors {
  float first = 1, second = 1, result = 1;
};
// Returns std::nullopt if there are no factors that bring a quantised result into the range.
std::optional<Factors> FindFactors(const Rewriter& rewriter, const qir::Layer& layer) {
  constexpr float kSmallestHalf = 0x1p-24f, kMiddleHalf = 128;
  const auto [degree, operands] = GetGrowth(layer);
  const Shape& result = layer.GetOutput()->shape;
  Factors factors;
  if (degree == 0 || !result.IsQuantized() || result.IsPerChannelQuantized()) return factors;
  const float largest = GetLargest(result);

  // The operand that decides is the first one, or the larger one if both get the same factor.
  const Shape *type = &layer.GetInput(0)->shape,
              *other = &layer.GetInput(layer.GetNumInputs() - 1)->shape;
  if (operands == 2 && GetLargest(*other) > GetLargest(*type)) type = other;
  if (layer.Is<qir::ElementWiseDivLayer>() && other->IsQuantized()) {
    factors.second = RoundFactor(rewriter, *other, kMiddleHalf / GetLargest(*other));
  }

  // Choose the factor of the result so that its largest number becomes `wantedLargest`. Operands
  // that are in half precision already are only made smaller, and no more than necessary. In the
  // end, the result is multiplied by 1 / factor, which must be in the range of half precision, too.
  const bool isInteger = type->IsQuantized();
  const float wantedLargest = isInteger ? kMiddleHalf : kLargestHalf * std::exp2(-std::abs(degree));
  const float minFactor = 1.5f / kLargestHalf, maxFactor = isInteger ? 0x1p14f : 1.0f;
  const float wantedFactor = std::clamp(wantedLargest / largest, minFactor, maxFactor);

  // Derive the factor of the operands from it. RoundFactor can halve it, so ask for twice as much
  // if there is room.
  float first = std::pow(wantedFactor * factors.second, 1 / degree);
  if (degree > 0) first = std::min(2 * first, kLargestHalf / GetLargest(*type));
  factors.first = RoundFactor(rewriter, *type, first);
  factors.result = std::pow(factors.first, degree) / factors.second;
  if (operands == 2) factors.second = factors.first;

  const bool fits = factors.result * result.GetScale() >= kSmallestHalf &&
                    factors.result * largest <= kLargestHalf && 1 / factors.result <= kLargestHalf;
  if (isInteger && !fits) return std::nullopt;
  return factors;
}

// Returns the tensor in half precision, multiplied by `factor`, or nullptr if it can't be
// converted.
Tensor* ToHalfTimes(Rewriter& rewriter, Tensor* tensor, float factor) {
  qir::GraphBuilder builder = rewriter.Builder();
  if (factor == 1) return ToHalf(builder, tensor);
  const Shape half(DataType::Float16, tensor->shape);
  const qir::Constant* constant = AsConstant(tensor);
  if (auto numbers = constant ? ReadNumbers(*constant) : std::nullopt) {
    for (float& number : *numbers) number *= factor;
    return WriteNumbers(builder.context, half, *numbers);
  }
  if (tensor->shape.IsQuantized()) return DequantizeTimes(rewriter, tensor, half, factor);
  Tensor* second = WriteNumbers(builder.context, {half.type, {1}}, factor);
  return Add<qir::ElementWiseMulLayer>(builder, half, {tensor, second});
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

std::pair<Tensor*, float> ToHalfOfSize(Rewriter& rewriter, Tensor* tensor, float size,
                                       float mostFactor) {
  const Shape& type = tensor->shape;
  if (!type.IsQuantized()) return {tensor, 1.0f};
  const float factor = RoundFactor(rewriter, type, std::min(size / GetLargest(type), mostFactor));
  return {ToHalfTimes(rewriter, tensor, factor), factor};
}

bool ComputeInHalves(Rewriter& rewriter, const qir::Layer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const auto isQuantised = [](const Tensor* tensor) {
    return tensor && tensor->shape.IsQuantized();
  };
  if (!result.IsQuantized() && llvm::none_of(layer.GetInputTensors(), isQuantised)) return false;

  qir::GraphBuilder builder = rewriter.Builder();
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  const auto factors = FindFactors(rewriter, layer);
  if (!factors) {
    rewriter.Fail("its results are too small or too large for halves");
    return true;
  }
  for (uint32_t i = 0; i < copy->GetNumInputs(); ++i) {
    const float factor = i == 0 ? factors->first : i == 1 ? factors->second : 1;
    if (factor == 1 && !isQuantised(copy->GetInput(i))) continue;
    Tensor* operand = ToHalfTimes(rewriter, copy->GetInput(i), factor);
    if (!operand) return true;
    copy->SetInput(i, operand);
  }

  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  Tensor* computed = builder.Insert(std::move(copy))->GetOutput();
  if (factors->result == 1) {
    FromHalf(builder, computed, result);
  } else {
    QuantizeTimes(rewriter, computed, result, 1 / factors->result);
  }
  return true;
}

}  // namespace quiren::zuna
