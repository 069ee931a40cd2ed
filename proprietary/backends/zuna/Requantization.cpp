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

}  // namespace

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

qir::Layer& RequantizeOutputAfter(qir::Context& context, qir::Layer& layer) {
  qir::OpResult* output = layer.GetOutput();
  const Shape required = output->shape;
  const Shape& input = layer.GetInput(0)->shape;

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

  if (!layer.Is<qir::ConvolutionBase>()) {
    output->shape = Shape(input.type, required, input.GetScale(), input.GetZeroPoint());
  } else {
    const auto weightScales = layer.GetInput(1)->shape.quant.GetScales();
    const float largest = *std::max_element(weightScales.begin(), weightScales.end());
    const float scale = largest * input.GetScale();
    output->shape.quant =
        qir::QuantInfo(std::nextafter(scale, scale + 1), required.quant.GetZeroPoints());
  }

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

bool AveragesBeyondInput(const qir::Layer& layer) {
  if (!Averages(layer)) return false;
  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (!input.IsQuantized() || HasSameQuantization(input, output)) return false;

  // The result of an L2 pool is never negative. With a zero point above the middle of its type's
  // range, the input can hold larger negative numbers than positive ones, so a result could be cut
  // off.
  const int32_t middle = IsUnsignedInteger(input.type) ? 128 : 0;
  const bool isCutOff =
      layer.Is<qir::L2Pool2DLayer, qir::L2Pool3DLayer>() && input.GetZeroPoint() > middle;
  if (output.GetScale() >= input.GetScale() && !isCutOff) return false;

  // A rewrite computes most of these layers in half precision, which has fewer digits than 16-bit
  // integers. Only small average pools become convolutions, which keep all digits.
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

bool CanRescale(const qir::Layer& layer) {
  if (layer.GetNumOutputs() == 0 || IsLookedUp(layer) ||
      layer.Is<qir::ConvolutionBase, qir::CastLayer, qir::ElementWiseMulLayer,
               qir::ChannelWiseMulLayer, qir::SquareLayer>()) {
    return true;
  }
  const Shape& output = layer.GetOutput()->shape;
  const float limit = GetDataTypeSize(output.type) == 1 ? 0x1p20f : 0x1p12f;
  // Channel-wise layers also rescale their second operand, which has a value for each channel.
  const auto inputs =
      layer.Is<qir::ChannelWiseBase>() ? layer.GetInputTensors() : InputMapper::GetInputs(layer);
  return !output.IsQuantized() || llvm::all_of(inputs, [&](auto* input) {
    return !input->shape.IsQuantized() || input->shape.GetScale() / output.GetScale() < limit;
  });
}

qir::Layer* AlignQuantisation(qir::Context& context, qir::Layer& layer) {
  if (layer.Is<qir::ConcatLayer>()) return &RequantizeOutputAfter(context, layer);
  if (RequantizeMinMaxInputs(context, layer)) return &layer;
  if (!layer.Is<qir::LoadLayer, qir::SliceFamilyBase, qir::ResizeBase, qir::Pool2DBase>()) {
    return nullptr;
  }
  if (AveragesBeyondInput(layer)) return &layer;  // a rewrite replaces it

  const Shape &input = layer.GetInput(0)->shape, &output = layer.GetOutput()->shape;
  if (Averages(layer) && input.IsQuantized() && !HasSameQuantization(input, output) &&
      !IsWithinRange(input, output)) {
    return &RequantizeOutputAfter(context, layer);
  }
  RequantizeInputsToOutput(context, layer);
  return &layer;
}

}  // namespace quiren::zuna
