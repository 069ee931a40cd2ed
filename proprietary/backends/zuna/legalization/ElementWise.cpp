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

// Cutting an operand up costs a load and an operation for each piece. For more pieces than these
// it is cheaper to repeat the other operand.
constexpr uint32_t kMaxPieces = 64;

// How often `source` repeats along the axes of `target`; nothing when it has these extents already.
std::optional<Dimensions> GetRepeats(const Tensor* target, const Tensor* source) {
  auto multiples = GetBroadcastMultiples(target->shape, source->shape);
  if (multiples && llvm::all_of(*multiples, [](uint32_t count) { return count == 1; })) {
    return std::nullopt;
  }
  return multiples;
}

// One value becomes a row of channels: a convolution with as many filters of 1.
Tensor* RepeatChannels(GraphBuilder& builder, Tensor* value, uint32_t count) {
  const Shape& type = value->shape;
  const Shape ones(type.type, {count, 1, 1, 1}, type.IsQuantized() ? 0.5f : 1.0f);
  Constant* filter = builder.context.CreateFilledConstant(ones, type.IsQuantized() ? 2 : 1);
  const Shape result = WithDims(type, {1, 1, 1, count});
  Tensor* bias = MakeBiasTensor(builder.context, result, value, filter, nullptr);
  return Add<qir::Conv2DLayer>(builder, result, {value, filter, bias}, kOne, NNPadding{}, kOne);
}

// One step towards a tensor that repeats along the axes of another: the innermost axis. Constants
// repeat while compiling; null when they can't.
Tensor* Repeat(GraphBuilder& builder, Tensor* tensor, const Dimensions& repeats,
               const Dimensions& target) {
  if (const Constant* constant = AsConstant(tensor)) {
    return ExpandConstant(builder.context, WithDims(tensor->shape, target), *constant);
  }
  Dimensions dims(std::vector<uint32_t>(repeats.size() - tensor->shape.size(), 1));
  for (uint32_t extent : tensor->shape) dims.push_back(extent);
  tensor = Reshape(builder, tensor, dims);
  size_t axis = repeats.size() - 1;
  while (repeats[axis] == 1) --axis;
  const bool isReal = tensor->shape.IsQuantized() || IsFloat(tensor->shape.type);
  return axis == 3 && HasSingleElement(dims) && isReal
             ? RepeatChannels(builder, tensor, repeats[axis])
             : TileAlongAxis(builder, tensor, axis, repeats[axis]);
}

// T is the operation, Swapped the one with its operands exchanged, and ChannelWise takes one value
// for each channel.
template <typename T, typename Swapped, typename ChannelWise>
void Broadcast(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  const bool isOnlySecondOpen = b->shape.IsDynamic() && !a->shape.IsDynamic();
  if (isOnlySecondOpen || GetRepeats(b, a)) {
    builder.Create<Swapped>(result, {b, a});
    return;
  }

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

  // Newer generations take the first operand over from a convolution.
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
  const size_t rank = repeats->size();
  const auto isRepeated = [](uint32_t count) { return count != 1; };
  const size_t axis = llvm::find_if(*repeats, isRepeated) - repeats->begin();
  const uint32_t count = (*repeats)[axis];
  if (!b->IsConstant() && axis + 1 != rank && llvm::count_if(*repeats, isRepeated) == 1 &&
      count <= kMaxPieces && rank <= 4) {
    std::vector<Tensor*> pieces;
    Shape from = a->shape, to = result;
    from[axis] = to[axis] = 1;
    std::array<uint32_t, 4> offset = {};
    for (uint32_t& i = offset[4 - rank + axis]; i < count; ++i) {
      Tensor* piece = Load(builder, from, a, {offset[0], offset[1], offset[2], offset[3]});
      pieces.push_back(Add<T>(builder, to, {piece, b}));
    }
    builder.Create<qir::ConcatLayer>(result, pieces, static_cast<uint32_t>(axis));
    return;
  }
  Tensor* repeated = Repeat(builder, b, *repeats, a->shape);
  if (!repeated) return rewriter.Fail("it repeats a constant along an unknown extent");
  builder.Create<T>(result, {a, repeated});
}

