#include "proprietary/backends/vpu/PoolStride.h"
#include "proprietary/backends/vpu/support/Rules.h"
#include "qir/LayerQueries.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr char kSquareStride[] = "stride.width == stride.height invalid stride";

void CheckPictures(LayerReport& report) {
  report.Need(report.GetInput().GetRank() == 4,
              "qir.GetInput()->GetShape().GetRank() == 4 Input rank must be 4D.");
  report.Need(report.GetOutput().GetRank() == 4,
              "qir.GetResult(0)->GetShape().GetRank() == 4 Output rank must be 4D.");
}

// `name` is that of the kind, without "Layer".
void CheckConstants(LayerReport& report, const char* name) {
  report.Need(!report.layer.HasDynamicWeight(),
              "!qir.HasDynamicWeight() Unsupport dynamic weight for {}.", name);
  report.Need(report.layer.GetConstBias(), "qir.GetConstBias() bias should be constant");
}

void CheckWindow(const Conv2DBase& layer, LayerReport& report) {
  const auto [strideWidth, strideHeight] = layer.stride;
  const auto [dilationWidth, dilationHeight] = layer.dilationRate;
  const Dimensions filter = NormalizeTo4D(report.GetInput(1));
  const bool isDilated = dilationWidth != 1 || dilationHeight != 1;
  report.Need(strideWidth == strideHeight, kSquareStride);
  if (isDilated) {
    report.NeedInRange("stride width", strideWidth, 1u, 4u);
  } else {
    report.Need(strideWidth == 1 || strideWidth == 2 || strideWidth == 4,
                "stride.width == 1 || stride.width == 2 || stride.width == 4 "
                "stride should be 1 or 2 or 4");
  }
  const uint32_t largest = isDilated ? 8 : 16;
  report.NeedInRange("filter width", filter[2], 1u, largest);
  report.NeedInRange("filter height", filter[1], 1u, largest);
  if (!isDilated) return;
  report.Need(dilationWidth == dilationHeight,
              "dilation.width == dilation.height invalid dilation rate");
  report.NeedInRange("dilation width", dilationWidth, 1u, 36u);
}

// Answers whether there is no dilation.
bool CheckNeitherDilatedNorPerChannel(const Conv2DBase& layer, LayerReport& report) {
  report.Need(report.GetOutput().IsQuantized() && !layer.UsePerChannelQuant(),
              "qir.IsQuantized() && !qir.UsePerChannelQuant() ");
  return report.Need(layer.dilationRate == NNSize{1, 1}, "!qir.IsDilated() cannot be dliated");
}

// The DSP has no room for zero points of single channels.
void CheckPerChannelFilter(LayerReport& report) {
  if (!report.layer.UsePerChannelQuant()) return;
  const Shape& filter = report.GetInput(1);
  report.NeedType(filter, {DataType::Int8Symmetric, DataType::Int8Asymmetric});
  if (filter.type == DataType::Int8Asymmetric) {
    report.NeedInRange("filter zeropoint", filter.GetZeroPoint(), 0, 0);
  }
}

}  // namespace

void Check(const Conv2DLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput(), &report.GetInput(1)});
  CheckPictures(report);
  CheckConstants(report, "Conv2D");
  CheckWindow(layer, report);
  CheckPerChannelFilter(report);
}

void Check(const DepthwiseConv2DLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput(), &report.GetInput(1)});
  CheckConstants(report, "DepthwiseConv2D");
  CheckPictures(report);
  CheckWindow(layer, report);
  CheckPerChannelFilter(report);
  const auto multiplier = static_cast<int32_t>(GetDepthMultiplier(layer));
  report.NeedInRange("depth multiplier", multiplier, 1, 1);
}

void Check(const GroupConv2DLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput(), &report.GetInput(1)});
  CheckConstants(report, "GroupConv2D");
  CheckPictures(report);
  if (CheckNeitherDilatedNorPerChannel(layer, report)) CheckWindow(layer, report);
}

void Check(const TransposeConv2DLayer& layer, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput(), &report.GetInput(1)});
  CheckConstants(report, "TransposeConv2D");
  CheckPictures(report);
  CheckNeitherDilatedNorPerChannel(layer, report);
  report.NeedInRange("stride width", layer.stride.width, 2u, ~0u);
  report.NeedInRange("stride height", layer.stride.height, 2u, ~0u);
}

void Check(const FullyConnectedLayer& layer, LayerReport& report) {
  report.NeedBytesOrHalves({&report.GetInput(), &report.GetOutput(), &report.GetInput(1)});
  report.Need(layer.HasDynamicWeight() || layer.GetConstBias(),
              "qir.GetConstBias() bias should be constant when weight is constant");
}

namespace {

void CheckPool(const Pool2DBase& layer, uint32_t largestWindow, LayerReport& report) {
  report.NeedBytes({&report.GetInput(), &report.GetOutput()});
  CheckPictures(report);
  const Dimensions output = NormalizeTo4D(report.GetOutput());
  report.Need(layer.stride.width == layer.stride.height || output[1] == 1 || output[2] == 1,
              kSquareStride);
  report.NeedInRange("stride width", GetPoolStride(layer), 1u, ~0u);
  report.NeedInRange("filter width", layer.filterShape.width, 1u, largestWindow);
  report.NeedInRange("filter height", layer.filterShape.height, 1u, largestWindow);
}

}  // namespace

void Check(const AvgPool2DLayer& layer, LayerReport& report) {
  CheckPool(layer, 128, report);
  const Dimensions input = NormalizeTo4D(report.GetInput());
  const bool isGlobal = input[2] == layer.filterShape.width && input[1] == layer.filterShape.height;
  if (!isGlobal) report.NeedInRange("stride width", GetPoolStride(layer), 0u, 8u);
}

void Check(const MaxPool2DLayer& layer, LayerReport& report) { CheckPool(layer, 16, report); }

}  // namespace quiren::vpu
