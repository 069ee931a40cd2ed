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

// The largest and the smallest positive number of half precision, and a number far from both, at
// which ChooseResultFactor and ChooseDivisorFactor aim when they scale integers.
constexpr float kLargestHalf = 65504, kSmallestHalf = 0x1p-24f, kMiddleHalf = 128;

// How the result of a layer grows with its first operand: if that is multiplied by x, the result is
// multiplied by x^degree. For example, the degree of a square is 2.
struct Growth {
  float degree = 0;  // 0 if it isn't known, or if there is none, as for a sigmoid
  // Whether both operands must be multiplied by x to multiply the result by x^degree, as in a sum.
  bool needsBothOperands = false;
};

// Returns the exponent of a power, or 0 if it isn't constant. A quantised exponent can be slightly
// off the integer that is meant, so it is rounded.
float GetRoundedExponent(const qir::Layer& pow) {
  const qir::Constant* constant = AsConstant(pow.GetInput(1));
  const auto exponents = constant ? ReadNumbers(*constant) : std::nullopt;
  return exponents ? std::round(exponents->front()) : 0;
}

// Returns how the result of a layer grows with its first operand: if that is multiplied by x, the
// result is multiplied by x^degree. For some layers, both operands must be multiplied by x.
Growth GetGrowth(const qir::Layer& layer) {
  if (layer.Is<qir::PowLayer>()) return {.degree = GetRoundedExponent(layer)};
  if (layer.Is<qir::RSqrtLayer>()) return {.degree = -0.5f};
  if (layer.Is<qir::SquareLayer>()) return {.degree = 2};
  if (layer.Is<qir::SquaredDifferenceLayer>()) return {.degree = 2, .needsBothOperands = true};
  if (layer.Is<qir::ElementWiseMulLayer, qir::ChannelWiseMulLayer, qir::ElementWiseDivLayer,
               qir::PReluLayer, qir::AvgPool2DLayer, qir::MeanLayer, qir::ResizeBase,
               qir::SumLayer>()) {
    return {.degree = 1};
  }
  // Sums, differences, maxima and minima.
  if (layer.Is<qir::ElementWiseBase, qir::ChannelWiseAddLayer>()) {
    return {.degree = 1, .needsBothOperands = true};
  }
  return {.degree = 0};  // no known degree: a sigmoid, for example, has none
}

// Returns the largest absolute value that a quantised type can hold. For all other types, returns
// the largest number of half precision.
float GetLargest(const Shape& type) {
  if (!type.IsQuantized()) return kLargestHalf;
  const auto [lowest, highest] = qir::GetRange(type);
  return static_cast<float>(std::max(-lowest, highest));
}

// Rounds a positive number down to a power of two.
float RoundDownToPowerOfTwo(float number) { return std::exp2(std::floor(std::log2(number))); }

// Limits the factor by which a tensor is multiplied when it is converted to half precision, and
// rounds it down so that the multiplication loses no digits.
float RoundFactor(const Rewriter& rewriter, const Shape& type, float factor) {
  // Commands that convert integers can hold all factors between these limits. The scale of the
  // tensor isn't part of such a factor: the accelerator multiplies by it in a second step.
  constexpr float kMinFactor = 0x1p-24f;
  const float maxFactor = rewriter.target >= compiler::TargetId::ZUNA_2_0 ? 0x1p20f : 0x1p5f;
  const float limitedFactor = std::clamp(factor, kMinFactor, maxFactor);

  // Multiplying by a power of two loses no digits.
  const bool is8Bit = GetDataTypeSize(type.type) == 1;
  if (!is8Bit) return RoundDownToPowerOfTwo(limitedFactor);

  // An 8-bit element stands for (integer - zero point) * scale. The conversion multiplies this
  // difference by scale * factor, so that must be the power of two.
  const float scale = type.GetScale();
  const float multiplier = RoundDownToPowerOfTwo(scale * limitedFactor);
  return multiplier / scale;
}

// The factors by which the operands of a layer are multiplied before the layer is computed in half
// precision, and the factor by which its result is multiplied as a consequence. They should keep
// the numbers in range: half precision ends at 65504, and its smallest numbers have few digits.
struct Factors {
  // Returns 1 for operands after the second one, which aren't multiplied.
  float GetForOperand(uint32_t index) const {
    if (index == 0) return first;
    return index == 1 ? second : 1;
  }

  float first = 1, second = 1, result = 1;
};

