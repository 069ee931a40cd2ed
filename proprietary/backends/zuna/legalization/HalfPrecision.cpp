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

// The largest and the smallest number of half precision, and one in the middle of its range.
constexpr float kLargestHalf = 65504, kSmallestHalf = 0x1p-24f, kMiddleHalf = 128;

// How the result of a function grows with its operands: if these are multiplied by x, the result is
// multiplied by x^degree. For example, the degree of a square is 2.
struct Growth {
  float degree = 0;       // 0 for functions that don't grow like this, such as a sigmoid
  uint32_t operands = 1;  // how many operands must be multiplied by the same x, from the first on
};
// Returns how the result of a layer grows with its operands: if these are multiplied by x, it is
// multiplied by x^degree. FindFactors needs that to keep the result in the range of half precision.
// Growth holds the degree, and how many operands must be multiplied: only the first one if no
// number is given. A degree of 0 means that the result doesn't grow like this.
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
  // A sum or a maximum, for example, only grows like this if both operands do.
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
  // Operands after the second one keep their size.
  float GetForOperand(uint32_t index) const {
    if (index == 0) return first;
    return index == 1 ? second : 1;
  }

  float first = 1, second = 1, result = 1;
};
// Returns the factor by which the result of a layer should be multiplied in half precision, so that
// all numbers on the way lie in its range. `largest` is the largest number that the result can
// hold, and `degree` says how the result grows with its operands, see Growth. `isInteger` tells
// whether the operands are integers.
float ChooseResultFactor(float largest, float degree, bool isInteger) {
  // In the end, the result is multiplied by 1 / factor, which half precision must hold, too.
  const float minFactor = 1.5f / kLargestHalf;
  // Integers are multiplied while they are converted. This brings the largest result into the
  // middle of the range.
  if (isInteger) return std::clamp(kMiddleHalf / largest, minFactor, 0x1p14f);
  // Operands that are in half precision already are only made smaller, and no more than necessary.
  const float wantedLargest = kLargestHalf * std::exp2(-std::abs(degree));
  return std::clamp(wantedLargest / largest, minFactor, 1.0f);
}

// Returns whether half precision can hold the smallest and the largest result once they are
// multiplied by `factor`, and also 1 / factor, by which they are multiplied in the end.
bool FitsHalfPrecision(const Shape& result, float factor) {
  return factor * result.GetScale() >= kSmallestHalf &&
         factor * GetLargest(result) <= kLargestHalf && 1 / factor <= kLargestHalf;
}

// Returns the factors by which a layer's operands are multiplied before it is computed in half
// precision, and the factor by which that multiplies its result. They keep operands and result in
// the range of half precision, which ends at 65504. Returns std::nullopt if the result doesn't fit
// the range even so.
std::optional<Factors> FindFactors(const Rewriter& rewriter, const qir::Layer& layer) {
  // If the first `numScaled` operands are multiplied by x, the result is multiplied by x^degree.
  // For a square, for example, `degree` is 2. It is 0 if the result doesn't grow with the operands
  // like this, and then all factors stay 1.
  const auto [degree, numScaled] = GetGrowth(layer);
  const Shape& result = layer.GetOutput()->shape;
  Factors factors;  // all of them are 1
  if (degree == 0 || !result.IsQuantized() || result.IsPerChannelQuantized()) return factors;

  // The factor must suit the first operand, or the larger one if both get the same factor.
  const Shape *scaledType = &layer.GetInput(0)->shape,
              *lastType = &layer.GetInput(layer.GetNumInputs() - 1)->shape;
  if (numScaled == 2 && GetLargest(*lastType) > GetLargest(*scaledType)) scaledType = lastType;

  // A divisor gets a factor of its own, which brings it into the middle of the range.
  if (layer.Is<qir::ElementWiseDivLayer>() && lastType->IsQuantized()) {
    factors.second = RoundFactor(rewriter, *lastType, kMiddleHalf / GetLargest(*lastType));
  }

  // The factor of the result is first^degree / second. Choose one that brings the largest result
  // into the range, and compute `first` from it.
  const bool isInteger = scaledType->IsQuantized();
  const float wantedResultFactor = ChooseResultFactor(GetLargest(result), degree, isInteger);
  float first = std::pow(wantedResultFactor * factors.second, 1 / degree);
  // RoundFactor rounds down, and can nearly halve `first`. So ask for twice as much if there is
  // room.
  if (degree > 0) first = std::min(2 * first, kLargestHalf / GetLargest(*scaledType));
  factors.first = RoundFactor(rewriter, *scaledType, first);

  // Rounding has changed `first`, so compute the factor that the result really gets.
  factors.result = std::pow(factors.first, degree) / factors.second;
  if (numScaled == 2) factors.second = factors.first;
  if (isInteger && !FitsHalfPrecision(result, factors.result)) return std::nullopt;
  return factors;
}

