#include "proprietary/backends/zuna/legalization/InputChannels.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Tensor;

// Operands of a convolution.
enum Operand : uint32_t { kInput, kFilter, kBias };

// Returns a copy of the convolution that reads only `channels` input channels. Callers ask whether
// it fits the accelerator's buffers, and never compute it. So its weights may be any numbers.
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

// A convolution with many input channels may not fit the accelerator's buffers. Returns how many
// channels it can read at once: all, or else about as many as fit, a multiple of `alignment` if
// possible. Returns 0 if not even one channel fits.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment) {
  const auto& fitsBuffers = rewriter.questions.fitsBuffers;
  const uint32_t allChannels = layer.GetInput(kInput)->shape.Back();
  const auto fits = [&](uint32_t channels) {
    return fitsBuffers(*MakeConvCandidate(rewriter.context, layer, channels));
  };

  // If the layer fits, it can keep all channels. It also keeps them if it doesn't fit, but a copy
  // with as many channels does: then the channels aren't the reason, and fewer wouldn't help.
  if (fitsBuffers(layer) || fits(allChannels)) return allChannels;
  if (!fits(1)) {
    LogWarning("Cannot find any input channel setting for fitting ZUNA buffer.");
    return 0;
  }

  // A binary search. Once `alignment` channels fit, it needn't be more precise than `alignment`.
  uint32_t fitting = 1, tooMany = allChannels;
  while (tooMany > fitting + 1 && (fitting < alignment || tooMany - fitting > alignment)) {
    const uint32_t middle = (fitting + tooMany) / 2;
    (fits(middle) ? fitting : tooMany) = middle;
  }
  return fitting > alignment ? fitting - fitting % alignment : fitting;
}

}  // namespace quiren::zuna
