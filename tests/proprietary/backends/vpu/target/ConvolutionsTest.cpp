#include <fmt/ranges.h>

#include <cmath>
#include <random>

#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Convolutions of every kind, with each of the DSP's kernels, with one tile and with many.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::ExpectVpuRuns;
using test::VpuLayer;

// The attributes of a convolution. The order is {width, height}, and {top, right, bottom, left} for
// the padding.
struct Window {
  NNSize stride = {1, 1};
  NNPadding padding = {};
  NNSize dilation = {1, 1};
  // The largest weight, as an integer. With large weights, sums can be too large for the fast
  // kernels.
  int range = 128;
  bool isPerChannel = false;
};

// Makes a convolution with random weights and biases. `image` and `result` have the extents {batch,
// height, width, channels}, and `filter` {output channels, height, width, input channels}. A
// depthwise filter has {1, height, width, channels}. The scale of the result is such that the
// numbers fill its range.
template <typename Layer>
VpuLayer Convolve(Dimensions image, Dimensions filter, Dimensions result,
                  const Window& window = {}) {
  constexpr float kScale = 0.1f, kFilterScale = 0.02f;
  const auto make = [=](GraphBuilder& builder) -> qir::Layer* {
    Context& context = builder.context;
    std::mt19937 random(5);
    const uint32_t channels = result.Back();
    const uint32_t weightCount = BasicShape(DataType::UInt8, filter).GetNumElements();
    const float taps = weightCount / static_cast<float>(channels);

    // The standard deviation of random 8-bit pixels is 74 steps. That of the result should be about
    // 50 steps.
    const float outputScale = kScale * kFilterScale * 74 * window.range * std::sqrt(taps / 3) / 50;

    Shape filterShape(DataType::UInt8Asymmetric, filter, kFilterScale, 120);
    Shape biasShape(DataType::Int32Symmetric, {channels}, kScale * kFilterScale);
    if (window.isPerChannel) {
      auto scales = context.AllocateArray<float>(channels);
      auto biasScales = context.AllocateArray<float>(channels);
      auto zeros = context.AllocateArray<int32_t>(channels);
      for (uint32_t i = 0; i < channels; ++i) {
        scales[i] = kFilterScale * (1 + i % 3 * 0.3f);
        biasScales[i] = kScale * scales[i];
        zeros[i] = 0;
      }
      filterShape = Shape(DataType::Int8Symmetric, filter, QuantInfo(scales, zeros));
      biasShape.quant = QuantInfo(biasScales, zeros);
    }
    std::vector<uint8_t> weights(weightCount);
    for (uint8_t& weight : weights) {
      const int step = std::uniform_int_distribution(-window.range, window.range - 1)(random);
      weight = window.isPerChannel ? step : std::clamp(step + 128, 0, 255);
    }
    std::vector<int32_t> biases(channels);
    for (int32_t& bias : biases) bias = std::uniform_int_distribution(-9999, 9999)(random);
    auto* layer = builder.Create<Layer>(
        {Shape(DataType::UInt8Asymmetric, result, outputScale, 128)},
        {context.CreateTensor(Shape(DataType::UInt8Asymmetric, image, kScale, 131)),
         context.CreateConstant<uint8_t>(filterShape, weights),
         context.CreateConstant<int32_t>(biasShape, biases)});
    if constexpr (requires { layer->padding; }) {
      layer->stride = window.stride;
      layer->padding = window.padding;
      layer->dilationRate = window.dilation;
    }
    layer->DeriveParameters();
    return layer;
  };
  return {fmt::format("{} {} with {}", GetLayerKindName(Layer::kKind), fmt::join(image, ","),
                      fmt::join(filter, ",")),
          make, /*steps=*/1.01f};  // the plain kernels round their sums
}

