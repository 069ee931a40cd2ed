#include <gmock/gmock.h>

#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::GetVpuReasons;

constexpr char kStride[] =
    "stride.width == 1 || stride.width == 2 || stride.width == 4 stride should be 1 or 2 or 4\n";

template <typename Layer>
std::function<void(Layer&)> Walk(NNSize stride, NNSize dilation = {1, 1}) {
  return [=](Layer& layer) { layer.stride = stride, layer.dilationRate = dilation; };
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstDepthwiseConvolutions) {
  const auto getReasons = [](const std::string& filter, NNSize stride, NNSize dilation) {
    return GetVpuReasons<DepthwiseConv2DLayer>(
        "u8a[1,40,40,2] " + filter + " i32s{1,2} -> u8a[1,8,8,2]",
        Walk<DepthwiseConv2DLayer>(stride, dilation));
  };
  const std::string window = "u8a[1,1,2,2]{1,2,3,4}";
  EXPECT_EQ(getReasons(window, {1, 1}, {1, 1}), "");
  EXPECT_EQ(getReasons(window, {3, 3}, {1, 1}), kStride);
  EXPECT_EQ(getReasons(window, {3, 3}, {2, 2}), "");
  EXPECT_EQ(getReasons(window, {2, 1}, {1, 1}), "stride.width == stride.height invalid stride\n");
  EXPECT_EQ(getReasons(window, {1, 1}, {2, 3}),
            "dilation.width == dilation.height invalid dilation rate\n");
  EXPECT_EQ(getReasons(window, {1, 1}, {37, 37}), "dilation width (37)\n");
  EXPECT_EQ(getReasons("u8a[1,17,1,2]", {1, 1}, {1, 1}),
            "!qir.HasDynamicWeight() Unsupport dynamic weight for DepthwiseConv2D.\n"
            "filter height (17)\n");
  EXPECT_EQ(GetVpuReasons<DepthwiseConv2DLayer>(
                "u8a[1,8,8,1] u8a[1,1,1,2]{1,2} i32s{1,2} -> u8a[1,8,8,2]",
                Walk<DepthwiseConv2DLayer>({1, 1})),
            "depth multiplier (2)\n");
}

// These pools have one window along one of the axes, so the stride along that axis isn't used.
TEST(VpuConvolutionRulesTest, PoolsOfRowsMayHaveAnyStrideAcrossThem) {
  const auto getReasons = [](const char* text, NNSize window) {
    return GetVpuReasons<AvgPool2DLayer>(
        text, [=](AvgPool2DLayer& layer) { layer.filterShape = layer.stride = window; });
  };
  EXPECT_EQ(getReasons("u8a[1,40,8,4] -> u8a[1,1,8,4]", {1, 40}), "");
  EXPECT_EQ(getReasons("u8a[1,8,40,4] -> u8a[1,8,1,4]", {40, 1}), "");
  EXPECT_EQ(getReasons("u8a[1,1,18,4] -> u8a[1,1,2,4]", {9, 1}), "stride width (9)\n");
  EXPECT_EQ(getReasons("u8a[1,2,8,4] -> u8a[1,2,4,4]", {2, 1}),
            "stride.width == stride.height invalid stride\n");
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstGroupedConvolutions) {
  EXPECT_EQ(GetVpuReasons<GroupConv2DLayer>(
                "u8a[1,8,8,4] u8a[2,1,1,2]{1,2,3,4} i32s{1,2} -> u8a[1,8,8,2]",
                Walk<GroupConv2DLayer>({1, 1})),
            "");
  EXPECT_EQ(GetVpuReasons<GroupConv2DLayer>(
                "u8a[1,8,8,4] u8a[2,1,1,2]{1,2,3,4} i32s{1,2} -> u8a[1,8,8,2]",
                Walk<GroupConv2DLayer>({1, 1}, {2, 2})),
            "!qir.IsDilated() cannot be dliated\n");
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstFullyConnectedLayers) {
  EXPECT_EQ(GetVpuReasons<FullyConnectedLayer>("u8a[2,3] u8a[2,3] i32s[2] -> u8a[2,2]"), "");
  EXPECT_EQ(
      GetVpuReasons<FullyConnectedLayer>("u8a[2,3] u8a[2,3]{1,2,3,4,5,6} i32s[2] -> u8a[2,2]"),
      "qir.GetConstBias() bias should be constant when weight is constant\n");
  EXPECT_EQ(GetVpuReasons<FullyConnectedLayer>("f16[2,3] f16[2,3] f16[2] -> f16[2,2]"),
            "unsupported data type: Float16\nunsupported data type: Float16\n"
            "unsupported data type: Float16\n");
}

// The command has no field for the padding. The DSP takes half of what the windows cover beyond the
// result for each side.
TEST(VpuConvolutionRulesTest, ReasonsAgainstTransposedConvolutions) {
  const auto getReasons = [](NNSize stride, NNPadding padding) {
    return GetVpuReasons<TransposeConv2DLayer>(
        "u8a[1,2,2,1] u8a[1,4,4,1]{1,2,3,4,5,6,7,8,9,1,2,3,4,5,6,7} i32s{1} -> u8a[1,4,4,1]",
        [=](TransposeConv2DLayer& layer) {
          layer.stride = stride, layer.dilationRate = {1, 1}, layer.padding = padding;
        });
  };
  EXPECT_EQ(getReasons({2, 2}, {1, 1, 1, 1}), "");
  EXPECT_EQ(getReasons({2, 2}, {0, 0, 2, 2}),
            "ConvEngine: the padding should be the same on both sides\n");
  EXPECT_EQ(getReasons({1, 1}, {1, 1, 1, 1}), "stride width (1)\nstride height (1)\n");
}

}  // namespace
}  // namespace quiren::vpu
