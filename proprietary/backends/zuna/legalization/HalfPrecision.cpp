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
constexpr float kLargestHalf = 65504, kSmallestHalf = 0x1p-24f, kTargetMaximum = 128;

// How the result of a layer grows with its first operand: if that is multiplied by x, the result is
// multiplied by x^degree. For example, the degree of a square is 2.
struct Growth {
  float degree = 0;  // 0 if it isn't known, or if there is none, as for a sigmoid
  // Whether both operands must be multiplied by x to multiply the result by x^degree. That is so
  // for a sum, since x * a + x * b is x * (a + b). For a product, one operand is enough, since
  // (x * a) * b is x * (a * b).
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
  // For sums, differences, maxima and minima, multiplying both operands by x also multiplies the
  // result by x: for example, x * a + x * b is x * (a + b).
  if (layer.Is<qir::ElementWiseBase, qir::ChannelWiseAddLayer>()) {
    return {.degree = 1, .needsBothOperands = true};
  }
  // For layers that aren't listed above, it isn't known how the result grows with the operand.
  // Doubling the operand of a sigmoid, for example, doesn't multiply its result by a fixed number.
  return {.degree = 0};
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
  // Commands that convert integers can hold all factors between these limits.
  constexpr float kMinFactor = 0x1p-24f;
  const float maxFactor = rewriter.target >= compiler::TargetId::ZUNA_2_0 ? 0x1p20f : 0x1p5f;
  const float limitedFactor = std::clamp(factor, kMinFactor, maxFactor);

  // Multiplying by a power of two loses no digits.
  const bool is8Bit = GetDataTypeSize(type.type) == 1;
  if (!is8Bit) return RoundDownToPowerOfTwo(limitedFactor);