// A type that just holds these numbers.
Shape FitType(qir::DataType type, const Dimensions& dims, llvm::ArrayRef<float> numbers) {
  if (!IsQuantized(type)) return {type, dims};
  const float low = std::min(0.0f, *std::min_element(numbers.begin(), numbers.end()));
  const float high = std::max(0.0f, *std::max_element(numbers.begin(), numbers.end()));
  const float steps = GetDataTypeSize(type) == 1 ? 255 : 65535;
  if (!IsAsymmetric(type)) return {type, dims, 2 * std::max(-low, high) / (steps - 1)};
  const int32_t first = IsUnsignedInteger(type) ? 0 : -int32_t(steps / 2 + 1);
  const float scale = (high - low) / steps;
  return {type, dims, scale, first + int32_t(std::round(-low / scale))};
}

void Divide(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  Tensor *a = layer.GetFirstInput(), *b = layer.GetSecondInput();
  const Shape& result = layer.GetOutput()->shape;
  GraphBuilder builder = rewriter.Builder();
  if (const Constant* constant = AsConstant(b)) {
    auto numbers = ReadNumbers(*constant);
    if (!numbers || !(IsFloat(b->shape.type) || b->shape.IsQuantized())) {
      return rewriter.Fail(fmt::format("Unsupported data type : {}", b->shape.type));
    }
    for (float& number : *numbers) number = 1 / number;
    const auto isInfinite = [](float number) { return std::isinf(number); };
    if (b->shape.IsQuantized() && llvm::any_of(*numbers, isInfinite)) {
      return rewriter.Fail("it divides by 0");
    }
    const Shape type = FitType(b->shape.type, b->shape, *numbers);
    if (GetDataTypeSize(type.type) == 1 && result.IsQuantized()) {
      // All share one scale: what they are off by counts as often as the dividend is large. Up to a
      // step of the result, that moves none by more than one.
      const auto [lowest, highest] = qir::GetRange(a->shape);
      float rounding = 0;
      for (float number : *numbers) {
        rounding = std::max(rounding, std::abs(std::remainder(number, type.GetScale())));
      }
      if (std::max(-lowest, highest) * rounding > result.GetScale() &&
          ComputeInHalves(rewriter, layer)) {
        return;
      }
    }
    Constant* reciprocals = WriteNumbers(builder.context, type, *numbers);
    builder.Create<qir::ElementWiseMulLayer>(result, {a, reciprocals});
    return;
  }
  if (ComputeInHalves(rewriter, layer)) return;

  const Constant* dividend = AsConstant(a);
  const auto numbers = dividend ? ReadNumbers(*dividend) : std::nullopt;
  const bool isOne = numbers && GetBroadcastMultiples(b->shape, a->shape) &&
                     llvm::all_of(*numbers, [](float number) { return number == 1; });
  Tensor* reciprocal = Add<qir::RecipLayer>(builder, WithDims(result, b->shape), b);
  if (!isOne) builder.Create<qir::ElementWiseMulLayer>(result, {a, reciprocal});
}

