#include "proprietary/backends/zuna/legalization/ElementWise.h"

#include <cmath>

#include "proprietary/backends/zuna/legalization/Constants.h"
#include "proprietary/backends/zuna/legalization/HalfPrecision.h"
#include "proprietary/backends/zuna/legalization/Rearrangement.h"
#include "qir/LayerQueries.h"
#include "qir/Numbers.h"

namespace quiren::zuna {

using qir::Constant;
using qir::Dimensions;
using qir::GraphBuilder;
using qir::Shape;
using qir::Tensor;

namespace {

// The largest number of pieces into which CombinePieces cuts the larger operand of an operation.
// If more pieces were needed, the smaller operand is repeated to get the extents of the larger one.
constexpr uint32_t kMaxPieces = 64;

// Returns whether a tensor that is repeated `repeats[i]` times along each axis i stays as it is.
bool RepeatsNothing(const Dimensions& repeats) {
  return llvm::all_of(repeats, [](uint32_t count) { return count == 1; });
}

// Returns a tensor with a single element, repeated `count` times along the channels. A convolution
// does that: it has `count` outputs, each of which multiplies the element by 1.
Tensor* RepeatChannels(GraphBuilder& builder, Tensor* value, uint32_t count) {
  const Shape& type = value->shape;
  // A quantised weight is stored as 2 with a scale of 0.5. With a scale of 1, the factor of the
  // output stage would be 1, which ZUNA 1.5 and 1.7 can't hold.
  const Shape ones(type.type, {count, 1, 1, 1}, type.IsQuantized() ? 0.5f : 1.0f);
  Constant* filter = builder.context.CreateFilledConstant(ones, type.IsQuantized() ? 2 : 1);
  const Shape result = WithDims(type, {1, 1, 1, count});
  Tensor* bias = MakeBiasTensor(builder.context, result, value, filter, nullptr);
  return Add<qir::Conv2DLayer>(builder, result, {value, filter, bias}, kOne, NNPadding{}, kOne);
}

// Gives a tensor `rank` axes, by adding missing ones in front.
Tensor* AddMissingAxes(GraphBuilder& builder, Tensor* tensor, size_t rank) {
  Dimensions dims(std::vector<uint32_t>(rank - tensor->shape.size(), 1));
  for (uint32_t extent : tensor->shape) dims.push_back(extent);
  return Reshape(builder, tensor, dims);
}

// Returns the last axis along which a tensor is repeated. There must be one.
size_t FindLastRepeatedAxis(const Dimensions& repeats) {
  size_t axis = repeats.size() - 1;
  while (repeats[axis] == 1) --axis;
  return axis;
}

// Returns whether RepeatChannels can repeat a tensor of this type: one with a single element, which
// a convolution can read. The accelerator's convolutions only take floats and quantised integers.
bool CanRepeatByConvolution(const Shape& type) {
  return HasSingleElement(type) && (IsFloat(type.type) || type.IsQuantized());
}

// Repeats a tensor along a single axis: the last axis i for which repeats[i] isn't 1. If `repeats`
// is {3, 1, 2, 1}, for example, this is axis 2. RepeatSecondOperand then adds an operation that
// reads the result. The rewriter rewrites this operation in turn, and so takes care of axis 0.
Tensor* RepeatInnermostAxis(GraphBuilder& builder, Tensor* tensor, const Dimensions& repeats) {
  tensor = AddMissingAxes(builder, tensor, repeats.size());
  const size_t axis = FindLastRepeatedAxis(repeats);

  const bool isChannelAxis = axis == Dimensions::C;
  return isChannelAxis && CanRepeatByConvolution(tensor->shape)
             ? RepeatChannels(builder, tensor, repeats[axis])
             : TileAlongAxis(builder, tensor, axis, repeats[axis]);
}

// Repeats the smaller operand of an operation. A constant is repeated along all axes at compile
// time, and gets the extents `target`. Any other tensor is only repeated along one axis, see
// RepeatInnermostAxis. Returns nullptr if a constant can't be repeated.
Tensor* RepeatOperand(GraphBuilder& builder, Tensor* operand, const Dimensions& repeats,
                      const Dimensions& target) {
  if (const Constant* constant = AsConstant(operand)) {
    return ExpandConstant(builder.context, WithDims(operand->shape, target), *constant);
  }
  return RepeatInnermostAxis(builder, operand, repeats);
}

// Returns the axis along which a tensor is repeated, or std::nullopt if there are several.
// `repeats` says how often it is repeated along each axis, and at least one of these numbers
// isn't 1.
std::optional<size_t> FindOnlyRepeatedAxis(const Dimensions& repeats) {
  std::optional<size_t> found;
  for (size_t axis = 0; axis < repeats.size(); ++axis) {
    if (repeats[axis] == 1) continue;
    if (found) return std::nullopt;
    found = axis;
  }
  return found;
}

// Returns the axis along which CombinePieces should cut the larger operand. Returns std::nullopt if
// it would have to cut several axes or the last one, if there would be too many pieces, or if the
// operand has more than four axes.
std::optional<size_t> FindAxisToCut(const Dimensions& repeats) {
  const std::optional<size_t> axis = FindOnlyRepeatedAxis(repeats);
  const size_t rank = repeats.size();
  const bool canLoadPieces = rank <= 4;  // loads have four axes
  if (!axis || *axis + 1 == rank || repeats[*axis] > kMaxPieces || !canLoadPieces) {
    return std::nullopt;
  }
  return axis;
}

// Computes the operation T without repeating its smaller operand `b`. Cuts `a` along `axis` into
// pieces as small as `b`, combines each piece with `b`, and joins the results. For example, <5 x 8>
// and <1 x 8> need five operations on <1 x 8>.
template <typename T>
void CombinePieces(GraphBuilder& builder, Tensor* a, Tensor* b, const Shape& result, size_t axis) {
  Shape operandPiece = a->shape, resultPiece = result;
  operandPiece[axis] = 1;
  resultPiece[axis] = 1;

  const uint32_t count = a->shape[axis];
  std::vector<Tensor*> results;
  for (uint32_t i = 0; i < count; ++i) {
    const NNTesseract begin = GetPositionOnAxis(axis, a->shape.GetRank(), i);
    Tensor* piece = Load(builder, operandPiece, a, begin);
    results.push_back(Add<T>(builder, resultPiece, {piece, b}));
  }
  builder.Create<qir::ConcatLayer>(result, results, static_cast<uint32_t>(axis));
}

// Replaces the subtraction of a constant from each channel by an addition of its negative, for
// which more versions of the accelerator have a command. Returns false, and does nothing, for other
// subtractions, and for integers.
bool AddNegatedConstant(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor* a = layer.GetFirstInput();
  const Shape& result = layer.GetOutput()->shape;
  const Constant* constant = AsConstant(layer.GetSecondInput());
  if (!constant || !IsFloat(result.type) || !IsChannelwise(a->shape, constant->shape)) return false;

  auto numbers = ReadNumbers(*constant);
  if (!numbers) {
    rewriter.Fail(fmt::format("Unsupported data type : {}", constant->shape.type));
    return true;
  }
  for (float& number : *numbers) number = -number;
  GraphBuilder builder = rewriter.Builder();
  Constant* negated = WriteNumbers(builder.context, constant->shape, *numbers);
  builder.Create<qir::ChannelWiseAddLayer>(result, {a, negated});
  return true;
}

// Returns whether a tensor with the extents `source` can be repeated to get the extents `target`,
// or has them already.
bool CanRepeatTo(const Dimensions& target, const Dimensions& source) {
  return GetBroadcastMultiples(target, source).has_value();
}

// Reports a failure if neither operand can be repeated to get the extents of the other one.
void FailIfIncompatible(Rewriter& rewriter, const Shape& a, const Shape& b) {
  if (CanRepeatTo(a, b) || CanRepeatTo(b, a)) return;
  rewriter.Fail(
      fmt::format("Dimensions are not compatible: input1{} input2{}", a.dims(), b.dims()));
}

// Returns whether a command for the operation can repeat its second operand by itself.
bool CanCommandRepeat(const Rewriter& rewriter, const Shape& first, const Shape& second) {
  const auto& broadcasts = rewriter.questions.broadcasts;
  return broadcasts && broadcasts(first, second);
}

// Rewrites an operation T whose second operand is smaller than the first one, such as a sum of
// <5 x 8> and <1 x 8>. Repeats the second operand, or cuts the first one into pieces. Does nothing
// if the second operand needn't be repeated, or if a command repeats it by itself. Reports a
// failure for incompatible extents, such as <3 x 8> and <2 x 8>.
template <typename T>
void RepeatSecondOperand(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  const std::optional<Dimensions> repeats =
      GetBroadcastMultiples(/*target=*/a->shape, /*source=*/b->shape);
  // `repeats` is std::nullopt if `b` can't be repeated to get the extents of `a`. This is only a
  // failure if `a` can't be repeated to get the extents of `b` either.
  if (!repeats) return FailIfIncompatible(rewriter, a->shape, b->shape);
  if (RepeatsNothing(*repeats) || CanCommandRepeat(rewriter, a->shape, b->shape)) return;

  // If possible, cut `a` into pieces as small as `b` instead of repeating `b`. Constants are always
  // repeated, since that happens at compile time.
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  const std::optional<size_t> axisToCut = FindAxisToCut(*repeats);
  if (axisToCut && !b->IsConstant()) return CombinePieces<T>(builder, a, b, result, *axisToCut);

  Tensor* repeated = RepeatOperand(builder, b, *repeats, a->shape);
  if (!repeated) return rewriter.Fail("it repeats a constant along an unknown extent");
  builder.Create<T>(result, {a, repeated});
}

// Returns whether `a` has to be repeated to get the extents of `b`. If only `b` has a dynamic
// extent, it counts as the larger one.
bool IsSmaller(const Tensor* a, const Tensor* b) {
  const bool isOnlySecondDynamic = b->shape.IsDynamic() && !a->shape.IsDynamic();
  const std::optional<Dimensions> repeats = GetBroadcastMultiples(b->shape, a->shape);
  return isOnlySecondDynamic || (repeats && !RepeatsNothing(*repeats));
}

// Replaces an operation T by a channel-wise one, if its second operand has one value for each
// channel, or a single one for all. Returns false, and does nothing, if the operand has other
// extents, or the accelerator has no such command.
template <typename T, typename ChannelWise>
bool UseChannelWiseCommand(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  // ZUNA 1.5 and 1.7 have a command that adds a constant to each channel, but none that subtracts
  // it. So add the negated constant if possible.
  constexpr bool kIsSubtraction = std::is_same_v<T, qir::ElementWiseSubLayer>;
  if (kIsSubtraction && AddNegatedConstant(rewriter, layer)) return true;

  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  if (!HasChannelWiseCommand(rewriter.target, layer, *b)) return false;
  if (!IsChannelwise(a->shape, b->shape)) return false;
  rewriter.Builder().Create<ChannelWise>(layer.GetOutput()->shape, {a, b});
  return true;
}

// Returns whether the operands should be exchanged because a convolution computes the second one.
// ZUNA 3.0 can take the first operand straight from a convolution. Returns false if the operands
// have different extents, or if the first one is computed after the second one.
bool ShouldSecondOperandBeFirst(const Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  return rewriter.target >= compiler::TargetId::ZUNA_3_0 && IsSecondOperandFromLaterConv(layer);
}

// Replaces an operation by `Swapped`, which computes the same from exchanged operands. For example,
// a - b becomes RSub(b, a). The new layer is rewritten in turn.
template <typename Swapped>
void SwapOperands(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  rewriter.Builder().Create<Swapped>(layer.GetOutput()->shape,
                                     {layer.GetSecondInput(), layer.GetFirstInput()});
}

// Rewrites an operation T whose operands can have different extents. `Swapped` is the operation for
// exchanged operands, and `ChannelWise` the one whose second operand has a value for each channel.
template <typename T, typename Swapped, typename ChannelWise>
void RewriteBroadcast(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  // The steps below need the smaller operand as the second one.
  const bool isFirstSmaller = IsSmaller(layer.GetFirstInput(), layer.GetSecondInput());
  if (isFirstSmaller) return SwapOperands<Swapped>(rewriter, layer);

  // A channel-wise command repeats a small second operand by itself.
  if (UseChannelWiseCommand<T, ChannelWise>(rewriter, layer)) return;

  // ZUNA 3.0 can take the first operand straight from a convolution. If a convolution computes the
  // second operand, exchanging the operands can help.
  if (ShouldSecondOperandBeFirst(rewriter, layer)) return SwapOperands<Swapped>(rewriter, layer);

  RepeatSecondOperand<T>(rewriter, layer);
}

// Calls RewriteBroadcast for an operation whose operands can be exchanged.
template <typename T, typename ChannelWise>
void RewriteCommutative(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  RewriteBroadcast<T, T, ChannelWise>(rewriter, layer);
}

// Returns a type without a zero point, whose highest integer stands for `largest`. With 8 bits,
// this integer is 127, and -127 stands for -largest.
Shape MakeSymmetricType(qir::DataType type, const Dimensions& dims, float largest) {
  const float steps = GetDataTypeSize(type) == 1 ? 254 : 65534;
  return {type, dims, 2 * largest / steps};
}

// Returns a type whose lowest integer stands for about `low`, and whose highest one stands for
// about `high`.
Shape MakeAsymmetricType(qir::DataType type, const Dimensions& dims, float low, float high) {
  const bool is8Bit = GetDataTypeSize(type) == 1;
  const float steps = is8Bit ? 255 : 65535;
  const int32_t lowestSignedInteger = is8Bit ? -128 : -32768;
  const int32_t lowestInteger = IsUnsignedInteger(type) ? 0 : lowestSignedInteger;
  const float scale = (high - low) / steps;
  const int32_t zeroPoint = lowestInteger + int32_t(std::round(-low / scale));
  return {type, dims, scale, zeroPoint};
}

// Returns a shape with the element type `type`. For a quantised type, chooses about the smallest
// range that includes 0 and all of `numbers`.
Shape MakeTypeForRange(qir::DataType type, const Dimensions& dims, llvm::ArrayRef<float> numbers) {
  if (!IsQuantized(type)) return {type, dims};
  const float low = std::min(0.0f, *std::min_element(numbers.begin(), numbers.end()));
  const float high = std::max(0.0f, *std::max_element(numbers.begin(), numbers.end()));
  return IsAsymmetric(type) ? MakeAsymmetricType(type, dims, low, high)
                            : MakeSymmetricType(type, dims, std::max(-low, high));
}

// Returns whether 8-bit reciprocals are too imprecise for a division. They are rounded to multiples
// of `reciprocalScale`. The division multiplies the rounding error by the dividend, and the product
// may not be larger than the scale of the result.
bool AreReciprocalsImprecise(llvm::ArrayRef<float> reciprocals, float reciprocalScale,
                             const Shape& dividend, const Shape& result) {
  float roundingError = 0;
  for (float reciprocal : reciprocals) {
    roundingError = std::max(roundingError, std::abs(std::remainder(reciprocal, reciprocalScale)));
  }
  const auto [lowest, highest] = qir::GetRange(dividend);
  return std::max(-lowest, highest) * roundingError > result.GetScale();
}

// Returns the reciprocals of a constant's numbers. The reciprocal of a float 0 is infinite. Reports
// a failure and returns std::nullopt if they can't be computed.
std::optional<std::vector<float>> ComputeReciprocals(Rewriter& rewriter, const Constant& divisor) {
  const Shape& type = divisor.shape;
  auto numbers = ReadNumbers(divisor);
  if (!numbers || !(IsFloat(type.type) || type.IsQuantized())) {
    rewriter.Fail(fmt::format("Unsupported data type : {}", type.type));
    return std::nullopt;
  }
  for (float& number : *numbers) number = 1 / number;
  const auto isInfinite = [](float number) { return std::isinf(number); };
  if (type.IsQuantized() && llvm::any_of(*numbers, isInfinite)) {
    rewriter.Fail("it divides by 0");
    return std::nullopt;
  }
  return numbers;
}

// Replaces a division by a constant by a multiplication with its reciprocals, which are computed at
// compile time.
void DivideByConstant(Rewriter& rewriter, const qir::ElementWiseBase& layer,
                      const Constant& divisor) {
  const std::optional<std::vector<float>> reciprocals = ComputeReciprocals(rewriter, divisor);
  if (!reciprocals) return;
  const Shape type = MakeTypeForRange(divisor.shape.type, divisor.shape, *reciprocals);
  Tensor* dividend = layer.GetFirstInput();
  const Shape& result = layer.GetOutput()->shape;

  // If 8-bit reciprocals are too imprecise, divide in half precision.
  const bool isImprecise =
      GetDataTypeSize(type.type) == 1 && result.IsQuantized() &&
      AreReciprocalsImprecise(*reciprocals, type.GetScale(), dividend->shape, result);
  if (isImprecise && ComputeInHalfPrecision(rewriter, layer)) return;

  Constant* factors = WriteNumbers(rewriter.context, type, *reciprocals);
  rewriter.Builder().Create<qir::ElementWiseMulLayer>(result, {dividend, factors});
}

// Returns whether each element of the tensor is known to be 1.
bool IsConstantOne(const Tensor* tensor) {
  const Constant* constant = AsConstant(tensor);
  const auto numbers = constant ? ReadNumbers(*constant) : std::nullopt;
  return numbers && llvm::all_of(*numbers, [](float number) { return number == 1; });
}

// Returns whether a / b is the same as 1 / b: all elements of `a` are 1, and the result has the
// extents of `b`.
bool IsReciprocal(const Tensor* a, const Tensor* b) {
  return IsConstantOne(a) && CanRepeatTo(/*target=*/b->shape, a->shape);
}

// Replaces the division a / b, for which the accelerator has no command, by a * (1 / b).
void RewriteDivision(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  if (const Constant* divisor = AsConstant(b)) return DivideByConstant(rewriter, layer, *divisor);

  // Divide integers in half precision. If there are only floats, ComputeInHalfPrecision does
  // nothing, and returns false.
  const bool hasIntegers = ComputeInHalfPrecision(rewriter, layer);
  if (hasIntegers) return;

  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  Tensor* reciprocal = Add<qir::RecipLayer>(builder, WithDims(result, b->shape), b);
  if (!IsReciprocal(a, b)) builder.Create<qir::ElementWiseMulLayer>(result, {a, reciprocal});
}

constexpr double kMaxInt16 = 32767;

// Returns the largest absolute value that a - b can have.
double GetLargestDifference(const Shape& a, const Shape& b) {
  const auto [lowestA, highestA] = qir::GetRange(a);
  const auto [lowestB, highestB] = qir::GetRange(b);
  return std::max(highestA - lowestB, highestB - lowestA);
}

// Returns the scale of the 16-bit integers that hold the difference a - b before it is squared. A
// small scale is precise, so this is about the smallest one that is possible. `largestSquare` is
// the largest square that the result can hold.
float ChooseDifferenceScale(const Shape& a, const Shape& b, double largestSquare) {
  // The 16-bit integers must be able to hold the largest difference. But if `largestSquare` is 100,
  // for example, they needn't hold differences above 10, whose squares don't fit the result anyway.
  const double largestDifference = std::min(std::sqrt(largestSquare), GetLargestDifference(a, b));
  const double minScaleForRange = largestDifference / kMaxInt16;

  // The subtraction multiplies each operand by a factor: the operand's scale, divided by the scale
  // of the difference. The accelerator only supports factors below 4096, and this function only
  // allows factors up to 2048.
  constexpr double kMaxFactor = 2048;
  const double minScaleForFactor = std::max(a.GetScale(), b.GetScale()) / kMaxFactor;
  return std::max(minScaleForRange, minScaleForFactor);
}

// Returns whether operands and result are quantised, each with a single scale.
bool HasSingleScales(const qir::ElementWiseBase& layer) {
  const Shape &a = layer.GetFirstInput()->shape, &b = layer.GetSecondInput()->shape,
              &result = layer.GetOutput()->shape;
  return llvm::all_of(std::array{&a, &b, &result}, [](const Shape* type) {
    return type->IsQuantized() && !type->IsPerChannelQuantized();
  });
}

// Returns the type of 16-bit integers in which a square is computed: `result` itself, or one with
// the same largest number.
Shape MakeTypeOfSquare(const Shape& result) {
  constexpr auto kInt16 = qir::DataType::Int16Symmetric;
  if (result.type == kInt16) return result;
  const double highest = qir::GetRange(result).second;
  return {kInt16, result, float(highest / kMaxInt16)};
}

// The types of 16-bit integers in which the steps of (a - b)^2 are computed.
struct SquaredDifferenceTypes {
  Shape difference, square;
};
// Returns the types in which (a - b)^2 is computed: that of the difference, and that of its square.
// Returns std::nullopt if 16-bit integers can't be used.
std::optional<SquaredDifferenceTypes> ChooseTypesOfSteps(const qir::ElementWiseBase& layer) {
  if (!HasSingleScales(layer)) return std::nullopt;
  const Shape &a = layer.GetFirstInput()->shape, &b = layer.GetSecondInput()->shape;
  const Shape& result = layer.GetOutput()->shape;
  const Shape square = MakeTypeOfSquare(result);
  const double largestSquare = qir::GetRange(result).second;
  const float differenceScale = ChooseDifferenceScale(a, b, largestSquare);

  // If the difference has the scale s, its square has the scale s^2. The accelerator converts this
  // to the scale of `square`. ZUNA 3.0 can only do that if s^2 is smaller than the scale of
  // `square`.
  const bool isSquareScaleTooSmall = differenceScale * differenceScale >= square.GetScale();
  if (isSquareScaleTooSmall) return std::nullopt;
  return SquaredDifferenceTypes{{qir::DataType::Int16Symmetric, result, differenceScale}, square};
}

// Replaces (a - b)^2 by a subtraction and a square of 16-bit integers. In half precision, the
// difference of two nearly equal numbers can have few correct digits. Returns false, and does
// nothing, if 16-bit integers can't be used.
bool SquareDifferenceIn16Bits(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  const std::optional<SquaredDifferenceTypes> types = ChooseTypesOfSteps(layer);
  if (!types) return false;

  GraphBuilder builder = rewriter.Builder();
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  a = ToInt16(builder, a, a->shape.GetScale());
  b = ToInt16(builder, b, b->shape.GetScale());
  Tensor* difference = Add<qir::ElementWiseSubLayer>(builder, types->difference, {a, b});
  Tensor* square = Add<qir::SquareLayer>(builder, types->square, difference);

  // The result of the last layer that is added here replaces that of `layer`, so it must have the
  // same type.
  const Shape& result = layer.GetOutput()->shape;
  if (result.type != types->square.type) builder.Create<qir::RequantizeLayer>(result, square);
  return true;
}

// Replaces (a - b)^2, for which the accelerator has no command, by a subtraction and a square. If
// an operand or the result is quantised, the new layers compute in 16-bit integers or in half
// precision.
void RewriteSquaredDifference(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  if (SquareDifferenceIn16Bits(rewriter, layer) || ComputeInHalfPrecision(rewriter, layer)) return;
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  const auto* difference = builder.Create<qir::ElementWiseSubLayer>(
      result, {layer.GetFirstInput(), layer.GetSecondInput()});
  builder.Create<qir::SquareLayer>(result, difference->GetOutput());
}

}  // namespace

bool HasChannelWiseCommand(compiler::TargetId::Kind target, const qir::ElementWiseBase& layer,
                           const Tensor& values) {
  return target >= compiler::TargetId::ZUNA_2_0 ||
         (values.IsConstant() && layer.Is<qir::ElementWiseAddLayer, qir::ElementWiseMulLayer>());
}

// Returns whether elements of type `x` can have a larger absolute value than `bound` has.
static bool CanExceed(const Shape& x, float bound) {
  const Shape upToBound = MakeTypeForRange(x.type, {}, {-bound, bound});
  return !IsWithinRange(x, upToBound);
}

// Returns whether limiting `x` to `bound` can give an imprecise result. The accelerator rounds the
// bound to the scale of x. That doesn't matter if the error is below half a step of the result, or
// if x can't have a larger absolute value than the bound anyway.
static bool IsBoundImprecise(const Shape& x, const Shape& result, float bound) {
  const float roundingError = std::abs(std::remainder(bound, x.GetScale()));
  const bool isVisible = roundingError > result.GetScale() / 2;
  return isVisible && CanExceed(x, bound);
}

// Returns true only if no element of this quantised type can exceed `high` by more than a rounding
// error.
static bool IsLimitedTo(const Shape& type, float high) {
  const Shape upToHigh = MakeTypeForRange(type.type, {}, high);
  return IsWithinRange(type, upToHigh);
}

// Rewrites a layer that limits x to the range from `low` to `high`, if that would be imprecise: the
// accelerator rounds these bounds to the scale of x.
void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high) {
  Tensor* x = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  if (!x->shape.IsQuantized()) return;
  const bool isImprecise =
      IsBoundImprecise(x->shape, result, low) || IsBoundImprecise(x->shape, result, high);
  if (!isImprecise) return;

  // A ReLU has no upper bound, and needs none if the type of the result can't exceed `high`: larger
  // numbers become the largest one of this type.
  GraphBuilder builder = rewriter.Builder();
  if (low == 0 && IsLimitedTo(result, high)) {
    builder.Create<qir::ReLULayer>(result, x);
    return;
  }

  // A ReLU can't replace this layer. So convert x to the type of `result` first, and then limit it.
  // The accelerator then rounds `low` and `high` to the scale of `result`, which is precise enough.
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  copy->SetInput(0, Add<qir::RequantizeLayer>(builder, result, x));
  builder.Insert(std::move(copy));
}

