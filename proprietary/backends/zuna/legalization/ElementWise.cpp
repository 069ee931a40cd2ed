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

// The largest number of pieces into which the larger operand is cut. Each needs a load and an
// operation. If there were more, the smaller operand is repeated instead.
constexpr uint32_t kMaxPieces = 64;

// Returns how often `source` must be repeated along each axis to get the extents of `target`.
// Returns std::nullopt if it has these extents already, or can't be repeated to them.
std::optional<Dimensions> GetRepeats(const Tensor* target, const Tensor* source) {
  auto multiples = GetBroadcastMultiples(target->shape, source->shape);
  if (multiples && llvm::all_of(*multiples, [](uint32_t count) { return count == 1; })) {
    return std::nullopt;
  }
  return multiples;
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

// Repeats the smaller operand of an operation, to give it the extents `target` of the larger one.
// Constants are repeated at compile time, along all axes. Other tensors are only repeated along the
// innermost axis that needs it: the operation is visited again, which repeats the next axis.
// Returns nullptr if a constant can't be repeated.
Tensor* RepeatInnermostAxis(GraphBuilder& builder, Tensor* tensor, const Dimensions& repeats,
                            const Dimensions& target) {
  if (const Constant* constant = AsConstant(tensor)) {
    return ExpandConstant(builder.context, WithDims(tensor->shape, target), *constant);
  }

  // Give the tensor as many axes as the target.
  Dimensions dims(std::vector<uint32_t>(repeats.size() - tensor->shape.size(), 1));
  for (uint32_t extent : tensor->shape) dims.push_back(extent);
  tensor = Reshape(builder, tensor, dims);

  // Repeat it along the innermost axis. A convolution can do that with a single element, if that
  // axis has the channels.
  size_t axis = repeats.size() - 1;
  while (repeats[axis] == 1) --axis;
  const bool canConvolve = tensor->shape.IsQuantized() || IsFloat(tensor->shape.type);
  return axis == Dimensions::C && HasSingleElement(dims) && canConvolve
             ? RepeatChannels(builder, tensor, repeats[axis])
             : TileAlongAxis(builder, tensor, axis, repeats[axis]);
}

// Computes the operation T, whose second operand is repeated as often as `repeats` says. If that is
// along a single axis, cuts the first operand into pieces along this axis, combines each piece with
// the second operand, and concatenates the results. Returns false, and does nothing, in all other
// cases.
template <typename T>
bool CombinePieces(GraphBuilder& builder, Tensor* a, Tensor* b, const Shape& result,
                   const Dimensions& repeats) {
  // Find the first axis along which `b` is repeated. It must be the only one.
  const size_t rank = repeats.size();
  const auto isRepeated = [](uint32_t count) { return count != 1; };
  const size_t axis = llvm::find_if(repeats, isRepeated) - repeats.begin();
  const uint32_t count = repeats[axis];
  const bool hasSingleAxis = llvm::count_if(repeats, isRepeated) == 1;
  if (b->IsConstant() || !hasSingleAxis) return false;

  // The last axis isn't cut, nor a tensor with more axes than the four of a load.
  const bool isLastAxis = axis + 1 == rank;
  if (isLastAxis || count > kMaxPieces || rank > 4) return false;

  // Each piece has a single element along the axis. The four axes of a load end with those of `a`.
  const size_t axis4D = 4 - rank + axis;
  Shape operandPiece = a->shape, resultPiece = result;
  operandPiece[axis] = resultPiece[axis] = 1;
  std::vector<Tensor*> pieces;
  for (uint32_t i = 0; i < count; ++i) {
    std::array<uint32_t, 4> offset = {};
    offset[axis4D] = i;
    Tensor* piece = Load(builder, operandPiece, a, {offset[0], offset[1], offset[2], offset[3]});
    pieces.push_back(Add<T>(builder, resultPiece, {piece, b}));
  }
  builder.Create<qir::ConcatLayer>(result, pieces, static_cast<uint32_t>(axis));
  return true;
}

// Rewrites an operation T if its operands have different extents, or if ZUNA 3.0 should read them
// in the other order. Swapped is the operation that gives the same result with exchanged operands,
// such as RSub for Sub. ChannelWise is the operation whose second operand has one value for each
// channel.
template <typename T, typename Swapped, typename ChannelWise>
void RewriteBroadcast(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();

  // Make the smaller operand the second one.
  const bool isOnlySecondDynamic = b->shape.IsDynamic() && !a->shape.IsDynamic();
  if (isOnlySecondDynamic || GetRepeats(b, a)) {
    builder.Create<Swapped>(result, {b, a});
    return;
  }

  // Subtracting a constant for each channel is adding its negative.
  constexpr bool kIsDifference = std::is_same_v<T, qir::ElementWiseSubLayer>;
  if constexpr (kIsDifference) {
    const Constant* constant = AsConstant(b);
    if (constant && IsFloat(result.type) && IsChannelwise(a->shape, b->shape)) {
      auto numbers = ReadNumbers(*constant);
      if (!numbers) {
        return rewriter.Fail(fmt::format("Unsupported data type : {}", b->shape.type));
      }
      for (float& number : *numbers) number = -number;
      Constant* negated = WriteNumbers(builder.context, b->shape, *numbers);
      builder.Create<qir::ChannelWiseAddLayer>(result, {a, negated});
      return;
    }
  }
  if (HasChannelWiseCommand(rewriter.target, layer, *b) && IsChannelwise(a->shape, b->shape)) {
    builder.Create<ChannelWise>(result, {a, b});
    return;
  }

  // ZUNA 3.0 can take the first operand straight from the convolution that computes it.
  if (rewriter.target >= compiler::TargetId::ZUNA_3_0 && IsSecondOperandFromLaterConv(layer)) {
    builder.Create<Swapped>(result, {b, a});
    return;
  }

  const auto repeats = GetRepeats(a, b);
  if (!repeats) {
    if (!GetBroadcastMultiples(a->shape, b->shape) && !GetBroadcastMultiples(b->shape, a->shape)) {
      rewriter.Fail(fmt::format("Dimensions are not compatible: input1{} input2{}", a->shape.dims(),
                                b->shape.dims()));
    }
    return;
  }
  const auto& broadcasts = rewriter.questions.broadcasts;
  if (broadcasts && broadcasts(a->shape, b->shape)) return;

  if (CombinePieces<T>(builder, a, b, result, *repeats)) return;
  Tensor* repeated = RepeatInnermostAxis(builder, b, *repeats, a->shape);
  if (!repeated) return rewriter.Fail("it repeats a constant along an unknown extent");
  builder.Create<T>(result, {a, repeated});
}

// Returns a shape with the element type `type`, quantised so that its range just holds `numbers`
// and 0.
Shape MakeTypeForRange(qir::DataType type, const Dimensions& dims, llvm::ArrayRef<float> numbers) {
  if (!IsQuantized(type)) return {type, dims};
  const float low = std::min(0.0f, *std::min_element(numbers.begin(), numbers.end()));
  const float high = std::max(0.0f, *std::max_element(numbers.begin(), numbers.end()));
  const float steps = GetDataTypeSize(type) == 1 ? 255 : 65535;  // from the lowest to the highest

  // Without a zero point, the range goes as far below 0 as above. It leaves out the lowest integer.
  if (!IsAsymmetric(type)) return {type, dims, 2 * std::max(-low, high) / (steps - 1)};

  // With a zero point, the lowest integer stands for `low`.
  const int32_t lowestInteger = IsUnsignedInteger(type) ? 0 : -int32_t(steps / 2 + 1);
  const float scale = (high - low) / steps;
  const int32_t zeroPoint = lowestInteger + int32_t(std::round(-low / scale));
  return {type, dims, scale, zeroPoint};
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

// Replaces a division by a constant by a multiplication with its reciprocals, which are computed at
// compile time.
void DivideByConstant(Rewriter& rewriter, const qir::ElementWiseBase& layer,
                      const Constant& divisor) {
  const Shape& result = layer.GetOutput()->shape;
  auto numbers = ReadNumbers(divisor);
  if (!numbers || !(IsFloat(divisor.shape.type) || divisor.shape.IsQuantized())) {
    return rewriter.Fail(fmt::format("Unsupported data type : {}", divisor.shape.type));
  }
  for (float& number : *numbers) number = 1 / number;
  const auto isInfinite = [](float number) { return std::isinf(number); };
  if (divisor.shape.IsQuantized() && llvm::any_of(*numbers, isInfinite)) {
    return rewriter.Fail("it divides by 0");
  }

  const Shape type = MakeTypeForRange(divisor.shape.type, divisor.shape, *numbers);
  Tensor* dividend = layer.GetFirstInput();

  // If 8-bit reciprocals are too imprecise, try to divide in half precision.
  const bool isImprecise =
      GetDataTypeSize(type.type) == 1 && result.IsQuantized() &&
      AreReciprocalsImprecise(*numbers, type.GetScale(), dividend->shape, result);
  if (isImprecise && ComputeInHalfPrecision(rewriter, layer)) return;

  Constant* reciprocals = WriteNumbers(rewriter.context, type, *numbers);
  rewriter.Builder().Create<qir::ElementWiseMulLayer>(result, {dividend, reciprocals});
}

// Replaces a division, for which the accelerator has no command, by a multiplication with
// reciprocals.
void RewriteDivision(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  if (const Constant* divisor = AsConstant(b)) return DivideByConstant(rewriter, layer, *divisor);

  // Integers are divided in half precision. That adds a division of floats, which is rewritten in
  // turn.
  if (ComputeInHalfPrecision(rewriter, layer)) return;

  // 1 / b needs no multiplication.
  const Constant* dividend = AsConstant(a);
  const auto numbers = dividend ? ReadNumbers(*dividend) : std::nullopt;
  const bool isOne = numbers && GetBroadcastMultiples(b->shape, a->shape) &&
                     llvm::all_of(*numbers, [](float number) { return number == 1; });
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  Tensor* reciprocal = Add<qir::RecipLayer>(builder, WithDims(result, b->shape), b);
  if (!isOne) builder.Create<qir::ElementWiseMulLayer>(result, {a, reciprocal});
}

// Replaces a squared difference by a subtraction and a square of 16-bit integers. In half
// precision, the difference of two nearly equal numbers would have few correct digits. Returns
// false, and does nothing, if an operand or the result isn't quantised, or if the accelerator
// doesn't have the factors for that.
bool SquareDifferenceIn16Bits(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  using qir::DataType;
  const Shape &a = layer.GetFirstInput()->shape, &b = layer.GetSecondInput()->shape,
              &result = layer.GetOutput()->shape;
  for (const Shape* type : {&a, &b, &result}) {
    if (!type->IsQuantized() || type->IsPerChannelQuantized()) return false;
  }

  // Give the difference the finest possible scale. Larger differences than `largestDifference`
  // can't occur, or their squares are too large for the result.
  constexpr double kMaxInt16 = 32767;
  constexpr double kMaxFactor = 2048;  // by which operands of a subtraction can be multiplied
  const auto [lowestA, highestA] = qir::GetRange(a);
  const auto [lowestB, highestB] = qir::GetRange(b);
  const double highest = qir::GetRange(result).second;
  const double largestDifference =
      std::min(std::sqrt(highest), std::max(highestA - lowestB, highestB - lowestA));
  const float scale =
      std::max(largestDifference / kMaxInt16, std::max(a.GetScale(), b.GetScale()) / kMaxFactor);
  const Shape difference(DataType::Int16Symmetric, result, scale);

  // The square is computed in 16 bits, too, and an 8-bit result is converted from that.
  const bool is16Bit = result.type == DataType::Int16Symmetric;
  const Shape square =
      is16Bit ? result : Shape(DataType::Int16Symmetric, result, float(highest / kMaxInt16));

  // The squares are multiplied by scale^2 / result scale. ZUNA 3.0 needs a factor below 1 for that.
  if (scale * scale >= square.GetScale()) return false;

  GraphBuilder builder = rewriter.Builder();
  Tensor* x = ToInt16(builder, layer.GetFirstInput(), a.GetScale());
  Tensor* y = ToInt16(builder, layer.GetSecondInput(), b.GetScale());
  x = Add<qir::ElementWiseSubLayer>(builder, difference, {x, y});
  x = Add<qir::SquareLayer>(builder, square, x);
  if (!is16Bit) builder.Create<qir::RequantizeLayer>(result, x);
  return true;
}

// Replaces (a - b)^2, for which the accelerator has no command, by a subtraction and a square. If
// operands or result are quantised, these are computed in 16-bit integers or in half precision.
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

// Rewrites a layer that limits x to the range from `low` to `high`, if the accelerator would do so
// too imprecisely. It rounds these bounds to the scale of x. If the result has a finer scale, that
// would be visible, so x is usually converted to the type of the result first.
void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high) {
  Tensor* x = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const float scale = x->shape.GetScale();
  // Returns whether rounding a bound to the scale of the operand would change the result. It
  // doesn't if the operand can't go beyond the bound anyway.
  const auto isImprecise = [&](float bound) {
    const float roundingError = std::abs(std::remainder(bound, scale));
    const bool isVisible = roundingError > result.GetScale() / 2;
    return isVisible &&
           !IsWithinRange(x->shape, MakeTypeForRange(x->shape.type, {}, {-bound, bound}));
  };
  if (!x->shape.IsQuantized() || !(isImprecise(low) || isImprecise(high))) return;

  GraphBuilder builder = rewriter.Builder();
  if (low == 0 && IsWithinRange(result, MakeTypeForRange(result.type, {}, high))) {
    // The range of the result ends at `high`, so larger numbers are cut off anyway.
    builder.Create<qir::ReLULayer>(result, x);
    return;
  }
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  copy->SetInput(0, Add<qir::RequantizeLayer>(builder, result, x));
  builder.Insert(std::move(copy));
}

// Rewrites an operation whose operands have different extents, or for which the accelerator has no
// command. The template arguments of RewriteBroadcast are the operation itself, the one that
// computes the same with exchanged operands, and the one whose second operand has one value for
// each channel.
void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  using namespace qir;  // NOLINT: a table of its layers
  switch (layer.GetKind()) {
    case LayerKind::ElementWiseAddLayer:
      return RewriteBroadcast<ElementWiseAddLayer, ElementWiseAddLayer, ChannelWiseAddLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseMulLayer:
      return RewriteBroadcast<ElementWiseMulLayer, ElementWiseMulLayer, ChannelWiseMulLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseSubLayer:
      return RewriteBroadcast<ElementWiseSubLayer, ElementWiseRSubLayer, ChannelWiseSubLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseRSubLayer:
      return RewriteBroadcast<ElementWiseRSubLayer, ElementWiseSubLayer, ChannelWiseRSubLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseMaxLayer:
      return RewriteBroadcast<ElementWiseMaxLayer, ElementWiseMaxLayer, ChannelWiseMaxLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseMinLayer:
      return RewriteBroadcast<ElementWiseMinLayer, ElementWiseMinLayer, ChannelWiseMinLayer>(
          rewriter, layer);
    case LayerKind::ElementWiseDivLayer:
      return RewriteDivision(rewriter, layer);
    default:
      return RewriteSquaredDifference(rewriter, layer);
  }
}

}  // namespace quiren::zuna
