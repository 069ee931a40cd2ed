// The rules for convolutions, pooling and fully connected layers.
//
// Feature maps are [batch, height, width, channel]. Filters of convolutions are [output channel,
// height, width, input channel], those of depthwise ones [1, height, width, output channel].

#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "proprietary/backends/neon/Operations.h"
#include "qir/LayerQueries.h"

namespace quiren::neon {

using namespace qir;

namespace {

// The operands of convolutions and fully connected layers.
enum WeightedInput { kInput, kFilter, kBias };

// The dimensions of a convolution's filter that have channels. Those of a depthwise convolution are
// different.
constexpr auto kOutputChannels = Dimensions::N;
constexpr auto kInputChannels = Dimensions::C;

// The two functions below compute one extent of an output. If the filter or window is larger than
// the padded input, the subtraction wraps around at 32 bits. The result is then 0 or a huge
// extent, which no output has in practice, so that the layer is rejected.

uint32_t GetConvolvedExtent(uint32_t input, uint32_t filter, uint32_t stride, uint32_t dilation,
                            uint32_t paddingBefore, uint32_t paddingAfter) {
  const uint32_t dilatedFilter = dilation * (filter - 1) + 1;
  return (input + paddingBefore + paddingAfter - dilatedFilter) / stride + 1;
}

uint32_t GetPooledExtent(uint32_t input, uint32_t paddingBefore, uint32_t paddingAfter,
                         uint32_t window, uint32_t stride) {
  const uint32_t steps = (input + paddingBefore + paddingAfter - window) / stride;
  // A last window that lies entirely in the padding behind the input doesn't count.
  return steps * stride < input + paddingBefore ? steps + 1 : steps;
}

void NeedConstantWeights(const Layer& layer, LayerReport& report) {
  report.Need(!layer.HasDynamicWeight(), "dynamic weight is unsupported");
  report.Need(layer.GetConstBias(), "bias should be constant");
}

void NeedBiasType(const Shape& bias, LayerReport& report) {
  if (llvm::is_contained(kQuantisedTypes, report.in.type)) {
    report.Need(bias.type == Symmetric(DataType::Int32),
                "Bias DataType only support Symmetric INT32");
  } else {
    report.NeedSameType("Input and Bias", report.in, bias);
  }
}

// Requires that the filter of a convolution has a type that the driver library supports. Usually
// that is the type of the output.
void NeedFilterType(const Conv2DBase& layer, const Shape& filter, LayerReport& report) {
  const bool isTransposed = layer.Is<TransposeConv2DLayer>();  // has none of the exceptions below

  // A filter with a scale for each channel must be symmetric Int8.
  if (!isTransposed && filter.IsPerChannelQuantized()) {
    report.NeedType(filter, DataType::Int8Symmetric);
    return;
  }

  // If the output is quantised, the filter can be symmetric Int8, except in a transposed
  // convolution. Otherwise, the filter must have the type of the output.
  const bool isInt8 = filter.type == DataType::Int8Symmetric;
  if (!isTransposed && isInt8 && report.out.IsQuantized()) return;
  report.NeedSameType("Filter and Output", filter, report.out);
}

// Checks some rules that all convolutions have in common. Returns false if the further rules can't
// be checked, because a tensor has the wrong number of dimensions or a stride is 0.
bool CheckCommonConvolutionRules(const Conv2DBase& layer, LayerReport& report) {
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const Shape& bias = layer.GetInput(kBias)->shape;
  report.NeedType(report.out, kDataTypes);
  NeedConstantWeights(layer, report);
  report.NeedSameType();
  NeedFilterType(layer, filter, report);

  // Return false if a tensor has the wrong number of dimensions, or if a stride is 0. The caller
  // then skips its further rules, because they read single dimensions, and some divide by a stride.
  if (!report.Need(report.in.GetRank() == 4, "Input Dimension should be 4D") ||
      !report.Need(filter.GetRank() == 4, "Fliter Dimension should be 4D") ||
      !report.Need(bias.GetRank() == 1, "Bias Dimension should be 1D") ||
      !report.Need(report.out.GetRank() == 4, "Output Dimension should be 4D")) {
    return false;
  }
  return report.Need(layer.stride.width != 0 && layer.stride.height != 0,
                     "Stride parameter should be greater than 0");
}

void NeedDilation(const Conv2DBase& layer, LayerReport& report) {
  report.Need(layer.dilationRate.width != 0 && layer.dilationRate.height != 0,
              "Dilation parameter should be greater than 0");
}

// Requires that the output has `channels` channels, and the height and width that follow from the
// input and the filter.
void NeedConvolvedShape(const Conv2DBase& layer, uint32_t channels, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const NNPadding& padding = layer.padding;
  report.NeedOutputShape(
      {in[Dimensions::N],
       GetConvolvedExtent(in[Dimensions::H], filter[Dimensions::H], layer.stride.height,
                          layer.dilationRate.height, padding.top, padding.bottom),
       GetConvolvedExtent(in[Dimensions::W], filter[Dimensions::W], layer.stride.width,
                          layer.dilationRate.width, padding.left, padding.right),
       channels});
}

// Returns the extent that the output of a transposed convolution without dilation should have in
// one dimension. `output` is the extent that the network gives it. If the filter has an even
// extent, `output` may be 1 larger than the extent that follows from the input and the filter. The
// function then returns `output`. `padding` is the sum of both sides.
uint32_t GetTransposedExtent(uint32_t input, uint32_t filter, uint32_t stride, uint32_t padding,
                             uint32_t output) {
  const uint32_t extent = (input - 1) * stride + filter - padding;
  const bool hasOneMore = filter % 2 == 0 && output == extent + 1;
  return hasOneMore ? output : extent;
}

// Requires that the output of a transposed convolution has a channel for each filter, and the
// height and width that follow from the input and the filter.
void NeedTransposedShape(const TransposeConv2DLayer& layer, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& out = report.out;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const NNPadding& padding = layer.padding;
  // GetTransposedExtent() gets the output's own extent as its last argument. It returns this extent
  // if it is valid, and otherwise the extent that the output should have.
  report.NeedOutputShape(
      {in[Dimensions::N],
       GetTransposedExtent(in[Dimensions::H], filter[Dimensions::H], layer.stride.height,
                           padding.top + padding.bottom, out[Dimensions::H]),
       GetTransposedExtent(in[Dimensions::W], filter[Dimensions::W], layer.stride.width,
                           padding.left + padding.right, out[Dimensions::W]),
       filter[kOutputChannels]});
}

// Returns the shape that the output of a pooling layer should have.
Dimensions GetPooledShape(const Pool2DBase& layer, const Shape& in) {
  // Without strides, one window covers the whole input.
  const NNSize& stride = layer.stride;
  if (stride == NNSize{0, 0}) return {in[Dimensions::N], 1, 1, in[Dimensions::C]};

  const NNPadding& padding = layer.padding;
  const NNSize& window = layer.filterShape;
  return {
      in[Dimensions::N],
      GetPooledExtent(in[Dimensions::H], padding.top, padding.bottom, window.height, stride.height),
      GetPooledExtent(in[Dimensions::W], padding.left, padding.right, window.width, stride.width),
      in[Dimensions::C]};
}

}  // namespace

// Decides whether the driver library can run a convolution. The functions that begin with "Need"
// reject the layer if it breaks their rule.
void NEONSupportChecker::Check(const Conv2DLayer& layer, LayerReport& report) {
  if (!CheckCommonConvolutionRules(layer, report)) return;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  report.Need(report.in[Dimensions::C] == filter[kInputChannels],
              "Input Channel and Filter Channel should be the same");
  report.Need(layer.GetInput(kBias)->shape[0] == filter[kOutputChannels], "Invalid Bias data size");
  NeedBiasType(layer.GetInput(kBias)->shape, report);
  NeedConvolvedShape(layer, filter[kOutputChannels], report);
  NeedDilation(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a depthwise convolution, which has one or several
// filters for each input channel. The functions that begin with "Need" reject the layer if it
// breaks their rule.
void NEONSupportChecker::Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  if (!CheckCommonConvolutionRules(layer, report)) return;
  const uint32_t inputChannels = report.in[Dimensions::C];
  const uint32_t filterChannels = layer.GetInput(kFilter)->shape[Dimensions::C];

  // The depth multiplier is the number of filters for each input channel: output channels / input
  // channels, rounded down. For 8 input channels and 17 output channels, it is 2. Then 16 output
  // channels are expected, and the layer is rejected.
  const uint32_t expectedChannels = inputChannels * GetDepthMultiplier(layer);
  report.Need(expectedChannels != 0 && expectedChannels == filterChannels, "Invalid Multiplier");
  report.Need(layer.GetInput(kBias)->shape[0] == filterChannels, "Invalid Bias data size");
  NeedBiasType(layer.GetInput(kBias)->shape, report);
  NeedConvolvedShape(layer, expectedChannels, report);
  NeedDilation(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a grouped convolution, in which each group of filters
// reads its own part of the input channels. The functions that begin with "Need" reject the layer
// if it breaks their rule.
void NEONSupportChecker::Check(const GroupConv2DLayer& layer, LayerReport& report) {
  if (!CheckCommonConvolutionRules(layer, report)) return;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  report.Need(filter[kOutputChannels] == layer.GetInput(kBias)->shape[0],
              "Weight[0](depth_out) should be the same as Bias[0]");
  NeedBiasType(layer.GetInput(kBias)->shape, report);
  report.Need(filter[kInputChannels] * layer.numGroups == report.in[Dimensions::C],
              "Weight[3](depth_group) * numGroup should be the same as input[3]");
  // This checks Weight[0](depth_out), although the text names Weight[3]. Texts of messages must
  // stay the same.
  report.Need(layer.numGroups != 0 && filter[kOutputChannels] % layer.numGroups == 0,
              "Weight[3](depth_group) should be divisible by numGroup");
  NeedConvolvedShape(layer, filter[kOutputChannels], report);
  NeedDilation(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a transposed convolution. The functions that begin
// with "Need" reject the layer if it breaks their rule.
void NEONSupportChecker::Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  if (!CheckCommonConvolutionRules(layer, report)) return;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  report.Need(report.in[Dimensions::C] == filter[kInputChannels],
              "Input Channel and Filter Channel should be the same");
  report.Need(layer.GetInput(kBias)->shape[0] == filter[kOutputChannels], "Invalid Bias data size");
  NeedBiasType(layer.GetInput(kBias)->shape, report);
  NeedTransposedShape(layer, report);
  report.NeedPerTensorScale(filter);
  NeedDilation(layer, report);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a fully connected layer. Its filter is a matrix with a
// row for each output. The functions that begin with "Need" reject the layer if it breaks their
// rule.
void NEONSupportChecker::Check(const FullyConnectedLayer& layer, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& out = report.out;
  const Shape& filter = layer.GetInput(kFilter)->shape;
  const Shape& bias = layer.GetInput(kBias)->shape;
  report.NeedType(out, kDataTypes);
  NeedConstantWeights(layer, report);
  report.NeedSameType();
  // The filter of a quantised layer can have another type than the input.
  if (!in.IsQuantized()) report.NeedSameType("Input and Filter", in, filter);
  if (!report.NeedSupportedRank({&in}) ||
      !report.Need(in.GetRank() >= 2, "Input Dimension should be at least 2D") ||
      !report.Need(filter.GetRank() == 2, "Fliter Dimension should be 2D") ||
      !report.Need(bias.GetRank() == 1, "Bias Dimension should be 1D") ||
      !report.Need(out.GetRank() == 2, "Output Dimension should be 2D")) {
    return;
  }
  const uint32_t outputCount = filter[0], inputCount = filter[1];
  report.Need(bias[0] == outputCount, "Invalid Bias data size");
  NeedBiasType(bias, report);

  // The layer treats its input as a matrix with `inputCount` columns. The output must have as many
  // rows as this matrix. For example, an input of 2x3x4 elements has 6 rows if `inputCount` is 4.
  const uint64_t size = in.GetNumElements64().value_or(0);
  if (!report.Need(inputCount != 0 && size % inputCount == 0,
                   "Input size should be divisible by filter channel size")) {
    return;
  }
  report.Need(out[0] == size / inputCount, "Output Shape[0] is not matched");
  report.Need(out[1] == outputCount, "Output Shape[1] is not matched");
  report.NeedPerTensorScale(filter);
  AskDriver(layer, report);
}

// Decides whether the driver library can run a pooling layer. The functions that begin with "Need"
// reject the layer if it breaks their rule.
void NEONSupportChecker::VisitPool2DBase(const Pool2DBase& layer) {
  const bool hasOperation = MakeOperation(layer).has_value();
  if (!hasOperation) {
    SupportChecker::VisitLayer(layer);  // rejects the layer
    return;
  }

  LayerReport report(*this, layer);
  if (!report.NeedKnownShapes()) return;
  // Unlike other pools, an average pool can't have half precision.
  const bool isAverage = layer.Is<AvgPool2DLayer>();
  report.NeedType(report.out, isAverage ? DataTypes(kFloat32OrQuantised) : DataTypes(kDataTypes));
  report.NeedSameType();
  if (!report.Need4D()) return;

  // If both strides are 0, the pool is global: one window covers the whole input. For all other
  // pools, both strides must be above 0.
  const NNSize& stride = layer.stride;
  const bool isGlobal = stride == NNSize{0, 0};
  if (!report.Need(isGlobal || (stride.width != 0 && stride.height != 0),
                   "Stride can only be zero when performing global pooling")) {
    return;
  }
  report.NeedOutputShape(GetPooledShape(layer, report.in));
  AskDriver(layer, report);
}

}  // namespace quiren::neon
