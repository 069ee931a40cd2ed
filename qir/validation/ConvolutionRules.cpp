#include <cmath>

#include "qir/LayerQueries.h"
#include "qir/Numbers.h"
#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for convolutions, fully connected layers, products of matrices, and poolings. Weights
// consist of filters, one for each output channel, which follow each other along the first axis.
// Only the weights of a DepthwiseConv2DLayer have the output channels on their last axis.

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

// Returns true if the bias still fits into 32 bits when RelaxBiasScalePass gives it the scale of
// the products of input and weights. Otherwise the pass cuts it off. Also returns true if that does
// no harm, because a bias that was cut off still exceeds the range of the output.
bool FitsWithScaleOfProducts(const Layer& layer) {
  const Constant* bias = layer.GetConstBias();
  const auto numbers = bias ? ReadNumbers(*bias) : std::nullopt;
  if (!numbers) return true;

  const auto weightScales = InputShape(layer, kWeights).quant.GetScales();
  const float largestScale = InputShape(layer).GetScale() * *llvm::max_element(weightScales);
  const float limit = 0x1p31f * largestScale;
  const Shape& output = OutputShape(layer);
  const float outputRange = std::ldexp(output.GetScale(), 8 * GetDataTypeSize(output.type));
  return limit >= outputRange ||
         llvm::all_of(*numbers, [&](float number) { return std::abs(number) <= limit; });
}

// Checks weights and bias of a layer with quantised input and output. The bias is added to products
// of input and weights, so it must have their scale, or one that is close enough for
// IsBiasScaleClose.
bool CheckQuantizedBias(const Layer& layer) {
  return Require(InputShape(layer, kBias).type == DataType::Int32Symmetric,
                 "Bias type should be Symmetric Int32.") &&
         Require(CheckPerChannelQuantization(layer, InputShape(layer, kWeights).quant),
                 "Weight scale or offset is invalid") &&
         Require(CheckPerChannelQuantization(layer, InputShape(layer, kBias).quant),
                 "Bias scale or offset is invalid") &&
         Require(IsBiasScaleExact(layer) || IsBiasScaleClose(layer),
                 "Bias scale should be close to input_scale * weight_scale.") &&
         Require(IsBiasScaleExact(layer) || FitsWithScaleOfProducts(layer),
                 "Bias is too large for 32 bits with the scale input_scale * weight_scale.");
}

// Checks that a bias consists of floats, or has a scale for each channel, if the layer needs that.
bool CheckBiasType(const ConvolutionBase& layer) {
  const Shape &weight = InputShape(layer, kWeights), &bias = InputShape(layer, kBias);
  if (layer.UseHybridQuant()) {
    // The weights are quantised, but the input consists of floats. The bias must consist of floats,
    // too.
    return Require(IsFloat(bias.type),
                   "Bias should be floating point type when using hybrid/dynamic quant.");
  }
  return !weight.IsPerChannelQuantized() ||
         Require(bias.IsPerChannelQuantized(), "Bias shape should be per channel quant.");
}

// Checks that the bias has an element for each output channel.
bool CheckBiasSize(const ConvolutionBase& layer) {
  const uint32_t biasSize = InputShape(layer, kBias).Back();
  const uint32_t outputChannels = OutputShape(layer).Back();

  // The layer is refused if only one of the two numbers is known. There is no warning for that.
  const bool isOnlyOneKnown = (biasSize == kDynamic) != (outputChannels == kDynamic);
  if (isOnlyOneKnown) return false;
  return Require(biasSize == outputChannels, kOutputShapeDiffers);
}

// Checks the bias of a layer with weights.
bool CheckBias(const ConvolutionBase& layer) {
  if (!Require(InputShape(layer, kBias).GetRank() == 1, "The bias should be 1-D.")) return false;
  if (!CheckBiasType(layer)) return false;

  // If input and output are quantised, there are further rules for the type and the scales.
  const bool isQuantized = InputShape(layer).IsQuantized() && OutputShape(layer).IsQuantized();
  if (isQuantized && !CheckQuantizedBias(layer)) return false;
  return CheckBiasSize(layer);
}

