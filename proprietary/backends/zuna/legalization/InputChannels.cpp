#include "proprietary/backends/zuna/legalization/InputChannels.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Tensor;

// Operands of a convolution.
enum Operand : uint32_t { kInput, kFilter, kBias };

// Returns an operand with the element type and the extents of `like`, but only `count` elements
// along its last axis. Its scale is 1. If `like` is a constant, the new operand refers to the same
// data, so its elements are wrong. Nobody reads them: the new operand only serves to ask whether a
// convolution fits the accelerator's buffers.
static Tensor* MakeShorterOperand(qir::Context& context, const Tensor* like, uint32_t count) {
  qir::Shape shape(like->shape.type, like->shape);
  shape[shape.size() - 1] = count;
  const qir::Constant* constant = AsConstant(like);
  if (constant) return context.CreateConstant(shape, constant->data);
  return context.CreateTensor(shape);
}

// Returns a depthwise convolution like `layer`, but with `channels` input channels. It is never
// computed: callers only ask whether it would fit the accelerator's buffers.
static qir::LayerPtr<> MakeDepthwiseCandidate(qir::Context& context,
                                              const qir::DepthwiseConv2DLayer& layer,
                                              uint32_t channels) {
  // A depthwise convolution computes a fixed number of outputs from each input channel. If this
  // number is 2, for example, 3 channels give 6 outputs.
  const uint32_t outputs = channels * GetDepthMultiplier(layer);
  qir::Shape result = layer.GetOutput()->shape;
  result[Dimensions::C] = outputs;
  Tensor* input = MakeShorterOperand(context, layer.GetInput(kInput), channels);
  Tensor* filter = MakeShorterOperand(context, layer.GetInput(kFilter), outputs);
  // The bias is 0, whatever that of `layer` is. It must be a constant: ZUNA 3.0 supports no other.
  const qir::DataType biasType = layer.GetInput(kBias)->shape.type;
  Tensor* bias = context.CreateFilledConstant({biasType, {outputs}}, 0);
  return context.CreateLayer<qir::DepthwiseConv2DLayer>(result, {input, filter, bias}, layer.stride,
                                                        layer.padding, layer.dilationRate);
}

// Returns a copy of the convolution with `channels` input channels. Callers only ask whether it
// fits the accelerator's buffers, so its weights may be any numbers, and their scale is 1.
qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels) {
  if (const auto* depthwise = layer.As<qir::DepthwiseConv2DLayer>()) {
    return MakeDepthwiseCandidate(context, *depthwise, channels);
  }
  Tensor* input = MakeShorterOperand(context, layer.GetInput(kInput), channels);
  Tensor* filter = MakeShorterOperand(context, layer.GetInput(kFilter), channels);
  return context.CreateLayer<qir::Conv2DLayer>(layer.GetOutput()->shape,
                                               {input, filter, layer.GetInput(kBias)}, layer.stride,
                                               layer.padding, layer.dilationRate);
}

// Returns how many channels fit. If at least `alignment` channels fit, the result is a multiple of
// `alignment`, and can be too low by `alignment`: 32 instead of 48, for example. A single channel
// must fit, and `tooMany` channels must not.
static uint32_t SearchFittingChannels(uint32_t tooMany, uint32_t alignment,
                                      llvm::function_ref<bool(uint32_t)> fits) {
  // A binary search: `fitting` channels fit, and `tooMany` don't.
  uint32_t fitting = 1;
  while (true) {
    // If fewer than `alignment` channels fit, find their exact number: search until `tooMany` is
    // `fitting` + 1. Otherwise, the result is rounded down to a multiple of `alignment` anyway, so
    // stop as soon as `tooMany` is at most `fitting` + `alignment`. The result can then be too low.
    // With an alignment of 16, for example, it is 32 if 40 channels fit and 50 don't, although 48
    // may fit.
    const uint32_t maxDistance = fitting < alignment ? 1 : alignment;
    if (tooMany <= fitting + maxDistance) break;

    const uint32_t middle = (fitting + tooMany) / 2;
    if (fits(middle)) {
      fitting = middle;
    } else {
      tooMany = middle;
    }
  }

  if (fitting < alignment) return fitting;
  return fitting - fitting % alignment;
}

// Returns how many input channels of the convolution a command should process at once: all of them
// or, if these are too many for the accelerator's buffers, about the largest number that fits.
// Returns 0 if not even one channel fits.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment) {
  const auto& fitsBuffers = rewriter.questions.fitsBuffers;
  // Returns whether the accelerator's buffers have room for a copy of `layer` with `channels` input
  // channels.
  const auto doesCopyFit = [&](uint32_t channels) {
    return fitsBuffers(*MakeConvCandidate(rewriter.context, layer, channels));
  };

  const uint32_t allChannels = layer.GetInput(kInput)->shape.Back();
  if (fitsBuffers(layer)) return allChannels;
  // `layer` was refused. If a copy with the same number of channels fits, this number isn't the
  // reason, and fewer channels wouldn't help. For example, ZUNA 3.0 can't compute a depthwise
  // convolution whose bias isn't constant, but the copy of such a layer has a constant bias.
  if (doesCopyFit(allChannels)) return allChannels;

  if (!doesCopyFit(1)) {
    LogWarning("Cannot find any input channel setting for fitting ZUNA buffer.");
    return 0;
  }
  return SearchFittingChannels(/*tooMany=*/allChannels, alignment, doesCopyFit);
}

}  // namespace quiren::zuna
