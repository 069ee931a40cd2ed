/*
 * Cuts a depthwise convolution along its channels: each part loads its range of input channels and
 * takes the matching slices of filter and bias, and a concatenation joins the results in channel
 * order.
 */
#include "proprietary/backends/zuna/legalization/DepthwiseSplit.h"

#include <algorithm>

#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

bool SplitDepthwiseConvByChannels(qir::GraphBuilder& builder,
                                  const qir::DepthwiseConv2DLayer& layer, uint32_t channels) {
  // With `channels` at 0, the loop below would never advance.
  if (layer.HasDynamicWeight() || !layer.GetConstBias() || channels == 0) return false;
  const uint32_t multiplier = GetDepthMultiplier(layer);
  Shape input = layer.GetInput(0)->shape, output = layer.GetOutput()->shape;
  const auto sliceParameters = [&](uint32_t operand, uint32_t first, uint32_t count) {
    Tensor* whole = layer.GetInput(operand);
    Tensor* slice = SliceChannels(builder, whole, first, count);
    // Quantisation can differ by channel, so the slice takes that of its own range.
    slice->shape.quant = whole->shape.ForChannels(first, count);
    return slice;
  };

  llvm::SmallVector<Tensor*, 8> parts;
  const uint32_t end = input[Dimensions::C];
  // The last part takes the remainder: 10 channels with a limit of 4 give 4, 4 and 2.
  for (uint32_t first = 0, count; first < end; first += count) {
    count = std::min(channels, end - first);
    input[Dimensions::C] = count;
    output[Dimensions::C] = count * multiplier;
    Tensor* picture = Load(builder, input, layer.GetInput(0), {0, 0, 0, first});
    // Filter and bias are cut by output channel: with a multiplier of 2, input channels 4 to 7
    // need outputs 8 to 15.
    Tensor* filter = sliceParameters(1, first * multiplier, count * multiplier);
    Tensor* bias = sliceParameters(2, first * multiplier, count * multiplier);
    parts.push_back(builder
                        .Create<qir::DepthwiseConv2DLayer>(output, {picture, filter, bias},
                                                           layer.stride, layer.padding,
                                                           layer.dilationRate)
                        ->GetOutput());
  }
  builder.Create<qir::ConcatLayer>(layer.GetOutput()->shape, parts, uint32_t{Dimensions::C});
  return true;
}

}  // namespace quiren::zuna