// Returns the factor by which the result of a layer should be multiplied, so that half precision
// can hold it. `largest` is the largest number that the result can hold, and `degree` says how the
// result grows with its operands, see Growth. To multiply the result, an operand of the layer is
// multiplied, and `isInteger` tells whether that operand has integers.
float ChooseResultFactor(float largest, float degree, bool isInteger) {
  // The result is finally multiplied by 1 / factor, so half precision must be able to hold that
  // number, too.
  const float minFactor = 1.5f / kLargestHalf;
  // Integers are multiplied while they are converted. If possible, this factor brings the largest
  // result to about kMiddleHalf.
  if (isInteger) return std::clamp(kMiddleHalf / largest, minFactor, 0x1p14f);
  // For an operand of floats, the factor is at most 1: it can make the layer's result smaller, but
  // not larger.
  const float wantedLargest = kLargestHalf * std::exp2(-std::abs(degree));
  return std::clamp(wantedLargest / largest, minFactor, 1.0f);
}

// Returns whether half precision can hold the smallest positive and the largest result once they
// are multiplied by `factor`, and also 1 / factor, by which they are multiplied in the end.
bool FitsHalfPrecision(const Shape& result, float factor) {
  return factor * result.GetScale() >= kSmallestHalf &&
         factor * GetLargest(result) <= kLargestHalf && 1 / factor <= kLargestHalf;
}

// Returns the factor that brings the largest absolute value of a divisor to about kMiddleHalf, or 1
// if the divisor is a float.
float ChooseDivisorFactor(const Rewriter& rewriter, const Shape& divisor) {
  if (!divisor.IsQuantized()) return 1;
  return RoundFactor(rewriter, divisor, kMiddleHalf / GetLargest(divisor));
}

// Returns the factor for operands of the type `type` that multiplies the result of their layer by
// about `resultFactor`. `degree` says how the result grows: operands that are multiplied by x
// multiply it by x^degree.
//
// For example, the square of 1000 is 1,000,000, which is too large for half precision. If it should
// be multiplied by 1/10,000, the operand must be multiplied by the root of that, 1/100.
float ChooseOperandFactor(const Rewriter& rewriter, const Shape& type, float degree,
                          float resultFactor) {
  float factor = std::pow(resultFactor, 1 / degree);
  // RoundFactor rounds down, and can nearly halve the factor. So ask for twice as much, but at most
  // for the factor with which the largest operand still fits half precision.
  if (degree > 0) factor = std::min(2 * factor, kLargestHalf / GetLargest(type));
  return RoundFactor(rewriter, type, factor);
}

// Returns the type of the operand that decides by which factor operands are multiplied: the first
// operand or, if both are multiplied by the same factor, the one with the larger numbers.
const Shape& GetTypeToScale(const qir::Layer& layer, bool hasCommonFactor) {
  const Shape &first = layer.GetInput(0)->shape,
              &last = layer.GetInput(layer.GetNumInputs() - 1)->shape;
  return hasCommonFactor && GetLargest(last) > GetLargest(first) ? last : first;
}

// Returns the factors for a division that multiply its result by about `resultFactor`.
Factors ChooseFactorsOfDivision(const Rewriter& rewriter, const qir::Layer& division,
                                float resultFactor) {
  const Shape &dividend = division.GetInput(0)->shape, &divisor = division.GetInput(1)->shape;
  const float divisorFactor = ChooseDivisorFactor(rewriter, divisor);
  // Multiplying the divisor by `divisorFactor` divides the result by it. To make up for that,
  // multiply the dividend by `divisorFactor`, too.
  const float dividendFactor =
      ChooseOperandFactor(rewriter, dividend, /*degree=*/1, resultFactor * divisorFactor);
  return {
      .first = dividendFactor, .second = divisorFactor, .result = dividendFactor / divisorFactor};
}

// Returns by how much the operands of a layer should be multiplied, so that its result fits half
// precision, and by how much that multiplies the result. `growth` tells how these belong together.
// A square, for example, has the degree 2: if its operand is multiplied by 1/8, the result is
// multiplied by (1/8)^2. `operandType` is the type of the operand for which the factor is chosen.
Factors ChooseFactors(const Rewriter& rewriter, const qir::Layer& layer, const Growth& growth,
                      const Shape& operandType) {
  // Choose by how much the result should be multiplied.
  const float largestResult = GetLargest(layer.GetOutput()->shape);
  const float wantedResultFactor =
      ChooseResultFactor(largestResult, growth.degree, /*isInteger=*/operandType.IsQuantized());
  if (layer.Is<qir::ElementWiseDivLayer>()) {
    return ChooseFactorsOfDivision(rewriter, layer, wantedResultFactor);
  }

  // Choose the operand's factor that multiplies the result by about `wantedResultFactor`. The
  // operand's factor is rounded, so compute by how much the result is actually multiplied.
  const float operandFactor =
      ChooseOperandFactor(rewriter, operandType, growth.degree, wantedResultFactor);
  const float actualResultFactor = std::pow(operandFactor, growth.degree);

  // Both operands of a sum must be multiplied, for example, but only one of a product.
  const float secondOperandFactor = growth.needsBothOperands ? operandFactor : 1;
  return {.first = operandFactor, .second = secondOperandFactor, .result = actualResultFactor};
}

