#include "proprietary/backends/vpu/support/Rules.h"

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

}  // namespace quiren::vpu