TEST(VpuConvolutionsTest, Conv2DGivesRightNumbers) {
  const NNPadding around = {1, 1, 1, 1};
  ExpectVpuRuns({
      Convolve<Conv2DLayer>({1, 8, 8, 16}, {70, 1, 1, 16}, {1, 8, 8, 70}),
      Convolve<Conv2DLayer>({2, 9, 7, 6}, {5, 3, 3, 6}, {2, 9, 7, 5}, {.padding = around}),
      Convolve<Conv2DLayer>({1, 9, 9, 3}, {8, 3, 3, 3}, {1, 4, 4, 8}, {.stride = {2, 2}}),
      Convolve<Conv2DLayer>({1, 33, 33, 3}, {64, 7, 7, 3}, {1, 17, 17, 64},
                            {.stride = {2, 2}, .padding = {3, 3, 3, 3}}),

      // These need several tiles. Their weights are so small that the fast kernels can compute the
      // sums.
      Convolve<Conv2DLayer>({1, 56, 56, 64}, {80, 3, 3, 64}, {1, 56, 56, 80},
                            {.padding = around, .range = 20}),
      Convolve<Conv2DLayer>({1, 16, 16, 256}, {70, 3, 3, 256}, {1, 14, 14, 70}, {.range = 20}),

      // The sums are too large for the fast kernels.
      Convolve<Conv2DLayer>({1, 10, 10, 200}, {66, 3, 3, 200}, {1, 8, 8, 66}),

      // The image has a single pixel. The DSP has a kernel that computes one pixel at a time.
      Convolve<Conv2DLayer>({1, 1, 1, 64}, {100, 1, 1, 64}, {1, 1, 1, 100}),

      // The window is narrower than the stride, so some columns aren't read.
      Convolve<Conv2DLayer>({1, 9, 9, 8}, {5, 5, 2, 8}, {1, 2, 2, 5}, {.stride = {4, 4}}),
  });
}

TEST(VpuConvolutionsTest, DepthwiseAndGroupedConvolutionsGiveRightNumbers) {
  const NNPadding around = {1, 1, 1, 1};
  ExpectVpuRuns({
      Convolve<DepthwiseConv2DLayer>({1, 9, 7, 5}, {1, 3, 3, 5}, {1, 9, 7, 5}, {.padding = around}),
      Convolve<DepthwiseConv2DLayer>({2, 60, 60, 70}, {1, 3, 3, 70}, {2, 30, 30, 70},
                                     {.stride = {2, 2}, .padding = {0, 1, 1, 0}}),
      Convolve<DepthwiseConv2DLayer>({1, 20, 20, 7}, {1, 3, 3, 7}, {1, 14, 14, 7},
                                     {.dilation = {3, 3}}),
      Convolve<DepthwiseConv2DLayer>({1, 60, 60, 70}, {1, 3, 3, 70}, {1, 56, 56, 70},
                                     {.dilation = {2, 2}}),

      // Two groups, and three: a filter has only the input channels of one group.
      Convolve<GroupConv2DLayer>({1, 9, 9, 12}, {10, 3, 3, 6}, {1, 7, 7, 10}),
      Convolve<GroupConv2DLayer>({1, 40, 40, 48}, {144, 3, 3, 16}, {1, 38, 38, 144}),
  });
}

// With a dilation of 2 or 3, a window of 3 x 3 pixels extends over 5 x 5 or 7 x 7 pixels. A filter
// can also have a scale for each channel.
TEST(VpuConvolutionsTest, DilationAndAScalePerChannelGiveRightNumbers) {
  ExpectVpuRuns({
      Convolve<Conv2DLayer>({1, 20, 20, 7}, {9, 3, 3, 7}, {1, 14, 14, 9}, {.dilation = {3, 3}}),
      Convolve<Conv2DLayer>({1, 33, 33, 64}, {70, 3, 3, 64}, {1, 29, 29, 70}, {.dilation = {2, 2}}),
      Convolve<Conv2DLayer>({1, 9, 9, 6}, {7, 3, 3, 6}, {1, 7, 7, 7}, {.isPerChannel = true}),
      Convolve<Conv2DLayer>({1, 9, 9, 6}, {7, 3, 3, 6}, {1, 5, 5, 7},
                            {.dilation = {2, 2}, .isPerChannel = true}),
      Convolve<DepthwiseConv2DLayer>({1, 9, 9, 6}, {1, 3, 3, 6}, {1, 7, 7, 6},
                                     {.isPerChannel = true}),
  });
}

// A transposed convolution enlarges the image. Along each axis, the result has (extent - 1) *
// stride + window - padding pixels.
TEST(VpuConvolutionsTest, TransposedConvolutionsGiveRightNumbers) {
  ExpectVpuRuns({
      Convolve<TransposeConv2DLayer>({1, 5, 4, 3}, {4, 2, 2, 3}, {1, 10, 8, 4}, {.stride = {2, 2}}),
      Convolve<TransposeConv2DLayer>({2, 5, 5, 6}, {5, 3, 3, 6}, {2, 9, 9, 5},
                                     {.stride = {2, 2}, .padding = {1, 1, 1, 1}}),
      Convolve<TransposeConv2DLayer>({1, 40, 40, 32}, {70, 5, 4, 32}, {1, 122, 80, 70},
                                     {.stride = {2, 3}, .padding = {0, 1, 0, 1}}),
  });
}

