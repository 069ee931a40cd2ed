#include "proprietary/backends/zuna/legalization/InputChannels.h"

#include "common/Log.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Tensor;

// Operands of a convolution.
enum Operand : uint32_t { kInput, kFilter, kBias };

// Returns an operand like `like`, but with `count` elements along its last axis, which must have at
// least that many. The data of a constant stays the same: the new operand only serves to ask
// whether a convolution fits the accelerator's buffers, so nobody reads its elements.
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
  // Each output is computed from a single input channel, so there are fewer outputs, too.
  const uint32_t outputs = channels * GetDepthMultiplier(layer);
  qir::Shape result = layer.GetOutput()->shape;
  result[Dimensions::C] = outputs;
  Tensor* input = MakeShorterOperand(context, layer.GetInput(kInput), channels);
  Tensor* filter = MakeShorterOperand(context, layer.GetInput(kFilter), outputs);
  // The layer is never computed, so its bias can have any numbers. But the bias must be a constant:
  // ZUNA 3.0 supports no other.
  const qir::DataType biasType = layer.GetInput(kBias)->shape.type;
  Tensor* bias = context.CreateFilledConstant({biasType, {outputs}}, 0);
  return context.CreateLayer<qir::DepthwiseConv2DLayer>(result, {input, filter, bias}, layer.stride,
                                                        layer.padding, layer.dilationRate);
}

// Returns a copy of the convolution with `channels` input channels. Callers only ask whether it
// fits the accelerator's buffers, so its weights may be any numbers.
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

// Returns about the largest number of channels that fits. It is a multiple of `alignment`, unless
// fewer than `alignment` channels fit. A single channel must fit, and `tooMany` channels must not.
static uint32_t SearchFittingChannels(uint32_t tooMany, uint32_t alignment,
                                      llvm::function_ref<bool(uint32_t)> fits) {
  // A binary search: `fitting` channels fit, and `tooMany` don't.
  uint32_t fitting = 1;
  const auto isPreciseEnough = [&] {
    // From `alignment` on, the result is rounded down to a multiple of it, so `fitting` needn't be
    // exact. With an alignment of 16, for example, the search can end when 40 channels fit and 50
    // don't. The result is then 32, even if 48 would fit, too.
    const uint32_t maxDistance = fitting < alignment ? 1 : alignment;
    return tooMany <= fitting + maxDistance;
  };
  while (!isPreciseEnough()) {
    const uint32_t middle = (fitting + tooMany) / 2;
    (fits(middle) ? fitting : tooMany) = middle;
  }

  if (fitting < alignment) return fitting;
  return fitting - fitting % alignment;
}

// Returns how many input channels of the convolution a command should process at once: all of them,
// or about as many as fit the accelerator's buffers. Returns 0 if not even one channel fits.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment) {
  const auto& fitsBuffers = rewriter.questions.fitsBuffers;
  const uint32_t allChannels = layer.GetInput(kInput)->shape.Back();
  if (fitsBuffers(layer)) return allChannels;

  // Copies of the layer tell whether it would fit with another number of channels.
  const auto doesCopyFit = [&](uint32_t channels) {
    return fitsBuffers(*MakeConvCandidate(rewriter.context, layer, channels));
  };
  // If a copy with all channels fits, fewer channels wouldn't help: the layer was refused for
  // another reason. For example, a depthwise convolution can have a bias that isn't constant, while
  // its copies always have a constant one.
  if (doesCopyFit(allChannels)) return allChannels;

  if (!doesCopyFit(1)) {
    LogWarning("Cannot find any input channel setting for fitting ZUNA buffer.");
    return 0;
  }
  return SearchFittingChannels(/*tooMany=*/allChannels, alignment, doesCopyFit);
}

}  // namespace quiren::zuna
