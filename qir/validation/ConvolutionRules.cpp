#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// Layers with weights, products of matrices, and poolings. The first axis of the weights is that of
// the filters, of which there is one for each output channel. But DepthwiseConv2DLayer has the
// output channels as the last axis.

namespace quiren::qir::validation {
namespace {

// Checks that there are as many scales and zero points as output channels, or one for all.
bool CheckPerChannelQuantization(const Layer& layer, const QuantInfo& quant) {
  const size_t channels = OutputShape(layer).Back();
  const size_t scales = quant.GetScales().size(), offsets = quant.GetZeroPoints().size();
  const bool varyingScales = quant.HasVaryingScales(), varyingOffsets = quant.HasVaryingOffsets();
  return Require(channels != kDynamic || !(varyingScales || varyingOffsets),
                 "Shape should not be dynamic when using per channel quant.") &&
         (!varyingScales || scales == channels ||
          Fail("Size of scales should equal size of last dimension: {}", scales)) &&
         (!varyingOffsets || offsets == channels ||
          Fail("Size of offsets should equal size of last dimension: {}", offsets));
}

bool CheckQuantizedBias(const Layer& layer) {
  return Require(InputShape(layer, kBias).type == DataType::Int32Symmetric,
                 "Bias type should be Symmetric Int32.") &&
         Require(CheckPerChannelQuantization(layer, InputShape(layer, kWeights).quant),
                 "Weight scale or offset is invalid") &&
         Require(CheckPerChannelQuantization(layer, InputShape(layer, kBias).quant),
                 "Bias scale or offset is invalid") &&
         Require(IsBiasScaleExact(layer) || IsBiasScaleClose(layer),
                 "Bias scale should be close to input_scale * weight_scale.");
}

// The rules that all layers with weights have in common. Float data with quantised weights is
// called hybrid.
bool CheckConvolution(const ConvolutionBase& layer) {
  const Shape &input = InputShape(layer), &weight = InputShape(layer, kWeights),
              &bias = InputShape(layer, kBias), &out = OutputShape(layer);
  const bool hybrid = layer.UseHybridQuant();
  return Require(
             hybrid || input.type == weight.type || (input.IsQuantized() && weight.IsQuantized()),
             kInputTypesDiffer) &&
         Require(!input.IsPerChannelQuantized(), "Input cannot be per-channel quantization.") &&
         Require(!out.IsPerChannelQuantized(), "Output cannot be per-channel quantization.") &&
         Require(bias.GetRank() == 1, "The bias should be 1-D.") &&
         Require(hybrid || !weight.IsPerChannelQuantized() || bias.IsPerChannelQuantized(),
                 "Bias shape should be per channel quant.") &&
         Require(!hybrid || IsFloat(bias.type),
                 "Bias should be floating point type when using hybrid/dynamic quant.") &&
         (!input.IsQuantized() || !out.IsQuantized() || CheckQuantizedBias(layer)) &&
         (out.Back() == kDynamic) == (bias.Back() == kDynamic) &&
         Require(out.Back() == bias.Back(), kOutputShapeDiffers);
}

bool CheckConv2D(const Conv2DBase& layer) {
  return CheckConvolution(layer) &&
         Require(layer.dilationRate.width != 0,
                 "Dilation rate of width should be greater than zero.") &&
         Require(layer.dilationRate.height != 0,
                 "Dilation rate of height should be greater than zero.") &&
         Require(InputShape(layer).GetRank() == 4, kInputRank) &&
         Require(InputShape(layer, kWeights).GetRank() == 4, "weight rank is invalid") &&
         Require(!InputShape(layer, kWeights).IsDynamic(),
                 "Weight with dynamic shape is unsupported") &&
         Require(OutputShape(layer).GetRank() == 4, kOutputRank);
}

bool CheckInputChannelsKnown(const Layer& layer) {
  return Require(InputShape(layer).Back() != kDynamic, "Unknown input channel.");
}

bool CheckOutputChannels(const Layer& layer, uint32_t expected) {
  return Require(OutputShape(layer).Back() != kDynamic, "Unknown output channel.") &&
         Require(OutputShape(layer).Back() == expected, kOutputShapeDiffers);
}

}  // namespace

bool Check(const Conv2DBase& layer) {
  return CheckConv2D(layer) && CheckInputChannelsKnown(layer) &&
         Require(InputShape(layer).Back() == InputShape(layer, kWeights).Back(),
                 kInputShapesDiffer) &&
         CheckOutputChannels(layer, InputShape(layer, kWeights)[0]);
}

bool Check(const DepthwiseConv2DLayer& layer) {
  return CheckConv2D(layer) && CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(InputShape(layer, kWeights).Back(), InputShape(layer).Back()),
                 kInputShapesDiffer) &&
         CheckOutputChannels(layer, InputShape(layer, kWeights).Back());
}

