#include <gmock/gmock.h>

#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::GetVpuReasons;

// The reason against a stride of a convolution without dilation.
constexpr char kUnsupportedStride[] =
    "stride.width == 1 || stride.width == 2 || stride.width == 4 stride should be 1 or 2 or 4\n";

// Returns a function that gives a layer this stride and this dilation.
template <typename Layer>
std::function<void(Layer&)> SetStride(NNSize stride, NNSize dilation = {1, 1}) {
  return [=](Layer& layer) { layer.stride = stride, layer.dilationRate = dilation; };
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstDepthwiseConvolutions) {
  const auto getReasons = [](const std::string& filter, NNSize stride, NNSize dilation) {
    return GetVpuReasons<DepthwiseConv2DLayer>(
        "u8a[1,40,40,2] " + filter + " i32s{1,2} -> u8a[1,8,8,2]",
        SetStride<DepthwiseConv2DLayer>(stride, dilation));
  };
  const std::string filter = "u8a[1,1,2,2]{1,2,3,4}";
  EXPECT_EQ(getReasons(filter, {1, 1}, {1, 1}), "");

  // Without dilation, the stride must be 1, 2 or 4. With one, it can also be 3.
  EXPECT_EQ(getReasons(filter, {3, 3}, {1, 1}), kUnsupportedStride);
  EXPECT_EQ(getReasons(filter, {3, 3}, {2, 2}), "");

  EXPECT_EQ(getReasons(filter, {2, 1}, {1, 1}), "stride.width == stride.height invalid stride\n");
  EXPECT_EQ(getReasons(filter, {1, 1}, {2, 3}),
            "dilation.width == dilation.height invalid dilation rate\n");

  // The dilation can be at most 36. Without one, the filter can have at most 16 rows and columns.
  EXPECT_EQ(getReasons(filter, {1, 1}, {37, 37}), "dilation width (37)\n");
  EXPECT_EQ(getReasons("u8a[1,17,1,2]", {1, 1}, {1, 1}),
            "!qir.HasDynamicWeight() Unsupport dynamic weight for DepthwiseConv2D.\n"
            "filter height (17)\n");

  // Here, the layer computes two channels from one. The DSP can only compute one from each.
  EXPECT_EQ(GetVpuReasons<DepthwiseConv2DLayer>(
                "u8a[1,8,8,1] u8a[1,1,1,2]{1,2} i32s{1,2} -> u8a[1,8,8,2]",
                SetStride<DepthwiseConv2DLayer>({1, 1})),
            "depth multiplier (2)\n");
}

// The DSP's command has one stride for both axes. If a pool has a single window along one axis, the
// stride along that axis isn't used, and can be any number.
TEST(VpuConvolutionRulesTest, PoolsOfRowsMayHaveAnyStrideAcrossThem) {
  // `window` has the width and the height of the pool's windows. They lie side by side, so the
  // stride is the same.
  const auto getReasons = [](const char* text, NNSize window) {
    return GetVpuReasons<AvgPool2DLayer>(
        text, [=](AvgPool2DLayer& layer) { layer.filterShape = layer.stride = window; });
  };
  EXPECT_EQ(getReasons("u8a[1,40,8,4] -> u8a[1,1,8,4]", {1, 40}), "");
  EXPECT_EQ(getReasons("u8a[1,8,40,4] -> u8a[1,8,1,4]", {40, 1}), "");

  // Along the axis with several windows, the stride of an average pool can be at most 8.
  EXPECT_EQ(getReasons("u8a[1,1,18,4] -> u8a[1,1,2,4]", {9, 1}), "stride width (9)\n");
  // This pool has several windows along both axes, so it needs the same stride along both.
  EXPECT_EQ(getReasons("u8a[1,2,8,4] -> u8a[1,2,4,4]", {2, 1}),
            "stride.width == stride.height invalid stride\n");
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstGroupedConvolutions) {
  EXPECT_EQ(GetVpuReasons<GroupConv2DLayer>(
                "u8a[1,8,8,4] u8a[2,1,1,2]{1,2,3,4} i32s{1,2} -> u8a[1,8,8,2]",
                SetStride<GroupConv2DLayer>({1, 1})),
            "");
  EXPECT_EQ(GetVpuReasons<GroupConv2DLayer>(
                "u8a[1,8,8,4] u8a[2,1,1,2]{1,2,3,4} i32s{1,2} -> u8a[1,8,8,2]",
                SetStride<GroupConv2DLayer>({1, 1}, /*dilation=*/{2, 2})),
            "!qir.IsDilated() cannot be dliated\n");
}

TEST(VpuConvolutionRulesTest, ReasonsAgainstFullyConnectedLayers) {
  // The operands are the input, the weights and the bias. The weights needn't be constant, but if
  // they are, the bias must be constant, too.
  EXPECT_EQ(GetVpuReasons<FullyConnectedLayer>("u8a[2,3] u8a[2,3] i32s[2] -> u8a[2,2]"), "");
  EXPECT_EQ(
      GetVpuReasons<FullyConnectedLayer>("u8a[2,3] u8a[2,3]{1,2,3,4,5,6} i32s[2] -> u8a[2,2]"),
      "qir.GetConstBias() bias should be constant when weight is constant\n");

  // Half precision needs a DSP with an FPU.
  EXPECT_EQ(GetVpuReasons<FullyConnectedLayer>("f16[2,3] f16[2,3] f16[2] -> f16[2,2]"),
            "unsupported data type: Float16\nunsupported data type: Float16\n"
            "unsupported data type: Float16\n");
}

// A transposed convolution adds a window to its result for each pixel of the operand. The windows
// can cover more pixels than the result has. The padding tells how many of them are dropped at each
// side, but the DSP always drops half on each side.
TEST(VpuConvolutionRulesTest, ReasonsAgainstTransposedConvolutions) {
  const auto getReasons = [](NNSize stride, NNPadding padding) {
    return GetVpuReasons<TransposeConv2DLayer>(
        "u8a[1,2,2,1] u8a[1,4,4,1]{1,2,3,4,5,6,7,8,9,1,2,3,4,5,6,7} i32s{1} -> u8a[1,4,4,1]",
        [=](TransposeConv2DLayer& layer) {
          layer.stride = stride, layer.dilationRate = {1, 1}, layer.padding = padding;
        });
  };

  // Two windows of 4 pixels with the stride 2 cover 6 pixels, but the result has 4. So the padding
  // must be 1 on each side.
  EXPECT_EQ(getReasons({2, 2}, {1, 1, 1, 1}), "");
  EXPECT_EQ(getReasons({2, 2}, {.top = 0, .right = 0, .bottom = 2, .left = 2}),
            "ConvEngine: the padding should be the same on both sides\n");

  // The stride must be at least 2.
  EXPECT_EQ(getReasons({1, 1}, {1, 1, 1, 1}), "stride width (1)\nstride height (1)\n");
}

}  // namespace
}  // namespace quiren::vpu
