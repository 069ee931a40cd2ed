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

// Returns whether the layer averages elements. Its operands may not be converted to a type with a
// smaller range: elements that are cut off would change the averages.
bool Averages(const qir::Layer& layer) {
  const auto* resize = layer.As<qir::ResizeLayer>();
  return layer.Is<qir::AvgPool2DLayer, qir::L2Pool2DLayer, qir::AvgPool3DLayer, qir::L2Pool3DLayer,
                  qir::CropAndResizeLayer>() ||
         (resize && resize->mode == qir::ResizeMode::kBilinear);
}

// A convolution adds up products, whose scale is the input's scale times that of the weights.
// Returns a scale for its result that is just above that of all sums: before ZUNA 2.0, the
// accelerator can only scale sums down.
float GetScaleAboveSums(const qir::Layer& convolution) {
  constexpr uint32_t kInput = 0, kWeights = 1;  // operands
  const auto weightScales = convolution.GetInput(kWeights)->shape.quant.GetScales();
  const float largestWeightScale = *std::max_element(weightScales.begin(), weightScales.end());
  const float largestSumScale = largestWeightScale * convolution.GetInput(kInput)->shape.GetScale();
  return std::nextafter(largestSumScale, largestSumScale + 1);
}

}  // namespace

// Inserts a RequantizeLayer before each operand whose element type, scale or zero point differs
// from the result's. Layers that only move or compare data need that, since they can't rescale it.
void RequantizeInputsToOutput(qir::Context& context, qir::Layer& layer) {
  const Shape& output = layer.GetOutput()->shape;
  auto builder = qir::GraphBuilder::Before(context, layer);
  for (qir::Tensor* input : InputMapper::GetInputs(layer)) {
    if (HasSameQuantization(input->shape, output)) continue;
    // A layer can read the same tensor several times. One conversion is enough for all.
    qir::Tensor* converted = nullptr;
    for (qir::InputLink& link : layer.GetInputs()) {
      if (link.Get() != input) continue;
      if (!converted) {
        const Shape shape(output.type, input->shape, output.quant);
        converted = builder.Create<qir::RequantizeLayer>(shape, {input})->GetOutput();
      }
      link.Set(converted);
    }
  }
}

// Some layers can't write their result with the scale and zero point that the model asks for. This
// gives the result a scale and zero point that the layer can write, and inserts a RequantizeLayer
// behind it, which converts the result to the old ones. Returns the layer that now computes the
// result.
qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer) {
  qir::OpResult* output = layer.GetOutput();
  const Shape required = output->shape;
  const Shape& input = layer.GetInput(0)->shape;

  // If the inputs of a concatenation differ from each other, they are converted instead.
  if (layer.Is<qir::ConcatLayer>()) {
    const auto isLikeFirst = [&](const qir::InputLink& other) {
      return HasSameQuantization(other.Get()->shape, input);
    };
    if (!llvm::all_of(layer.GetInputs(), isLikeFirst)) {
      RequantizeInputsToOutput(context, layer);
      return layer;
    }
    if (HasSameQuantization(input, required)) return layer;
  }

  // A convolution can write a scale just above that of its sums. Other layers can write the type,
  // the scale and the zero point of their input.
  if (layer.Is<qir::ConvolutionBase>()) {
    output->shape.quant = qir::QuantInfo(GetScaleAboveSums(layer), required.quant.GetZeroPoints());
  } else {
    output->shape = Shape(input.type, required, input.GetScale(), input.GetZeroPoint());
  }

  // Convert the result to the required type, for all layers that read it.
  auto* requantize =
      qir::GraphBuilder::After(context, layer).Create<qir::RequantizeLayer>(required, {output});
  output->ReplaceUsesExcept(requantize->GetOutput(), {requantize});
  return *requantize;
}

bool RequantizeMinMaxInputs(qir::Context& context, qir::Layer& layer) {
  if (!layer.Is<qir::ElementWiseMaxLayer, qir::ElementWiseMinLayer>()) return false;
  if (!HasSameQuantization(layer.GetInput(0)->shape, layer.GetInput(1)->shape)) {
    RequantizeInputsToOutput(context, layer);
  }
  return true;
}

