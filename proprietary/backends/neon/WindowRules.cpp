// The layers whose results follow from a window that moves over the input, or from matrices.

#include "proprietary/backends/neon/NEONSupportChecker.h"
#include "proprietary/backends/neon/Operations.h"

namespace quiren::neon {

using namespace qir;

namespace {

// Sizes wrap at 32 bits: what a window that doesn't fit gives matches no result.

uint32_t GetConvolvedSize(uint32_t in, uint32_t filter, uint32_t stride, uint32_t dilation,
                          uint32_t before, uint32_t after) {
  return (in + before + after - (dilation * (filter - 1) + 1)) / stride + 1;
}

// Leaves out a last window that would begin behind the picture.
uint32_t GetPooledSize(uint32_t in, uint32_t before, uint32_t after, uint32_t window,
                       uint32_t stride) {
  const uint32_t steps = (in + before + after - window) / stride;
  return steps * stride < in + before ? steps + 1 : steps;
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

// What all convolutions have in common. False when the rest can't be looked at.
bool CheckConvolution(const Conv2DBase& layer, LayerReport& report) {
  const Shape& filter = layer.GetInput(1)->shape;
  const Shape& bias = layer.GetInput(2)->shape;
  report.NeedType(report.out, kDataTypes);
  NeedConstantWeights(layer, report);
  report.NeedSameType();
  // Int8 filters have a scale each channel, however many channels there are.
  const bool takesInt8 = !layer.Is<TransposeConv2DLayer>() && report.out.IsQuantized();
  if (!takesInt8 || filter.type != DataType::Int8Symmetric) {
    if (!layer.Is<TransposeConv2DLayer>() && filter.IsPerChannelQuantized()) {
      report.NeedType(filter, DataType::Int8Symmetric);
    } else {
      report.NeedSameType("Filter and Output", filter, report.out);
    }
  }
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

void NeedConvolvedShape(const Conv2DBase& layer, uint32_t channels, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& filter = layer.GetInput(1)->shape;
  const NNPadding& padding = layer.padding;
  report.NeedOutputShape({in[0],
                          GetConvolvedSize(in[1], filter[1], layer.stride.height,
                                           layer.dilationRate.height, padding.top, padding.bottom),
                          GetConvolvedSize(in[2], filter[2], layer.stride.width,
                                           layer.dilationRate.width, padding.left, padding.right),
                          channels});
  NeedDilation(layer, report);
}

}  // namespace

void NEONSupportChecker::Check(const Conv2DLayer& layer, LayerReport& report) {
  if (!CheckConvolution(layer, report)) return;
  const Shape& filter = layer.GetInput(1)->shape;
  report.Need(report.in[3] == filter[3], "Input Channel and Filter Channel should be the same");
  report.Need(layer.GetInput(2)->shape[0] == filter[0], "Invalid Bias data size");
  NeedBiasType(layer.GetInput(2)->shape, report);
  NeedConvolvedShape(layer, filter[0], report);
  AskDriver(layer, report);
}

void NEONSupportChecker::Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  if (!CheckConvolution(layer, report)) return;
  const uint32_t channels = report.in[3], filterChannels = layer.GetInput(1)->shape[3];
  const uint32_t multiplied = channels != 0 ? report.out[3] / channels * channels : 0;
  report.Need(multiplied != 0 && multiplied == filterChannels, "Invalid Multiplier");
  report.Need(layer.GetInput(2)->shape[0] == filterChannels, "Invalid Bias data size");
  NeedBiasType(layer.GetInput(2)->shape, report);
  NeedConvolvedShape(layer, multiplied, report);
  AskDriver(layer, report);
}

void NEONSupportChecker::Check(const GroupConv2DLayer& layer, LayerReport& report) {
  if (!CheckConvolution(layer, report)) return;
  const Shape& filter = layer.GetInput(1)->shape;
  report.Need(filter[0] == layer.GetInput(2)->shape[0],
              "Weight[0](depth_out) should be the same as Bias[0]");
  NeedBiasType(layer.GetInput(2)->shape, report);
  report.Need(filter[3] * layer.numGroups == report.in[3],
              "Weight[3](depth_group) * numGroup should be the same as input[3]");
  report.Need(layer.numGroups != 0 && filter[0] % layer.numGroups == 0,
              "Weight[3](depth_group) should be divisible by numGroup");
  NeedConvolvedShape(layer, filter[0], report);
  AskDriver(layer, report);
}

void NEONSupportChecker::Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  if (!CheckConvolution(layer, report)) return;
  const Shape& in = report.in;
  const Shape& out = report.out;
  const Shape& filter = layer.GetInput(1)->shape;
  const NNPadding& padding = layer.padding;
  report.Need(in[3] == filter[3], "Input Channel and Filter Channel should be the same");
  report.Need(layer.GetInput(2)->shape[0] == filter[0], "Invalid Bias data size");
  NeedBiasType(layer.GetInput(2)->shape, report);
  // With an even filter some networks have one row, or column, more than the filter reaches.
  const auto expect = [&](uint32_t i, uint32_t stride, uint32_t before, uint32_t after) {
    const uint32_t size = (in[i] - 1) * stride + filter[i] - before - after;
    const bool mayHaveMore = filter[i] % 2 == 0 && out[i] == size + 1;
    return size + mayHaveMore;
  };
  report.NeedOutputShape({in[0], expect(1, layer.stride.height, padding.top, padding.bottom),
                          expect(2, layer.stride.width, padding.left, padding.right), filter[0]});
  report.NeedPerTensor(filter);
  NeedDilation(layer, report);
  AskDriver(layer, report);
}

void NEONSupportChecker::Check(const FullyConnectedLayer& layer, LayerReport& report) {
  const Shape& in = report.in;
  const Shape& out = report.out;
  const Shape& filter = layer.GetInput(1)->shape;
  const Shape& bias = layer.GetInput(2)->shape;
  report.NeedType(out, kDataTypes);
  NeedConstantWeights(layer, report);
  report.NeedSameType();
  if (!in.IsQuantized()) report.NeedSameType("Input and Filter", in, filter);
  if (!report.NeedRank({&in}) ||
      !report.Need(in.GetRank() >= 2, "Input Dimension should be at least 2D") ||
      !report.Need(filter.GetRank() == 2, "Fliter Dimension should be 2D") ||
      !report.Need(bias.GetRank() == 1, "Bias Dimension should be 1D") ||
      !report.Need(out.GetRank() == 2, "Output Dimension should be 2D")) {
    return;
  }
  report.Need(bias[0] == filter[0], "Invalid Bias data size");
  NeedBiasType(bias, report);
  const uint64_t size = in.GetNumElements64().value_or(0);
  if (!report.Need(filter[1] != 0 && size % filter[1] == 0,
                   "Input size should be divisible by filter channel size")) {
    return;
  }
  report.Need(out[0] == size / filter[1], "Output Shape[0] is not matched");
  report.Need(out[1] == filter[0], "Output Shape[1] is not matched");
  report.NeedPerTensor(filter);
  AskDriver(layer, report);
}

void NEONSupportChecker::VisitPool2DBase(const Pool2DBase& layer) {
  if (!MakeOperation(layer)) return SupportChecker::VisitLayer(layer);
  LayerReport report(*this, layer);
  if (!report.NeedKnownShapes()) return;
  const Shape& in = report.in;
  const auto& [top, right, bottom, left] = layer.padding;
  const NNSize &stride = layer.stride, &window = layer.filterShape;
  report.NeedType(report.out, layer.Is<AvgPool2DLayer>() ? DataTypes(kFloat32OrQuantised)
                                                         : DataTypes(kDataTypes));
  report.NeedSameType();
  if (!report.NeedPictures()) return;
  Dimensions expected{in[0], 1, 1, in[3]};
  if (stride != NNSize{0, 0}) {
    if (!report.Need(stride.width != 0 && stride.height != 0,
                     "Stride can only be zero when performing global pooling")) {
      return;
    }
    expected = {in[0], GetPooledSize(in[1], top, bottom, window.height, stride.height),
                GetPooledSize(in[2], left, right, window.width, stride.width), in[3]};
  }
  report.NeedOutputShape(expected);
  AskDriver(layer, report);
}

}  // namespace quiren::neon