// Returns factors by which the operands of a layer are multiplied, so that its result fits half
// precision, which ends at 65504. For example, the square of 1000 is too large, but if the operand
// is multiplied by 1/100, the result is only 100. For layers such as a sigmoid, all factors are 1.
// Returns std::nullopt if the operands are quantised, and the result doesn't fit with the factors
// that are chosen for them.
std::optional<Factors> FindFactors(const Rewriter& rewriter, const qir::Layer& layer) {
  const Factors noFactors;  // all are 1
  // Operands can only be multiplied if that multiplies the result by a known factor, too. This is
  // so for a square, but not for a sigmoid.
  const Growth growth = GetGrowth(layer);
  const bool isGrowthKnown = growth.degree != 0;
  if (!isGrowthKnown) return noFactors;

  // The result must also have a single scale, which tells how large it can be.
  const Shape& result = layer.GetOutput()->shape;
  const bool hasSingleScale = result.IsQuantized() && !result.IsPerChannelQuantized();
  if (!hasSingleScale) return noFactors;

  // The factors depend on the type of one operand: the first one or, if both operands need the same
  // factor, the one with the larger numbers.
  const Shape& operandType = GetTypeToScale(layer, growth.needsBothOperands);
  const Factors factors = ChooseFactors(rewriter, layer, growth, operandType);

  // If the operands are floats, the layer is computed even if some results don't fit.
  const bool mustFit = operandType.IsQuantized();
  if (mustFit && !FitsHalfPrecision(result, factors.result)) return std::nullopt;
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

// Returns a quantised tensor in 16-bit integers that count in units of `step`. Constants are
// converted at compile time. For other tensors, adds a layer that converts them.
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

static bool IsQuantised(const Tensor* tensor) { return tensor && tensor->shape.IsQuantized(); }

// Converts the quantised operands of a layer to half precision, and multiplies all operands by
// their factors. Returns false if one of them can't be converted.
static bool ConvertOperands(Rewriter& rewriter, qir::Layer& layer, const Factors& factors) {
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const float factor = factors.GetForOperand(i);
    if (factor == 1 && !IsQuantised(layer.GetInput(i))) continue;
    Tensor* operand = ToScaledHalfPrecision(rewriter, layer.GetInput(i), factor);
    if (!operand) return false;
    layer.SetInput(i, operand);
  }
  return true;
}

// Adds the layers that convert the result of a layer from half precision to `result`, and undo the
// factor by which it has been multiplied.
static void ConvertScaledResult(Rewriter& rewriter, Tensor* scaled, const Shape& result,
                                float factor) {
  if (factor == 1) {
    qir::GraphBuilder builder = rewriter.Builder();
    FromHalfPrecision(builder, scaled, result);
  } else {
    QuantizeTimes(rewriter, scaled, result, 1 / factor);
  }
}

// Replaces a layer of integers by one in half precision, and converts its operands and its result.
// Returns false, and adds no layers, if the layer has no integers. Otherwise returns true, even if
// the layer can't be replaced.
bool ComputeInHalfPrecision(Rewriter& rewriter, const qir::Layer& layer) {
  const Shape& result = layer.GetOutput()->shape;
  const bool hasIntegers =
      result.IsQuantized() || llvm::any_of(layer.GetInputTensors(), IsQuantised);
  if (!hasIntegers) return false;

  // Half precision ends at 65504. These factors bring operands and result into its range.
  const auto factors = FindFactors(rewriter, layer);
  if (!factors) {
    rewriter.Fail("its results are too small or too large for halves");
    return true;
  }

  // Add layers that convert the operands, a copy of `layer` in half precision, and layers that
  // convert its result. The rewriter then replaces `layer` by all of these.
  qir::LayerPtr<> copy = rewriter.context.Clone(layer);
  // If this fails, an operand has too many channels, which has already been reported.
  if (!ConvertOperands(rewriter, *copy, *factors)) return true;
  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  Tensor* computed = rewriter.Builder().Insert(std::move(copy))->GetOutput();
  ConvertScaledResult(rewriter, computed, result, factors->result);
  return true;
}

}  // namespace quiren::zuna
