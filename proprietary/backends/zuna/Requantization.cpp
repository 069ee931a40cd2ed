#include "proprietary/backends/zuna/Requantization.h"

#include <algorithm>
#include <cmath>

#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "qir/GraphBuilder.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Shape;

namespace {

// Returns whether the layer is a pool or resize that can compute averages.
bool Averages(const qir::Layer& layer) {
  const auto* resize = layer.As<qir::ResizeLayer>();
  return layer.Is<qir::AvgPool2DLayer, qir::L2Pool2DLayer, qir::AvgPool3DLayer, qir::L2Pool3DLayer,
                  qir::CropAndResizeLayer>() ||
         (resize && resize->mode == qir::ResizeMode::kBilinear);
}

// Returns the smallest scale with which each ZUNA can write the result of the convolution. It is
// just above the scale of the sums, input scale * weight scale, since older ZUNAs can only multiply
// sums by factors below 1.
float GetSmallestWritableScale(const qir::Layer& convolution) {
  constexpr uint32_t kInput = 0, kWeights = 1;  // operands
  const auto weightScales = convolution.GetInput(kWeights)->shape.quant.GetScales();
  const float largestWeightScale = *std::max_element(weightScales.begin(), weightScales.end());
  const float largestSumScale = largestWeightScale * convolution.GetInput(kInput)->shape.GetScale();
  return std::nextafter(largestSumScale, largestSumScale + 1);
}

// Returns the type that the result of a layer has if the layer writes it with the element type, the
// scale and the zero point of its first operand.
Shape GetOutputShapeWithInputType(const qir::Layer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  return {input.type, layer.GetOutput()->shape, input.GetScale(), input.GetZeroPoint()};
}

// Returns the element type, scale and zero point with which the layer should write its result if it
// can't write the scale that the model asks for. ConvertResult adds the conversion to that scale.
Shape GetWritableType(const qir::Layer& layer) {
  // The result of a layer that isn't a convolution gets the scale and the zero point of the input.
  if (!layer.Is<qir::ConvolutionBase>()) return GetOutputShapeWithInputType(layer);

  // The result of a convolution gets the smallest scale that the accelerator can give it, since
  // that is the most precise one.
  const Shape& required = layer.GetOutput()->shape;
  Shape written = required;
  written.quant = qir::QuantInfo(GetSmallestWritableScale(layer), required.quant.GetZeroPoints());
  return written;
}

// Lets the layer write its result as `written`. Inserts a RequantizeLayer behind it, which converts
// the result to the type that it had before, for all layers that read it. Returns the new layer.
qir::Layer& ConvertResult(qir::Context& context, qir::Layer& layer, const Shape& written) {
  qir::OpResult* output = layer.GetOutput();
  const Shape required = output->shape;
  output->shape = written;
  auto* requantize =
      qir::GraphBuilder::After(context, layer).Create<qir::RequantizeLayer>(required, {output});
  output->ReplaceUsesExcept(requantize->GetOutput(), {requantize});
  return *requantize;
}

// Returns whether a RequantizeLayer can convert the tensor. Its command has 16 bits for the number
// of channels. Commands that only join or cut tensors can have more.
bool CanConvert(const Shape& shape) {
  constexpr uint32_t kMaxChannels = 65535;
  return shape.Back() <= kMaxChannels;
}

// Gives the operands and the result of a concatenation the same quantisation. Converts the operands
// if they differ from each other, or if the result has too many channels for a conversion.
// Otherwise converts only the result. Returns the RequantizeLayer that converts the result, or
// `concat` itself if there is none.
qir::Layer& AlignConcat(qir::Context& context, qir::Layer& concat) {
  const Shape& first = concat.GetInput(0)->shape;
  const bool areOperandsAlike =
      llvm::all_of(concat.GetInputs(), [&](const qir::InputLink& operand) {
        return HasSameQuantization(operand.Get()->shape, first);
      });
  if (!areOperandsAlike || !CanConvert(concat.GetOutput()->shape)) {
    RequantizeInputsToOutput(context, concat);
    return concat;
  }
  const bool isResultLikeOperands = HasSameQuantization(first, concat.GetOutput()->shape);
  if (isResultLikeOperands) return concat;

  // Join the operands as they are. A new layer then converts the result.
  const Shape joined = GetOutputShapeWithInputType(concat);
  return ConvertResult(context, concat, joined);
}

// Returns whether the result of an L2 pool can exceed the range of its input by more than the
// input's scale. An L2 pool turns negative numbers into positive ones. For example, signed 8-bit
// integers with the scale 1 and the zero point 28 stand for the numbers from -156 to 99. The result
// for a window full of -156 is 156, which exceeds this range.
bool CanExceedInputRange(const qir::Layer& layer) {
  const Shape& input = layer.GetInput(0)->shape;
  const int32_t middle = IsUnsignedInteger(input.type) ? 128 : 0;
  return layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() && input.GetZeroPoint() > middle;
}

// Returns whether the averages could change, by more than rounding, if the layer's operand were
// converted to the type of the result first. The conversion cuts off elements outside the range of
// the result, although their averages may lie inside. For example, the average of 0 and 20 is 10.
// If the range of the result ends at 12, the conversion turns 20 into 12, and the average into 6.
bool WouldConversionChangeAverages(const qir::Layer& layer) {
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  return Averages(layer) && input.IsQuantized() && !HasSameQuantization(input, output) &&
         !IsWithinRange(input, output);
}

// Returns whether the averages get more precise if rewrites replace this layer by other layers. For
// 8-bit input, they do. For 16-bit input, they only do if a convolution replaces the layer, which
// is possible for 2-D average pools with a small window. Other rewrites lose digits: half
// precision, for example, has fewer digits than 16-bit integers.
bool IsRewriteMorePrecise(const qir::Layer& layer) {
  const bool is8Bit = GetDataTypeSize(layer.GetInput(0)->shape.type) == 1;
  const auto* pool = layer.As<qir::AvgPool2DLayer>();
  return is8Bit || (pool && HasSmallWindow(*pool));
}

// Lets the layer read `replacement` wherever it reads `operand`.
void ReplaceOperand(qir::Layer& layer, const qir::Tensor* operand, qir::Tensor* replacement) {
  for (qir::InputLink& link : layer.GetInputs()) {
    if (link.Get() == operand) link.Set(replacement);
  }
}

}  // namespace