// Halves have lost what distinguishes nearly equal numbers. 16-bit integers keep it, and have room
// for every difference whose square the result can hold. False where the element-wise stage has no
// factors for that.
bool SquareDifferenceOfIntegers(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  using qir::DataType;
  const Shape &a = layer.GetFirstInput()->shape, &b = layer.GetSecondInput()->shape,
              &result = layer.GetOutput()->shape;
  for (const Shape* type : {&a, &b, &result}) {
    if (!type->IsQuantized() || type->IsPerChannelQuantized()) return false;
  }
  constexpr double kSteps = 32767, kLargestFactor = 2048;  // of an operand in a difference
  const auto [lowestA, highestA] = qir::GetRange(a);
  const auto [lowestB, highestB] = qir::GetRange(b);
  const double highest = qir::GetRange(result).second;
  const double largest =
      std::min(std::sqrt(highest), std::max(highestA - lowestB, highestB - lowestA));
  const float step =
      std::max(largest / kSteps, std::max(a.GetScale(), b.GetScale()) / kLargestFactor);
  const Shape difference(DataType::Int16Symmetric, result, step);
  const bool isWide = result.type == DataType::Int16Symmetric;
  const Shape square =
      isWide ? result : Shape(DataType::Int16Symmetric, result, float(highest / kSteps));
  if (step * step >= square.GetScale()) return false;

  GraphBuilder builder = rewriter.Builder();
  Tensor* x = ToInt16(builder, layer.GetFirstInput(), a.GetScale());
  Tensor* y = ToInt16(builder, layer.GetSecondInput(), b.GetScale());
  x = Add<qir::ElementWiseSubLayer>(builder, difference, {x, y});
  x = Add<qir::SquareLayer>(builder, square, x);
  if (!isWide) builder.Create<qir::RequantizeLayer>(result, x);
  return true;
}

void SquareDifference(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  if (SquareDifferenceOfIntegers(rewriter, layer) || ComputeInHalves(rewriter, layer)) return;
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

void RewriteClamp(Rewriter& rewriter, const qir::Layer& layer, float low, float high) {
  Tensor* x = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const float step = x->shape.GetScale();
  const auto isRoundedOff = [&](float bound) {
    return std::abs(std::remainder(bound, step)) > result.GetScale() / 2 &&
           !IsWithinRange(x->shape, FitType(x->shape.type, {}, {-bound, bound}));
  };
  if (!x->shape.IsQuantized() || !(isRoundedOff(low) || isRoundedOff(high))) return;
  GraphBuilder builder = rewriter.Builder();
  if (low == 0 && IsWithinRange(result, FitType(result.type, {}, high))) {
    builder.Create<qir::ReLULayer>(result, x);  // the type of the result has the other bound
    return;
  }
  qir::LayerPtr<> copy = builder.context.Clone(layer);
  copy->SetInput(0, Add<qir::RequantizeLayer>(builder, result, x));
  builder.Insert(std::move(copy));
}

void RewriteElementWise(Rewriter& rewriter, const qir::ElementWiseBase& layer) {
  using namespace qir;  // NOLINT: a table of its layers
  switch (layer.GetKind()) {
    case LayerKind::ElementWiseAddLayer:
      return Broadcast<ElementWiseAddLayer, ElementWiseAddLayer, ChannelWiseAddLayer>(rewriter,
                                                                                      layer);
    case LayerKind::ElementWiseMulLayer:
      return Broadcast<ElementWiseMulLayer, ElementWiseMulLayer, ChannelWiseMulLayer>(rewriter,
                                                                                      layer);
    case LayerKind::ElementWiseSubLayer:
      return Broadcast<ElementWiseSubLayer, ElementWiseRSubLayer, ChannelWiseSubLayer>(rewriter,
                                                                                       layer);
    case LayerKind::ElementWiseRSubLayer:
      return Broadcast<ElementWiseRSubLayer, ElementWiseSubLayer, ChannelWiseRSubLayer>(rewriter,
                                                                                        layer);
    case LayerKind::ElementWiseMaxLayer:
      return Broadcast<ElementWiseMaxLayer, ElementWiseMaxLayer, ChannelWiseMaxLayer>(rewriter,
                                                                                      layer);
    case LayerKind::ElementWiseMinLayer:
      return Broadcast<ElementWiseMinLayer, ElementWiseMinLayer, ChannelWiseMinLayer>(rewriter,
                                                                                      layer);
    case LayerKind::ElementWiseDivLayer:
      return Divide(rewriter, layer);
    default:
      return SquareDifference(rewriter, layer);
  }
}

}  // namespace quiren::zuna
