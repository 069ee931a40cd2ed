#include "proprietary/backends/zuna/legalization/InputChannels.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Tensor;

qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels) {
  const auto create = [&](const Tensor* like, uint32_t count) -> Tensor* {
    qir::Shape shape(like->shape.type, like->shape);
    shape[shape.size() - 1] = count;
    // Weights are as many as the layer's, or fewer.
    const qir::Constant* weights = AsConstant(like);
    if (weights) return context.CreateConstant(shape, weights->data);
    return context.CreateTensor(shape);
  };
  Tensor* input = create(layer.GetInput(0), channels);
  qir::Shape result = layer.GetOutput()->shape;
  if (layer.Is<qir::DepthwiseConv2DLayer>()) {
    result[3] = channels * GetDepthMultiplier(layer);
    // ZUNA 3.0 takes no bias that the network computes.
    const Tensor* bias = layer.GetInput(2);
    return context.CreateLayer<qir::DepthwiseConv2DLayer>(
        result,
        {input, create(layer.GetInput(1), result[3]),
         context.CreateFilledConstant({bias->shape.type, {result[3]}}, 0)},
        layer.stride, layer.padding, layer.dilationRate);
  }
  return context.CreateLayer<qir::Conv2DLayer>(
      result, {input, create(layer.GetInput(1), channels), layer.GetInput(2)}, layer.stride,
      layer.padding, layer.dilationRate);
}

uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment) {
  const auto& fitsBuffers = rewriter.questions.fitsBuffers;
  const uint32_t all = layer.GetInput(0)->shape.Back();
  const auto fits = [&](uint32_t channels) {
    return fitsBuffers(*MakeConvCandidate(rewriter.context, layer, channels));
  };
  // Where weights that are known make the difference, fewer channels don't help.
  if (fitsBuffers(layer) || fits(all)) return all;
  if (!fits(1)) {
    LogWarning("Cannot find any input channel setting for fitting ZUNA buffer.");
    return 0;
  }
  uint32_t most = 1, tooMany = all;
  while (tooMany > most + 1 && (most < alignment || tooMany - most > alignment)) {
    const uint32_t middle = (most + tooMany) / 2;
    (fits(middle) ? most : tooMany) = middle;
  }
  return most > alignment ? most - most % alignment : most;
}

}  // namespace quiren::zuna