// Converts each data operand whose element type, scale or zero point differs from the result's, by
// a RequantizeLayer before the layer. Layers that move, compare or pool data need that, since they
// can't rescale it. Operands stay as they are if they or the result aren't quantised.
void RequantizeInputsToOutput(qir::Context& context, qir::Layer& layer) {
  const Shape& output = layer.GetOutput()->shape;
  auto builder = qir::GraphBuilder::Before(context, layer);
  for (qir::Tensor* input : InputMapper::GetInputs(layer)) {
    // HasSameQuantization also returns true if the operand or the result isn't quantised.
    if (HasSameQuantization(input->shape, output)) continue;

    // A layer can read a tensor twice, for example to join it with itself. ReplaceOperand replaces
    // both operands at once, so there is nothing left to do for the second one.
    const bool isStillRead = llvm::is_contained(layer.GetInputTensors(), input);
    if (!isStillRead) continue;

    const Shape converted(output.type, input->shape, output.quant);
    auto* requantize = builder.Create<qir::RequantizeLayer>(converted, {input});
    ReplaceOperand(layer, input, requantize->GetOutput());
  }
}

// Lets the layer write its result with a scale and zero point that the accelerator can produce.
// Inserts a RequantizeLayer behind it, which converts the result to the type that the model asks
// for. Returns the RequantizeLayer, or `layer` itself if it is a concatenation that needs none.
qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer) {
  // For a concatenation, it can be better to convert the operands.
  if (layer.Is<qir::ConcatLayer>()) return AlignConcat(context, layer);
  return ConvertResult(context, layer, GetWritableType(layer));
}

bool RequantizeMinMaxInputs(qir::Context& context, qir::Layer& layer) {
  if (!layer.Is<qir::ElementWiseMaxLayer, qir::ElementWiseMinLayer>()) return false;
  if (!HasSameQuantization(layer.GetInput(0)->shape, layer.GetInput(1)->shape)) {
    RequantizeInputsToOutput(context, layer);
  }
  return true;
}

// Returns whether other layers should replace this one, because they compute its averages more
// precisely. The accelerator writes averages with the scale and zero point of the input. If the
// result has a finer scale, the averages lose digits. If the result of an L2 pool exceeds the range
// of the input, it is cut off.
bool AveragesBeyondInput(const qir::Layer& layer) {
  if (!Averages(layer)) return false;
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (!input.IsQuantized() || HasSameQuantization(input, output)) return false;

  const bool isPreciseEnough = output.GetScale() >= input.GetScale();
  const bool canHoldAverages = isPreciseEnough && !CanExceedInputRange(layer);
  return !canHoldAverages && IsRewriteMorePrecise(layer);
}