  // The conversion multiplies 8-bit integers by scale * factor. Half precision holds the results
  // exactly if scale * factor is a power of two.
  const float scale = type.GetScale();
  const float product = RoundDownToPowerOfTwo(scale * limitedFactor);
  return product / scale;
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
// can hold it. The caller multiplies the layer's operand to achieve that: a factor of x for the
// operand multiplies the result by x^degree. For a square, for example, `degree` is 2. `largest` is
// the largest absolute value of the result, and `isInteger` tells whether the operand has integers.
float ChooseResultFactor(float largest, float degree, bool isInteger) {
  // In the end, the result is multiplied by 1 / factor. With these limits, that is roughly between
  // 2^-14 and 65504 / 1.5, where half precision has all of its digits.
  constexpr float kMinFactor = 1.5f / kLargestHalf, kMaxFactor = 0x1p14f;
  // Integers get a factor that brings the largest result to about kTargetMaximum, if possible.
  if (isInteger) return std::clamp(kTargetMaximum / largest, kMinFactor, kMaxFactor);

  // For floats, the result's factor is below 1 if the result may be too large, and otherwise 1.
  // ChooseOperandFactor then computes the operand's factor, and rounds it to a power of two. This
  // can double or nearly halve the operand's factor, and so make the result up to 2^|degree| times
  // as large as planned: 4 times for a square. Leave room for that.
  const float wantedLargest = kLargestHalf * std::exp2(-std::abs(degree));
  return std::clamp(wantedLargest / largest, kMinFactor, 1.0f);
}

// Returns whether half precision can hold the results of a layer after they are multiplied by
// `factor`: the smallest positive one and the largest one. Half precision must also be able to hold
// the number 1 / factor, by which the results are multiplied in the end.
bool FitsHalfPrecision(const Shape& result, float factor) {
  return factor * result.GetScale() >= kSmallestHalf &&
         factor * GetLargest(result) <= kLargestHalf && 1 / factor <= kLargestHalf;
}

// Returns the factor that brings the largest absolute value of a divisor to about kTargetMaximum,
// or 1 if the divisor is a float.
float ChooseDivisorFactor(const Rewriter& rewriter, const Shape& divisor) {
  if (!divisor.IsQuantized()) return 1;
  return RoundFactor(rewriter, divisor, kTargetMaximum / GetLargest(divisor));
}

// Returns the factor by which an operand of a layer should be multiplied, so that the layer's
// result is multiplied by about `resultFactor`. `type` is the type of the operand. `degree` is that
// of the layer, see Growth: a factor of x for the operand multiplies the result by x^degree.
//
// For example, a square has the degree 2. To multiply its result by 1/10,000, its operand must be
// multiplied by the square root of that, 1/100.
float ChooseOperandFactor(const Rewriter& rewriter, const Shape& type, float degree,
                          float resultFactor) {
  float factor = std::pow(resultFactor, 1 / degree);
  // RoundFactor rounds down, and can nearly halve the factor. So ask for twice as much, but at most
  // for the factor with which the largest operand still fits half precision.
  if (degree > 0) factor = std::min(2 * factor, kLargestHalf / GetLargest(type));
  return RoundFactor(rewriter, type, factor);
}

// Returns the type of the operand for which ChooseFactors chooses a factor. Normally, this is the
// first operand. If `hasCommonFactor` is true, both operands are multiplied by the same factor. It
// is then chosen for the operand that can have the larger numbers.
const Shape& GetTypeToScale(const qir::Layer& layer, bool hasCommonFactor) {
  const Shape &first = layer.GetInput(0)->shape,
              &last = layer.GetInput(layer.GetNumInputs() - 1)->shape;
  return hasCommonFactor && GetLargest(last) > GetLargest(first) ? last : first;
}

// Returns the factors by which the dividend and the divisor should be multiplied, so that their
// quotient is multiplied by about `resultFactor`.
Factors ChooseFactorsOfDivision(const Rewriter& rewriter, const qir::Layer& division,
                                float resultFactor) {
  const Shape &dividend = division.GetInput(0)->shape, &divisor = division.GetInput(1)->shape;
  const float divisorFactor = ChooseDivisorFactor(rewriter, divisor);
  // The quotient is multiplied by dividendFactor / divisorFactor. This should be about
  // `resultFactor`, so `dividendFactor` should be about resultFactor * divisorFactor.
  const float dividendFactor =
      ChooseOperandFactor(rewriter, dividend, /*degree=*/1, resultFactor * divisorFactor);
  return {
      .first = dividendFactor, .second = divisorFactor, .result = dividendFactor / divisorFactor};
}

// Returns the factors by which the operands of a layer should be multiplied, so that its result
// fits half precision, and the factor by which the result is then multiplied. `operandType` is the
// type that GetTypeToScale returns.
Factors ChooseFactors(const Rewriter& rewriter, const qir::Layer& layer, const Growth& growth,
                      const Shape& operandType) {
  // First choose a factor that brings the result into the range of half precision, such as
  // 1/10,000.
  const float largestResult = GetLargest(layer.GetOutput()->shape);
  const float wantedResultFactor =
      ChooseResultFactor(largestResult, growth.degree, /*isInteger=*/operandType.IsQuantized());
  if (layer.Is<qir::ElementWiseDivLayer>()) {
    return ChooseFactorsOfDivision(rewriter, layer, wantedResultFactor);
  }

  // Then choose the operand's factor. It should multiply the result by about `wantedResultFactor`:
  // if this is 1/10,000, for example, the operand of a square gets a factor of about 1/100.
  Factors factors;
  factors.first = ChooseOperandFactor(rewriter, operandType, growth.degree, wantedResultFactor);
  // For a sum, for example, the second operand must be multiplied by the same factor. For a
  // product, the second operand keeps the factor 1.
  if (growth.needsBothOperands) factors.second = factors.first;

  // ChooseOperandFactor has rounded the operand's factor, for example from 1/100 to 1/64. The
  // result of a square is then multiplied by (1/64)^2 instead of 1/10,000.
  factors.result = std::pow(factors.first, growth.degree);
  return factors;
}

// Returns whether factors for the operands of a layer, such as 1/100, can bring the layer's result
// into the range of half precision.
bool CanScaleResult(const Growth& growth, const Shape& result) {
  // The operands' factors must multiply the result by a known number, since the result is later
  // divided by this number. For a sigmoid, for example, there is no such number.
  const bool isGrowthKnown = growth.degree != 0;
  // The result must have a single scale, which tells how large it can be.
  const bool hasSingleScale = result.IsQuantized() && !result.IsPerChannelQuantized();
  return isGrowthKnown && hasSingleScale;
}

// Returns factors by which the operands of a layer are multiplied, so that its result fits half
// precision, which ends at 65504. For example, the square of 1000 is too large, but if the operand
// is multiplied by 1/100, the result is only 100. Returns std::nullopt if the operands are
// quantised, and the result doesn't fit in spite of the factors.
std::optional<Factors> FindFactors(const Rewriter& rewriter, const qir::Layer& layer) {
  const Growth growth = GetGrowth(layer);
  const Shape& result = layer.GetOutput()->shape;
  if (!CanScaleResult(growth, result)) return Factors{};  // all are 1

  // If both operands must be multiplied by the same factor, choose it for the operand that can have
  // the larger numbers. Otherwise choose a factor for the first operand.
  const Shape& operandType = GetTypeToScale(layer, growth.needsBothOperands);
  const Factors factors = ChooseFactors(rewriter, layer, growth, operandType);

  // If the operands are quantised, half precision must be able to hold all results after they are
  // multiplied by `factors.result`. If the operands are floats, the layer is computed in any case.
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
  const Shape halfType(DataType::Float16, tensor->shape);
  const qir::Constant* constant = AsConstant(tensor);
  if (auto numbers = constant ? ReadNumbers(*constant) : std::nullopt) {
    for (float& number : *numbers) number *= factor;
    return WriteNumbers(builder.context, halfType, *numbers);
  }

  // Integers are multiplied while they are converted. DequantizeTimes returns nullptr if they have
  // too many channels.
  if (tensor->shape.IsQuantized()) return DequantizeTimes(rewriter, tensor, halfType, factor);

  // For floats, add a layer that computes tensor * factor. Its result has half precision.
  Tensor* factorTensor = WriteNumbers(builder.context, {halfType.type, {1}}, factor);
  return Add<qir::ElementWiseMulLayer>(builder, halfType, {tensor, factorTensor});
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

// Converts a quantised tensor to Float16, and multiplies it by a factor. Returns the new tensor and
// the factor. The factor is at most `maxFactor`, and normally so small that no element of the new
// tensor exceeds `largest`. If `tensor` isn't quantised, returns it unchanged, with a factor of 1.
// If `tensor` can't be converted, returns nullptr in place of the new tensor.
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

// Replaces a layer by one in half precision, and converts its operands and its result. Reports a
// failure if that isn't possible.
static void ReplaceByHalfPrecision(Rewriter& rewriter, const qir::Layer& layer) {
  // Half precision ends at 65504. These factors bring operands and result into its range.
  const auto factors = FindFactors(rewriter, layer);
  if (!factors) {
    rewriter.Fail("its results are too small or too large for halves");
    return;
  }

  // Add layers that convert the operands, a copy of `layer` in half precision, and layers that
  // convert its result. The rewriter then replaces `layer` by all of these.
  qir::LayerPtr<> copy = rewriter.context.Clone(layer);
  // If this fails, an operand has too many channels, which has already been reported.
  if (!ConvertOperands(rewriter, *copy, *factors)) return;
  const Shape& result = layer.GetOutput()->shape;
  copy->GetOutput()->shape = Shape(DataType::Float16, result);
  Tensor* computed = rewriter.Builder().Insert(std::move(copy))->GetOutput();
  ConvertScaledResult(rewriter, computed, result, factors->result);
}

// Returns whether the result or any operand of the layer is quantised. If so, replaces the layer by
// one in half precision, or reports that this isn't possible.
bool ComputeInHalfPrecision(Rewriter& rewriter, const qir::Layer& layer) {
  const bool isQuantised =
      IsQuantised(layer.GetOutput()) || llvm::any_of(layer.GetInputTensors(), IsQuantised);
  if (isQuantised) ReplaceByHalfPrecision(rewriter, layer);
  return isQuantised;
}

}  // namespace quiren::zuna