// Returns the tensor in half precision, multiplied by `factor`, or nullptr if it can't be
// converted.
Tensor* ToScaledHalfPrecision(Rewriter& rewriter, Tensor* tensor, float factor) {
  qir::GraphBuilder builder = rewriter.Builder();
  if (factor == 1) return ToHalfPrecision(builder, tensor);

  // Constants are converted at compile time.
  const Shape converted(DataType::Float16, tensor->shape);
  const qir::Constant* constant = AsConstant(tensor);
  if (auto numbers = constant ? ReadNumbers(*constant) : std::nullopt) {
    for (float& number : *numbers) number *= factor;
    return WriteNumbers(builder.context, converted, *numbers);
  }

  // Integers are multiplied while they are converted.
  if (tensor->shape.IsQuantized()) return DequantizeTimes(rewriter, tensor, converted, factor);
  Tensor* factorTensor = WriteNumbers(builder.context, {converted.type, {1}}, factor);
  return Add<qir::ElementWiseMulLayer>(builder, converted, {tensor, factorTensor});
}

}  // namespace

// Returns the tensor in `type`, which is a 16-bit float type. Constants are converted at compile
// time. For other tensors, adds a layer that converts them.
Tensor* ToHalfPrecision(qir::GraphBuilder& builder, Tensor* tensor, DataType type) {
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

// Returns the tensor in 16-bit integers that count in units of `step`. Constants are converted at
// compile time. For other tensors, adds a layer that converts them.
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

// Adds the layers that convert a half-precision tensor to the type and the extents of `result`.
void FromHalfPrecision(qir::GraphBuilder& builder, Tensor* tensor, const Shape& result) {
  const Shape converted = WithDims(result, tensor->shape);
  if (result.IsQuantized()) {
    tensor = Add<qir::QuantizeLayer>(builder, converted, tensor);
  } else if (result.type != tensor->shape.type) {
    tensor = Add<qir::CastLayer>(builder, converted, tensor);
  }
  Reshape(builder, tensor, result);
}

// Returns a quantised tensor in half precision, multiplied by a factor, and that factor. It is at
// most `maxFactor`, and so small that no element exceeds `largest`. Returns other tensors as they
// are, with a factor of 1. Returns nullptr as the tensor if it can't be converted.
std::pair<Tensor*, float> ToHalfPrecisionUpTo(Rewriter& rewriter, Tensor* tensor, float largest,
                                              float maxFactor) {
  const Shape& type = tensor->shape;
  if (!type.IsQuantized()) return {tensor, 1.0f};
  const float factor = RoundFactor(rewriter, type, std::min(largest / GetLargest(type), maxFactor));
  return {ToScaledHalfPrecision(rewriter, tensor, factor), factor};
}

// Lets a layer of integers be computed in half precision: converts its operands, and converts the
// result back. On the way, the operands are multiplied by factors that keep all numbers in the
// range of half precision. This is mostly for layers that are replaced by several others, between
// which integers would be too imprecise. Returns false, and does nothing, for a layer without
// integers.
bool ComputeInHalfPrecision(Rewriter& rewriter, const qir::Layer& layer) {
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

  // Convert the operands.
  for (uint32_t i = 0; i < copy->GetNumInputs(); ++i) {
    const float factor = factors->GetForOperand(i);
    if (factor == 1 && !isQuantised(copy->GetInput(i))) continue;
    Tensor* operand = ToScaledHalfPrecision(rewriter, copy->GetInput(i), factor);
    if (!operand) return true;
    copy->SetInput(i, operand);
  }

  // Compute the layer, and convert its result back.
  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  Tensor* computed = builder.Insert(std::move(copy))->GetOutput();
  if (factors->result == 1) {
    FromHalfPrecision(builder, computed, result);
  } else {
    QuantizeTimes(rewriter, computed, result, 1 / factors->result);
  }
  return true;
}

}  // namespace quiren::zuna