bool HasSmallWindow(const qir::AvgPool2DLayer& pool) {
  // The limits along each axis for a pool that a convolution can replace. No ZUNA has convolutions
  // with a stride of 5, 6 or 7.
  const auto isSmall = [](uint32_t window, uint32_t stride) {
    return window <= 8 && (stride <= 4 || stride == 8);
  };
  return isSmall(pool.filterShape.width, pool.stride.width) &&
         isSmall(pool.filterShape.height, pool.stride.height) && !pool.padding.IsNonZero();
}

// Returns whether the accelerator multiplies each operand by operand scale / output scale. Layers
// that read their results from a table need no such factor. A multiplication, for example, rescales
// the product instead.
static bool RescalesEachOperand(const qir::Layer& layer) {
  return !IsLookedUp(layer) &&
         !layer.Is<qir::ConvolutionBase, qir::CastLayer, qir::ElementWiseMulLayer,
                   qir::ChannelWiseMulLayer, qir::SquareLayer>();
}

// Returns the operands that the accelerator brings to the scale of the layer's result.
static llvm::SmallVector<qir::Tensor*, 4> GetRescaledOperands(const qir::Layer& layer) {
  // A channel-wise layer has an operand with values for the channels, which is rescaled, too.
  // InputMapper::GetInputs would leave it out.
  return layer.Is<qir::ChannelWiseBase>() ? layer.GetInputTensors() : InputMapper::GetInputs(layer);
}

// Returns whether the accelerator can bring the operands of a layer to the scale of its result.
// Only checks layers for which it multiplies each operand by operand scale / result scale. This
// factor can be too large.
bool CanRescale(const qir::Layer& layer) {
  if (layer.GetNumOutputs() == 0 || !RescalesEachOperand(layer)) return true;
  const Shape& result = layer.GetOutput()->shape;
  if (!result.IsQuantized()) return true;

  // Factors must be below this limit of the accelerator, which depends on the result's type.
  const bool is8Bit = GetDataTypeSize(result.type) == 1;
  const float factorEnd = is8Bit ? 0x1p20f : 0x1p12f;
  return llvm::all_of(GetRescaledOperands(layer), [&](const qir::Tensor* operand) {
    return !operand->shape.IsQuantized() ||
           operand->shape.GetScale() / result.GetScale() < factorEnd;
  });
}

// Gives the input and the result of a load, slice, resize or pool the same scale and zero point, by
// a RequantizeLayer before or behind it. Returns the RequantizeLayer if it is behind `layer`, and
// otherwise `layer` itself.
static qir::Layer& AlignMoveOrPool(qir::Context& context, qir::Layer& layer) {
  // Some layers that compute averages stay as they are: CanonicalizeGraphPass replaces them later.
  const bool isReplacedLater = AveragesBeyondInput(layer);
  if (isReplacedLater) return layer;

  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (HasSameQuantization(input, output)) return layer;

  // Usually, convert the input. But this conversion clamps numbers to the range of the result. If
  // that could change the averages that the layer computes, convert the averages instead. An input
  // can also have too many channels for a conversion. Then convert the part that the layer reads.
  if (WouldConversionChangeAverages(layer) || !CanConvert(input)) {
    return RequantizeOutputAfter(context, layer);
  }
  RequantizeInputsToOutput(context, layer);
  return layer;
}

// The accelerator can't rescale data while it moves, joins, compares or pools it. Inserts a
// RequantizeLayer before or behind such a layer where that is necessary. Returns the
// RequantizeLayer if it is behind `layer`, and otherwise `layer` itself. Returns nullptr for other
// kinds of layers.
qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer) {
  if (layer.Is<qir::ConcatLayer>()) return &AlignConcat(context, layer);
  if (layer.Is<qir::ElementWiseMaxLayer, qir::ElementWiseMinLayer>()) {
    RequantizeMinMaxInputs(context, layer);
    return &layer;
  }
  if (layer.Is<qir::LoadLayer, qir::SliceFamilyBase, qir::ResizeBase, qir::Pool2DBase>()) {
    return &AlignMoveOrPool(context, layer);
  }
  return nullptr;
}

}  // namespace quiren::zuna