TEST(VpuConvolutionsTest, FullyConnectedLayersGiveRightNumbers) {
  ExpectVpuRuns({
      Convolve<FullyConnectedLayer>({1, 30}, {7, 30}, {1, 7}),
      Convolve<FullyConnectedLayer>({3, 600}, {130, 600}, {3, 130}),
  });
}

// Some of the DSP's kernels can only compute windows of certain extents, such as 3 x 3 pixels. The
// compiler chooses them for wide images, so this one has 70 columns.
TEST(VpuConvolutionsTest, KernelsForCertainWindowsGiveRightNumbers) {
  std::vector<VpuLayer> layers;
  for (const uint32_t channels : {3, 4}) {
    for (const uint32_t stride : {1, 2, 4}) {
      for (const auto& [width, height] : {NNSize{1, 1}, {1, 3}, {3, 1}, {3, 3}, {5, 5}, {7, 7}}) {
        const Dimensions result = {1, (9 - height) / stride + 1, (70 - width) / stride + 1, 8};
        layers.push_back(Convolve<Conv2DLayer>({1, 9, 70, channels}, {8, height, width, channels},
                                               result, {.stride = {stride, stride}}));
      }
    }
  }
  ExpectVpuRuns(layers);
}

// Makes a random convolution of the kind `Layer`, with a window of up to 5 x 5 pixels.
template <typename Layer>
VpuLayer MakeRandomConvolution(test::Dice& dice) {
  constexpr bool isTransposed = std::is_same_v<Layer, TransposeConv2DLayer>;
  constexpr bool isDepthwise = std::is_same_v<Layer, DepthwiseConv2DLayer>;
  constexpr bool isGrouped = std::is_same_v<Layer, GroupConv2DLayer>;

  const uint32_t groups = isGrouped ? dice.Roll(2, 4) : 1;
  // The channels of the image and of the result, for each group.
  const uint32_t inputs = dice.Roll(1, 70), outputs = isDepthwise ? inputs : dice.Roll(1, 70);
  const Dimensions image = {dice.Roll(1, 2), dice.Roll(1, 40), dice.Roll(1, 130), groups * inputs};

  const uint32_t height = dice.Roll(1, 5), width = dice.Roll(0, 1) ? height : dice.Roll(1, 5);
  const uint32_t stride = isTransposed ? dice.Roll(2, 3) : 1 << dice.Roll(0, 2);
  const uint32_t dilation = isTransposed || isGrouped || dice.Roll(0, 2) ? 1 : dice.Roll(2, 3);
  Window window{.stride = {stride, stride}, .dilation = {dilation, dilation}};
  window.isPerChannel = !isTransposed && !isGrouped && dice.Roll(0, 2) == 0;
  const uint32_t rows = dice.Roll(0, (height - 1) / 2), columns = dice.Roll(0, (width - 1) / 2);
  window.padding = {rows, columns, rows, columns};

  // Returns the extent of the result along an axis, or 0 if the window is larger than the image.
  const auto getResultExtent = [&](uint32_t extent, uint32_t taps, uint32_t padding) {
    if (isTransposed) return (extent - 1) * stride + taps - 2 * padding;
    const uint32_t reach = dilation * (taps - 1) + 1, whole = extent + 2 * padding;
    return whole < reach ? 0 : (whole - reach) / stride + 1;
  };
  const Dimensions result = {image[0], getResultExtent(image[1], height, rows),
                             getResultExtent(image[2], width, columns), groups * outputs};
  if (result.GetNumElements() == 0) return MakeRandomConvolution<Layer>(dice);  // try another one
  return Convolve<Layer>(image, {isDepthwise ? 1 : groups * outputs, height, width, inputs}, result,
                         window);
}

constexpr test::RandomVpuLayer kKinds[] = {
    {"Conv2D", MakeRandomConvolution<Conv2DLayer>},
    {"DepthwiseConv2D", MakeRandomConvolution<DepthwiseConv2DLayer>},
    {"GroupConv2D", MakeRandomConvolution<GroupConv2DLayer>},
    {"TransposeConv2D", MakeRandomConvolution<TransposeConv2DLayer>},
};

class VpuRandomConvolutionsTest : public testing::TestWithParam<test::RandomVpuLayer> {};

// Makes random convolutions of one kind, as RandomVpuLayer::ExpectRuns() explains.
TEST_P(VpuRandomConvolutionsTest, SupportedLayersGiveRightNumbers) { GetParam().ExpectRuns(); }

INSTANTIATE_TEST_SUITE_P(, VpuRandomConvolutionsTest, testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace quiren::vpu
