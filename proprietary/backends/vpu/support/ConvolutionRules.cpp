#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kFilter = 1;     // the index of this operand
constexpr uint32_t kNoLimit = ~0u;  // as the upper limit of NeedInRange()

constexpr char kSquareStride[] = "stride.width == stride.height invalid stride";

void CheckRanks(LayerReport& report) {
  report.Need(report.GetInput().GetRank() == 4,
              "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.");
  report.Need(report.GetOutput().GetRank() == 4,
              "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.");
}

// Checks that filter and bias are constants. `name` is the layer's name in messages.
void CheckConstants(LayerReport& report, const char* name) {
  report.Need(!report.layer.HasDynamicWeight(),
              "!qir.HasDynamicWeight() Unsupport dynamic weight for {}.", name);
  report.Need(report.layer.GetConstBias(), "qir.GetConstBias() bias should be constant");
}

// Checks whether the DSP supports the stride, the window (the extents of the filter) and the
// dilation of a convolution, and adds the reasons to `report` if it doesn't. The limits for stride
// and window depend on whether there is a dilation.
void CheckWindow(const Conv2DBase& layer, LayerReport& report) {
  const auto [strideWidth, strideHeight] = layer.stride;
  const auto [dilationWidth, dilationHeight] = layer.dilationRate;
  const Dimensions filter = NormalizeTo4D(report.GetInput(kFilter));  // N, H, W, C
  const bool isDilated = dilationWidth != 1 || dilationHeight != 1;

  report.Need(strideWidth == strideHeight, kSquareStride);
  if (isDilated) {
    report.NeedInRange("stride width", strideWidth, 1u, 4u);
  } else {
    report.Need(strideWidth == 1 || strideWidth == 2 || strideWidth == 4,
                "stride.width == 1 || stride.width == 2 || stride.width == 4 "
                "stride should be 1 or 2 or 4");
  }

  const uint32_t maxWindow = isDilated ? 8 : 16;
  report.NeedInRange("filter width", filter[2], 1u, maxWindow);
  report.NeedInRange("filter height", filter[1], 1u, maxWindow);

  if (!isDilated) return;
  report.Need(dilationWidth == dilationHeight,
              "dilation.width == dilation.height invalid dilation rate");
  report.NeedInRange("dilation width", dilationWidth, 1u, 36u);
}

// Checks that the result is quantised, that the filter has a single scale, and that the layer has
// no dilation. Only the last check decides what the function returns: false if there is a dilation.
bool CheckNotDilatedOrPerChannel(const Conv2DBase& layer, LayerReport& report) {
  report.Need(report.GetOutput().IsQuantized() && !layer.UsePerChannelQuant(),
              "qir.IsQuantized() && !qir.UsePerChannelQuant() ");
  return report.Need(layer.dilationRate == NNSize{1, 1}, "!qir.IsDilated() cannot be dliated");
}

// Checks a filter with a scale for each channel. Its zero points have to be 0, because the DSP's
// command can't hold a zero point for each channel.
void CheckPerChannelFilter(LayerReport& report) {
  if (!report.layer.UsePerChannelQuant()) return;
  const Shape& filter = report.GetInput(kFilter);
  report.NeedType(filter, {DataType::Int8Symmetric, DataType::Int8Asymmetric});
  if (filter.type == DataType::Int8Asymmetric) {
    report.NeedInRange("filter zeropoint", filter.GetZeroPoint(), 0, 0);
  }
}

}  // namespace

void Check(const Conv2DLayer& layer, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput(), &report.GetInput(kFilter)});
  CheckRanks(report);
  CheckConstants(report, "Conv2D");
  CheckWindow(layer, report);
  CheckPerChannelFilter(report);
}

// Adds to `report` why the DSP can't compute the layer, if it can't. A depthwise convolution
// computes each channel of the result from a single channel of the image. The depth multiplier
// tells how many it computes from each: the DSP supports only one.
void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput(), &report.GetInput(kFilter)});
  CheckConstants(report, "DepthwiseConv2D");
  CheckRanks(report);
  CheckWindow(layer, report);
  CheckPerChannelFilter(report);
  const auto multiplier = static_cast<int32_t>(GetDepthMultiplier(layer));
  report.NeedInRange("depth multiplier", multiplier, 1, 1);
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput(), &report.GetInput(kFilter)});
  CheckConstants(report, "GroupConv2D");
  CheckRanks(report);
  if (CheckNotDilatedOrPerChannel(layer, report)) CheckWindow(layer, report);
}

void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput(), &report.GetInput(kFilter)});
  CheckConstants(report, "TransposeConv2D");
  CheckRanks(report);
  CheckNotDilatedOrPerChannel(layer, report);
  report.NeedInRange("stride width", layer.stride.width, 2u, kNoLimit);
  report.NeedInRange("stride height", layer.stride.height, 2u, kNoLimit);
}

void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  report.Need8BitOrFloat16({&report.GetInput(), &report.GetOutput(), &report.GetInput(kFilter)});
  report.Need(layer.HasDynamicWeight() || layer.GetConstBias(),
              "qir.GetConstBias() bias should be constant when weight is constant");
  // The DSP reads the bias in the type of the input.
  const Constant* bias = layer.GetConstBias();
  report.Need(
      !bias || !IsFloat(report.GetInput().type) || bias->shape.type == report.GetInput().type,
      "bias should have the type of the input");
}

namespace {

// Checks the rules that apply to average pools and to max pools. `maxWindow` is the limit for the
// width and the height of the pool's window.
void CheckPool(const Pool2DBase& layer, uint32_t maxWindow, LayerReport& report) {
  report.Need8Bit({&report.GetInput(), &report.GetOutput()});
  CheckRanks(report);
  const Dimensions output = NormalizeTo4D(report.GetOutput());
  report.Need(layer.stride.width == layer.stride.height || output[1] == 1 || output[2] == 1,
              kSquareStride);
  report.NeedInRange("stride width", GetPoolStride(layer), 1u, kNoLimit);
  report.NeedInRange("filter width", layer.filterShape.width, 1u, maxWindow);
  report.NeedInRange("filter height", layer.filterShape.height, 1u, maxWindow);
}

}  // namespace

void Check(const AvgPool2DLayer& layer, LayerReport& report) {
  CheckPool(layer, /*maxWindow=*/128, report);
  const Dimensions input = NormalizeTo4D(report.GetInput());
  // A window that is as large as the image normally doesn't move, so its stride has no limit.
  const bool isGlobal = input[2] == layer.filterShape.width && input[1] == layer.filterShape.height;
  if (!isGlobal) report.NeedInRange("stride width", GetPoolStride(layer), 0u, 8u);
}

void Check(const MaxPool2DLayer& layer, LayerReport& report) {
  CheckPool(layer, /*maxWindow=*/16, report);
}

}  // namespace quiren::vpu