// The accelerator writes averages with the scale and zero point of the input. Returns whether these
// can't hold the averages, because the output has a finer scale, or because the result of an L2
// pool can lie outside the input's range. A rewrite then computes the averages by other layers.
// Returns false for most layers with 16-bit input, since a rewrite wouldn't be more precise.
bool AveragesBeyondInput(const qir::Layer& layer) {
  if (!Averages(layer)) return false;
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (!input.IsQuantized() || HasSameQuantization(input, output)) return false;

  // An L2 pool of negative numbers has a positive result of the same size. With a zero point above
  // the middle, the type of the input has less room for positive numbers than for negative ones, so
  // such a result could be cut off.
  const int32_t middle = IsUnsignedInteger(input.type) ? 128 : 0;
  const bool isCutOff =
      layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() && input.GetZeroPoint() > middle;
  if (output.GetScale() >= input.GetScale() && !isCutOff) return false;

  // For 16-bit input, a rewrite is only more precise if it replaces the layer by a convolution, as
  // it does with small average pools. Half precision has fewer digits than 16-bit integers.
  const auto* pool = layer.As<qir::AvgPool2DLayer>();
  return GetDataTypeSize(input.type) == 1 || (pool && HasSmallWindow(*pool));
}

bool HasSmallWindow(const qir::AvgPool2DLayer& pool) {
  // The limits along each axis. No ZUNA has convolutions with a stride of 5, 6 or 7.
  const auto isSmall = [](uint32_t window, uint32_t stride) {
    return window <= 8 && (stride <= 4 || stride == 8);
  };
  return isSmall(pool.filterShape.width, pool.stride.width) &&
         isSmall(pool.filterShape.height, pool.stride.height) && !pool.padding.IsNonZero();
}

// The accelerator multiplies operands by operand scale / output scale, to bring them to the scale
// of the output. Returns whether this factor is small enough for it.
bool CanRescale(const qir::Layer& layer) {
  // These layers work with other factors. IsLookedUp finds those whose results come from a table.
  const bool hasOtherFactors =
      layer.Is<qir::ConvolutionBase, qir::CastLayer, qir::ElementWiseMulLayer,
               qir::ChannelWiseMulLayer, qir::SquareLayer>();
  if (layer.GetNumOutputs() == 0 || IsLookedUp(layer) || hasOtherFactors) return true;

  const Shape& output = layer.GetOutput()->shape;
  const bool is8Bit = GetDataTypeSize(output.type) == 1;
  const float factorLimit = is8Bit ? 0x1p20f : 0x1p12f;

  // Channel-wise layers also rescale their second operand, which has a value for each channel.
  const auto inputs =
      layer.Is<qir::ChannelWiseBase>() ? layer.GetInputTensors() : InputMapper::GetInputs(layer);
  if (!output.IsQuantized()) return true;
  for (const qir::Tensor* input : inputs) {
    if (!input->shape.IsQuantized()) continue;
    const float factor = input->shape.GetScale() / output.GetScale();
    if (!(factor < factorLimit)) return false;
  }
  return true;
}

// The accelerator can't rescale data while it moves, joins, compares or pools it. Where the scales
// or zero points of such a layer don't match, this inserts a RequantizeLayer before or behind it.
// Returns the layer that now computes the result, or nullptr for other kinds of layers.
qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer) {
  if (layer.Is<qir::ConcatLayer>()) return &RequantizeOutputAfter(context, layer);
  if (RequantizeMinMaxInputs(context, layer)) return &layer;
  if (!layer.Is<qir::LoadLayer, qir::SliceFamilyBase, qir::ResizeBase, qir::Pool2DBase>()) {
    return nullptr;
  }
  if (AveragesBeyondInput(layer)) return &layer;  // a rewrite replaces it

  // Some elements of the operand can lie outside the range of the result, although their averages
  // don't. Converting the operand would cut them off, so convert the result instead.
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (Averages(layer) && input.IsQuantized() && !HasSameQuantization(input, output) &&
      !IsWithinRange(input, output)) {
    return &RequantizeOutputAfter(context, layer);
  }
  RequantizeInputsToOutput(context, layer);
  return &layer;
}

}  // namespace quiren::zuna