bool Check(const GroupConv2DLayer& layer) {
  return CheckConv2D(layer) && CheckOutputChannels(layer, InputShape(layer, kWeights)[0]) &&
         CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(InputShape(layer).Back(), InputShape(layer, kWeights).Back()),
                 kInputShapesDiffer) &&
         Require(IsMultiple(OutputShape(layer).Back(),
                            InputShape(layer).Back() / InputShape(layer, kWeights).Back()),
                 kOutputShapeDiffers);
}

bool Check(const Conv3DLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights);
  return CheckConvolution(layer) &&
         Require(layer.dilationRate.depth != 0,
                 "Dilation rate of depth should be greater than zero.") &&
         Require(layer.dilationRate.height != 0,
                 "Dilation rate of height should be greater than zero.") &&
         Require(layer.dilationRate.width != 0,
                 "Dilation rate of width should be greater than zero.") &&
         Require(input.GetRank() == 5 && weight.GetRank() == 5, kInputRank) &&
         Require(!weight.IsDynamic(), "Weight with dynamic shape is unsupported.") &&
         Require(OutputShape(layer).GetRank() == 5, kOutputRank) &&
         CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(input.Back(), weight.Back()), kInputShapesDiffer) &&
         Require(IsMultiple(weight[0], layer.numGroups), "Invalid number of filters.") &&
         CheckOutputChannels(layer, weight[0]);
}

bool Check(const FullyConnectedLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights),
                   &out = OutputShape(layer);
  if (!CheckConvolution(layer) || !Require(weight.GetRank() == 2, "weight rank is invalid") ||
      !Require(out.GetRank() >= 2, kOutputRank) ||
      !Require(weight[0] == out.Back(), kOutputShapeDiffers)) {
    return false;
  }

  // The input is read as `batch` rows, each as long as a filter.
  const uint32_t batch = out[out.GetRank() - 2];
  if (input.IsDynamic() || batch == kDynamic) return true;
  const uint64_t inputSize = input.GetNumElements64().value_or(0);
  return Require(IsMultiple(inputSize, weight[1]),
                 "The input size of FC should be a multiple of filter channel size.") &&
         Require(inputSize / weight[1] == batch,
                 "FC batch should be equal to input_size / filter_channel.");
}

bool Check(const BatchMatMulLayer& layer) {
  const Dimensions &a = InputShape(layer, 0), &b = InputShape(layer, 1), &out = OutputShape(layer);
  const uint32_t rank = a.GetRank();
  if (!Require(rank >= 2 && b.GetRank() >= 2, kInputRank) ||
      !Require(out.GetRank() >= 2, kOutputRank) || !Require(rank == b.GetRank(), kInputRank) ||
      !Require(rank == out.GetRank(), kOutputRank)) {
    return false;
  }

  // The last two axes are rows and columns of a matrix, and all others count matrices.
  for (uint32_t i = 0; i < rank - 2; ++i) {
    if (a[i] != b[i]) {
      return Fail("The dimensions {} of input1({}) and input2({}) should be the same.", i, a[i],
                  b[i]);
    }
    if (out[i] != a[i]) {
      return Fail("The dimensions {} of output({}) and input({}) should be the same.", i, out[i],
                  a[i]);
    }
  }

  // `adj_x` and `adj_y` transpose the matrices of `a` and `b`.
  const uint32_t row = rank - 2, column = rank - 1;
  return Require(a[layer.adj_x ? row : column] == b[layer.adj_y ? column : row],
                 kInputShapesDiffer) &&
         Require(out[row] == a[layer.adj_x ? column : row], kOutputShapeDiffers) &&
         Require(out[column] == b[layer.adj_y ? row : column], kOutputShapeDiffers);
}

bool Check(const Pool2DBase& layer) {
  return CheckOutputTypeMatchesInput(layer) && CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4);
}

bool Check(const Pool3DBase& layer) {
  return CheckOutputTypeMatchesInput(layer) && CheckRanks(layer, /*inputRank=*/5, /*outputRank=*/5);
}

}  // namespace quiren::qir::validation