// Rewrites an operation if necessary, for example if its operands have different extents, or if the
// accelerator has no command for it.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  using namespace qir;  // NOLINT: a table of its layers
  switch (layer.GetKind()) {
    // Operations whose operands can be exchanged, each with its channel-wise form. The second
    // operand of that form has one value for each channel, or a single one for all.
    case LayerKind::ElementWiseAddLayer:
      return RewriteCommutative<ElementWiseAddLayer, ChannelWiseAddLayer>(rewriter, layer);
    case LayerKind::ElementWiseMulLayer:
      return RewriteCommutative<ElementWiseMulLayer, ChannelWiseMulLayer>(rewriter, layer);
    case LayerKind::ElementWiseMaxLayer:
      return RewriteCommutative<ElementWiseMaxLayer, ChannelWiseMaxLayer>(rewriter, layer);
    case LayerKind::ElementWiseMinLayer:
      return RewriteCommutative<ElementWiseMinLayer, ChannelWiseMinLayer>(rewriter, layer);

    // Sub computes a - b, and RSub b - a. If the operands must be exchanged, Sub becomes RSub, and
    // RSub becomes Sub.
    case LayerKind::ElementWiseSubLayer:
      return RewriteBroadcast<ElementWiseSubLayer, /*Swapped=*/ElementWiseRSubLayer,
                              ChannelWiseSubLayer>(rewriter, layer);
    case LayerKind::ElementWiseRSubLayer:
      return RewriteBroadcast<ElementWiseRSubLayer, /*Swapped=*/ElementWiseSubLayer,
                              ChannelWiseRSubLayer>(rewriter, layer);

    case LayerKind::ElementWiseDivLayer:
      return RewriteDivision(rewriter, layer);
    default:  // a SquaredDifferenceLayer, the only other kind
      return RewriteSquaredDifference(rewriter, layer);
  }
}

}  // namespace quiren::zuna
