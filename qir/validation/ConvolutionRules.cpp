#include "qir/LayerQueries.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers with weights, products of matrices, and poolings. Weights consist of
// filters, one for each output channel, which follow each other along the first axis. Only a
// DepthwiseConv2DLayer has its output channels on the last axis.

namespace quiren::qir::validation {
namespace {

constexpr uint32_t kFilters = 0;  // the axis of the weights along which filters follow each other

// Checks the quantisation of weights or a bias. If scales differ, there must be one for each output
// channel. The same holds for zero points ("offsets").
bool CheckPerChannelQuantization(const Layer& layer, const QuantInfo& quant) {
  const size_t outputChannels = OutputShape(layer).Back();
  const size_t scales = quant.GetScales().size(), offsets = quant.GetZeroPoints().size();
  const bool varyingScales = quant.HasVaryingScales(), varyingOffsets = quant.HasVaryingOffsets();
  return Require(outputChannels != kDynamic || !(varyingScales || varyingOffsets),
                 "Shape should not be dynamic when using per channel quant.") &&
         (!varyingScales || scales == outputChannels ||
          Fail("Size of scales should equal size of last dimension: {}", scales)) &&
         (!varyingOffsets || offsets == outputChannels ||
          Fail("Size of offsets should equal size of last dimension: {}", offsets));
}

// Checks weights and bias of a layer with quantised input and output. The bias is added to products
// of input and weights, so it must have their scale.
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

// Checks what all layers with weights have in common. In a "hybrid" layer, the input consists of
// floats, but the weights are quantised. In all others, both have the same type, or both are
// quantised.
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
         // If the weights are quantised per channel, so must be the bias, except in a hybrid layer,
         // where it consists of floats.
         Require(hybrid || !weight.IsPerChannelQuantized() || bias.IsPerChannelQuantized(),
                 "Bias shape should be per channel quant.") &&
         Require(!hybrid || IsFloat(bias.type),
                 "Bias should be floating point type when using hybrid/dynamic quant.") &&
         (!input.IsQuantized() || !out.IsQuantized() || CheckQuantizedBias(layer)) &&
         // If only one of the two is dynamic, the layer is refused without a warning.
         (out.Back() == kDynamic) == (bias.Back() == kDynamic) &&
         Require(out.Back() == bias.Back(), kOutputShapeDiffers);
}

// Checks what all 2-D convolutions have in common.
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

// Checks a convolution whose filters read all channels of the input.
bool Check(const Conv2DBase& layer) {
  return CheckConv2D(layer) && CheckInputChannelsKnown(layer) &&
         Require(InputShape(layer).Back() == InputShape(layer, kWeights).Back(),
                 kInputShapesDiffer) &&
         CheckOutputChannels(layer, InputShape(layer, kWeights)[kFilters]);
}

// Checks a convolution that computes one or more output channels from each input channel.
bool Check(const DepthwiseConv2DLayer& layer) {
  return CheckConv2D(layer) && CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(InputShape(layer, kWeights).Back(), InputShape(layer).Back()),
                 kInputShapesDiffer) &&
         CheckOutputChannels(layer, InputShape(layer, kWeights).Back());
}

// Checks a convolution whose input channels are divided into groups. Each filter reads the channels
// of one group, and each group has the same number of filters.
bool Check(const GroupConv2DLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights);
  const uint32_t inputChannels = input.Back(), channelsPerGroup = weight.Back();
  return CheckConv2D(layer) && CheckOutputChannels(layer, weight[kFilters]) &&
         CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(inputChannels, channelsPerGroup), kInputShapesDiffer) &&
         Require(IsMultiple(OutputShape(layer).Back(), inputChannels / channelsPerGroup),
                 kOutputShapeDiffers);
}

// Checks a 3-D convolution. As in a GroupConv2DLayer, each filter can read a part of the input
// channels.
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
         Require(IsMultiple(weight[kFilters], layer.numGroups), "Invalid number of filters.") &&
         CheckOutputChannels(layer, weight[kFilters]);
}

// Checks a layer that multiplies the input, a matrix with a row for each element of the batch, by
// the weights, a matrix whose rows are filters. The input can also have other extents: its elements
// are then taken in order, as rows that are as long as a filter.
bool Check(const FullyConnectedLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights),
                   &out = OutputShape(layer);
  if (!CheckConvolution(layer) || !Require(weight.GetRank() == 2, "weight rank is invalid") ||
      !Require(out.GetRank() >= 2, kOutputRank) ||
      !Require(weight[kFilters] == out.Back(), kOutputShapeDiffers)) {
    return false;
  }

  // The result must have a row for each row of the input. That can be checked only if the extents
  // are known.
  const uint32_t filterSize = weight[1];
  const uint32_t batch = out[out.GetRank() - 2];
  if (input.IsDynamic() || batch == kDynamic) return true;
  const uint64_t inputSize = input.GetNumElements64().value_or(0);
  return Require(IsMultiple(inputSize, filterSize),
                 "The input size of FC should be a multiple of filter channel size.") &&
         Require(inputSize / filterSize == batch,
                 "FC batch should be equal to input_size / filter_channel.");
}

// Checks a layer that multiplies matrices: the last two axes of each tensor are the rows and
// columns of a matrix, and all other axes count matrices.
bool Check(const BatchMatMulLayer& layer) {
  const Dimensions &a = InputShape(layer, 0), &b = InputShape(layer, 1), &out = OutputShape(layer);
  const uint32_t rank = a.GetRank();
  if (!Require(rank >= 2 && b.GetRank() >= 2, kInputRank) ||
      !Require(out.GetRank() >= 2, kOutputRank) || !Require(rank == b.GetRank(), kInputRank) ||
      !Require(rank == out.GetRank(), kOutputRank)) {
    return false;
  }

  // There must be the same number of matrices everywhere.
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

  // `adj_x` and `adj_y` tell whether the matrices of `a` and `b` are transposed first.
  const uint32_t rows = rank - 2, columns = rank - 1;  // the axes of a matrix
  const uint32_t rowsOfA = a[layer.adj_x ? columns : rows];
  const uint32_t columnsOfA = a[layer.adj_x ? rows : columns];
  const uint32_t rowsOfB = b[layer.adj_y ? columns : rows];
  const uint32_t columnsOfB = b[layer.adj_y ? rows : columns];
  return Require(columnsOfA == rowsOfB, kInputShapesDiffer) &&
         Require(out[rows] == rowsOfA, kOutputShapeDiffers) &&
         Require(out[columns] == columnsOfB, kOutputShapeDiffers);
}

bool Check(const Pool2DBase& layer) {
  return CheckOutputTypeMatchesInput(layer) && CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4);
}

bool Check(const Pool3DBase& layer) {
  return CheckOutputTypeMatchesInput(layer) && CheckRanks(layer, /*inputRank=*/5, /*outputRank=*/5);
}

}  // namespace quiren::qir::validation