// Checks what convolutions and fully connected layers have in common: the types of input and
// weights, and the bias.
bool CheckConvolution(const ConvolutionBase& layer) {
  const Shape &input = InputShape(layer), &weight = InputShape(layer, kWeights),
              &out = OutputShape(layer);

  // Input and weights must have the same type, or both be quantised. But in a "hybrid" layer, the
  // input consists of floats, and only the weights are quantised.
  const bool areBothQuantized = input.IsQuantized() && weight.IsQuantized();
  const bool areTypesCompatible =
      input.type == weight.type || areBothQuantized || layer.UseHybridQuant();
  return Require(areTypesCompatible, kInputTypesDiffer) &&
         Require(!input.IsPerChannelQuantized(), "Input cannot be per-channel quantization.") &&
         Require(!out.IsPerChannelQuantized(), "Output cannot be per-channel quantization.") &&
         CheckBias(layer);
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

bool CheckDilation(const Conv3DLayer& layer) {
  return Require(layer.dilationRate.depth != 0,
                 "Dilation rate of depth should be greater than zero.") &&
         Require(layer.dilationRate.height != 0,
                 "Dilation rate of height should be greater than zero.") &&
         Require(layer.dilationRate.width != 0,
                 "Dilation rate of width should be greater than zero.");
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

// Checks a 3-D convolution. As in a GroupConv2DLayer, the input channels can be divided into
// groups, and each filter then reads the channels of one group.
bool Check(const Conv3DLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights);
  if (!CheckConvolution(layer) || !CheckDilation(layer) ||
      !Require(input.GetRank() == 5 && weight.GetRank() == 5, kInputRank) ||
      !Require(!weight.IsDynamic(), "Weight with dynamic shape is unsupported.") ||
      !Require(OutputShape(layer).GetRank() == 5, kOutputRank)) {
    return false;
  }

  // The first axis of the weights counts filters, and the last one the channels that each reads.
  const uint32_t numFilters = weight[kFilters], channelsPerGroup = weight.Back();
  return CheckInputChannelsKnown(layer) &&
         Require(IsMultiple(input.Back(), channelsPerGroup), kInputShapesDiffer) &&
         Require(IsMultiple(numFilters, layer.numGroups), "Invalid number of filters.") &&
         CheckOutputChannels(layer, /*expected=*/numFilters);
}

// Checks a layer that multiplies each row of its input by all filters. The weights are a matrix
// whose rows are the filters. The input can have any rank, since its elements are taken in
// order: with filters of 12 elements, an input of 2x3x4 has two rows.
bool Check(const FullyConnectedLayer& layer) {
  const Dimensions &input = InputShape(layer), &weight = InputShape(layer, kWeights),
                   &out = OutputShape(layer);

  // Types and bias have the same rules as in a convolution.
  if (!CheckConvolution(layer)) return false;
  if (!Require(weight.GetRank() == 2, "weight rank is invalid") ||
      !Require(out.GetRank() >= 2, kOutputRank)) {
    return false;
  }
  const uint32_t numFilters = weight[0], filterSize = weight[1];
  if (!Require(out.Back() == numFilters, kOutputShapeDiffers)) return false;

  // The second last extent of the result must be the number of rows in the input. That can be
  // checked only if the extents are known.
  const uint32_t outputRows = out[out.GetRank() - 2];
  if (input.IsDynamic() || outputRows == kDynamic) return true;
  const uint64_t inputSize = input.GetNumElements64().value_or(0);
  return Require(IsMultiple(inputSize, filterSize),
                 "The input size of FC should be a multiple of filter channel size.") &&
         Require(inputSize / filterSize == outputRows,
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

  // All axes before the last two must have the same extents in both inputs and in the result.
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
