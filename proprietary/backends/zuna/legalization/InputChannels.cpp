#include "proprietary/backends/zuna/legalization/InputChannels.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Tensor;

// Operands of a convolution.
enum Operand : uint32_t { kInput, kFilter, kBias };

qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels) {
  // Returns an operand like `like`, but with `count` elements along the last axis.
  const auto create = [&](const Tensor* like, uint32_t count) -> Tensor* {
    qir::Shape shape(like->shape.type, like->shape);
    shape[shape.size() - 1] = count;
    // The candidate has at most as many weights as the layer, so it can refer to the same data.
    const qir::Constant* weights = AsConstant(like);
    if (weights) return context.CreateConstant(shape, weights->data);
    return context.CreateTensor(shape);
  };
  Tensor* input = create(layer.GetInput(kInput), channels);
  qir::Shape result = layer.GetOutput()->shape;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    result[Dimensions::C] = channels * GetDepthMultiplier(layer);
    // The bias must be a constant: ZUNA 3.0 doesn't support any other.
    const Tensor* bias = layer.GetInput(kBias);
    return context.CreateLayer<qir::DepthwiseConv2DLayer>(
        result,
        {input, create(layer.GetInput(kFilter), result[Dimensions::C]),
         context.CreateFilledConstant({bias->shape.type, {result[Dimensions::C]}}, 0)},
        layer.stride, layer.padding, layer.dilationRate);
  }
  return context.CreateLayer<qir::Conv2DLayer>(
      result, {input, create(layer.GetInput(kFilter), channels), layer.GetInput(kBias)},
      layer.stride, layer.padding, layer.dilationRate);
}

uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment) {
  const auto& fitsBuffers = rewriter.questions.fitsBuffers;
  const uint32_t allChannels = layer.GetInput(kInput)->shape.Back();
  const auto fits = [&](uint32_t channels) {
    return fitsBuffers(*MakeConvCandidate(rewriter.context, layer, channels));
  };
  // The candidate with all channels has the extents of the layer itself. If it fits and the layer
  // doesn't, the number of channels isn't the reason, and fewer wouldn't help.
  if (fitsBuffers(layer) || fits(allChannels)) return allChannels;
  if (!fits(1)) {
    LogWarning("Cannot find any input channel setting for fitting ZUNA buffer.");
    return 0;
  }

  // A binary search, which ends early once the rest doesn't matter after rounding down.
  uint32_t fitting = 1, tooMany = allChannels;
  while (tooMany > fitting + 1 && (fitting < alignment || tooMany - fitting > alignment)) {
    const uint32_t middle = (fitting + tooMany) / 2;
    (fits(middle) ? fitting : tooMany) = middle;
  }
  return fitting > alignment ? fitting - fitting % alignment : fitting;
}

}  // namespace quiren::zuna
