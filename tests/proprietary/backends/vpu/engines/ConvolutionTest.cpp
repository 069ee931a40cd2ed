#include <gmock/gmock.h>

#include <optional>

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "proprietary/backends/vpu/engines/ConvolutionData.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using testing::ElementsAre;

// The command of a convolution, and what the DSP reads of its filter and bias. Weights count up
// from 100 to 159 again and again, biases from 1000; the filter's zero point is 120, the image's 3.
template <typename Layer>
struct Planned {
  // Extents are without batch; the filter as the graph has it. `kernel` takes the place of the one
  // that was chosen.
  Planned(const std::string& image, std::vector<uint32_t> filterExtents, const std::string& result,
          uint32_t channels, const std::function<void(Layer&)>& set = {},
          std::optional<ConvKernel> kernel = {}) {
    qir::Context context;
    qir::GraphBuilder builder(*context.GetModule().AddGraph());
    const auto makeConstant = [&](const qir::Shape& shape, uint32_t first, uint32_t period) {
      std::vector<uint32_t> values(shape.GetNumElements());
      for (size_t i = 0; i < values.size(); ++i) values[i] = first + i % period;
      return test::MakeConstant(context, shape, values);
    };
    const qir::Dimensions dims(filterExtents);
    const auto tensors =
        test::ParseTensors(context, fmt::format("u8a[1,{}]*0.1+3 u8a[1,{}]", image, result));
    Layer& layer = *builder.Create<Layer>(
        {tensors[1]->shape},
        {tensors[0], makeConstant({qir::DataType::UInt8Asymmetric, dims, 0.5f, 120}, 100, 60),
         makeConstant({qir::DataType::Int32Symmetric, {channels}, 0.05f}, 1000, channels)});
    layer.stride = layer.dilationRate = {1, 1};
    if (set) set(layer);
    layer.DeriveParameters();
    failure = PlanCommand(layer, test::kVpuMemory, record);
    if (!failure.empty()) return;
    if (kernel) {
      auto params = record.Get<ConvParams>();
      params.flags = ToFlags(*kernel);
      params.tile.d = 64;
      record.Set(params);
    }
    const ConvData data(layer, ConvShape(layer), record);
    filter.resize(data.filterSize, -1);
    data.fillFilter(reinterpret_cast<uint8_t*>(filter.data()), filter.size());
    if (!data.fillBias) return;
    bias.resize(channels);
    data.fillBias(reinterpret_cast<uint8_t*>(bias.data()), bias.size() * sizeof(int32_t));
  }

  CommandRecord record;
  Failure failure;
  std::vector<int8_t> filter;
  std::vector<int32_t> bias;
};

ConvKernel GetKernelOf(const CommandRecord& record) {
  return GetKernel(record.Get<ConvParams>().flags);
}

TEST(VpuConvolutionTest, KernelAndTileDependOnTheExtents) {
  struct Case {
    std::string image;
    std::vector<uint32_t> filter;
    std::string result;
    uint32_t stride;
    ConvKernel kernel;
    Dims3 tile;
  };
  for (const Case& c : std::vector<Case>{
           // The whole result fits in one tile.
           {"8,8,16", {70, 1, 1, 16}, "8,8,70", 1, ConvKernel::kSharedRows, {70, 8, 8}},
           {"58,58,64", {64, 3, 3, 64}, "56,56,64", 1, ConvKernel::kSharedRows, {64, 56, 3}},
           {"16,16,256", {256, 3, 3, 256}, "14,14,256", 1, ConvKernel::kWideTiles, {64, 14, 2}},
           {"9,9,3", {8, 3, 3, 3}, "4,4,8", 2, ConvKernel::kFirstLayer, {8, 4, 4}},
           // Three rows of the image for each of the result leave room for no more columns.
           {"16,46,439", {30, 3, 3, 439}, "14,44,30", 1, ConvKernel::kSharedRows, {30, 12, 1}},
           // The fast kernels don't compute single pixels.
           {"1,1,64", {100, 1, 1, 64}, "1,1,100", 1, ConvKernel::kPixel, {100, 1, 1}}}) {
    const Planned<qir::Conv2DLayer> planned(
        c.image, c.filter, c.result, c.filter[0],
        [&](qir::Conv2DLayer& layer) { layer.stride = {c.stride, c.stride}; });
    EXPECT_EQ(planned.failure, "") << c.image;
    EXPECT_EQ(planned.record.opType, OpType::CONV2D);
    EXPECT_EQ(GetKernelOf(planned.record), c.kernel) << c.image;
    EXPECT_EQ(planned.record.Get<ConvParams>().tile, c.tile) << c.image;
  }
}

// In the graph, the weights of a channel lie one after the other. Each kernel of the DSP wants them
// in another order.
TEST(VpuConvolutionTest, EachKernelHasItsFilterLayout) {
  using Conv = Planned<qir::Conv2DLayer>;
  const Conv wide("8,8,16", {70, 1, 1, 16}, "8,8,70", 70, {}, ConvKernel::kWideTiles);
  ASSERT_EQ(wide.filter.size(), 2 * 16 * 64);
  const auto second = wide.filter.begin() + 16 * 64;  // tile: six channels, and 58 zeros
  EXPECT_EQ(wide.filter[1], 116 - 128);
  EXPECT_EQ(wide.filter[64], 101 - 128);
  EXPECT_EQ(*second, 100 + 64 * 16 % 60 - 128);
  EXPECT_NE(second[5], 0);
  EXPECT_THAT(std::vector(second + 6, second + 64), testing::Each(0));
  // Sums of (x - 128) * (w - 128) + 8 * x and this are those of (x - 3) * (w - 120).
  const int sum = 16 * 100 + 120;
  EXPECT_EQ(wide.bias[0], 1000 + sum * (128 - 3) + (120 * 3 - 16384) * 16);

  const Conv shared("8,8,6", {1, 1, 1, 6}, "8,8,1", 1, {}, ConvKernel::kSharedRows);
  EXPECT_THAT(shared.filter, ElementsAre(-28, -27, -24, -23, -26, -25, 0, 0));

  const Conv planes("8,8,2", {1, 1, 3, 2}, "8,6,1", 1, {}, ConvKernel::k3x3);
  EXPECT_THAT(planes.filter, ElementsAre(-28, -26, -24, -27, -25, -23));
  EXPECT_EQ(planes.bias[0], 1000 + (6 * 120 - (6 * 100 + 15)) * 3);

  const Planned<qir::DepthwiseConv2DLayer> depthwise("8,8,3", {1, 1, 2, 3}, "8,7,3", 3);
  ASSERT_EQ(depthwise.filter.size(), 2 * 64);
  EXPECT_EQ(depthwise.filter[2], 102);
  EXPECT_EQ(depthwise.filter[3], 0);
  EXPECT_EQ(depthwise.filter[64], 103);

  const Conv dilated("8,8,2", {2, 1, 2, 2}, "8,6,2", 2,
                     [](auto& layer) { layer.dilationRate = {2, 2}; });
  EXPECT_EQ(dilated.record.opType, OpType::DICONV2D);
  EXPECT_THAT(dilated.filter, ElementsAre(100, 104, 102, 106, 101, 105, 103, 107));
}

// The window is turned around. With a stride of 2, each pixel of the result depends on one of the
// four weights only.
TEST(VpuConvolutionTest, TransposedFiltersAreTurnedAround) {
  const Planned<qir::TransposeConv2DLayer> planned("2,2,1", {1, 2, 2, 1}, "4,4,1", 1,
                                                   [](auto& layer) { layer.stride = {2, 2}; });
  EXPECT_EQ(planned.failure, "");
  ASSERT_EQ(planned.filter.size(), 4 + 4 * 4);
  EXPECT_THAT(std::vector(planned.filter.begin(), planned.filter.begin() + 4),
              ElementsAre(-25, -26, -27, -28));
  std::array<int32_t, 4> corrections;
  std::memcpy(corrections.data(), &planned.filter[4], sizeof corrections);
  EXPECT_THAT(corrections, ElementsAre(60, 57, 54, 51));
}

// With so large an image, trying all tiles would take an hour.
TEST(VpuConvolutionTest, TilesOfLargeTransposedConvolutionsAreFoundQuickly) {
  const Planned<qir::TransposeConv2DLayer> planned("16000,16000,2", {8, 2, 2, 2}, "32000,32000,8",
                                                   8, [](auto& layer) { layer.stride = {2, 2}; });
  EXPECT_EQ(planned.failure, "");
  // The tile that was found leaves only 112 bytes of the memory free.
  EXPECT_EQ(planned.record.Get<DeconvParams>().tile, (Dims3{8, 84, 116}));
}

// The fast kernels add up in 24 bits, so they can't be used if sums could be larger.
TEST(VpuConvolutionTest, LargeSumsNeedTheGeneralKernel) {
  const auto getKernel = [](uint32_t depth) {
    qir::Context context;
    qir::GraphBuilder builder(*context.GetModule().AddGraph());
    const auto makeType = [](const qir::Dimensions& dims) {
      return qir::Shape(qir::DataType::UInt8Asymmetric, dims, 0.001f, 128);
    };
    qir::Tensor* x = context.CreateTensor(makeType({1, 4, 4, depth}));
    qir::Tensor* largest = context.CreateFilledConstant(makeType({8, 1, 1, depth}), 0);
    qir::Tensor* bias =
        context.CreateFilledConstant({qir::DataType::Int32Symmetric, {8}, 0.000001f}, 0);
    const auto* layer = builder.Create<qir::Conv2DLayer>(makeType({1, 4, 4, 8}), {x, largest, bias},
                                                         NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
    CommandRecord record;
    EXPECT_EQ(PlanCommand(*layer, test::kVpuMemory, record), "");
    return GetKernelOf(record);
  };
  // 128 * 128 * 511 is below 2^23, and the next is not.
  EXPECT_NE(getKernel(511), ConvKernel::kGeneral);
  EXPECT_EQ(getKernel(512), ConvKernel::kGeneral);
}

TEST(VpuConvolutionTest, ConvolutionsWithoutATileAreRefused) {
  const auto refuse = [](const char* image, std::vector<uint32_t> filter, const char* result,
                         uint32_t dilation) {
    return Planned<qir::Conv2DLayer>(image, filter, result, filter[0],
                                     [&](auto& layer) {
                                       layer.dilationRate = {dilation, dilation};
                                       layer.padding = {dilation, dilation, dilation, dilation};
                                     })
        .failure;
  };
  EXPECT_EQ(refuse("33,33,320", {256, 3, 3, 320}, "33,33,256", 12),
            "Dilated Conv2D: TileSetup fails.");
  EXPECT_EQ(refuse("1,1,1", {52000, 1, 1, 1}, "1,1,52000", 1),
            "Conv2D/FullyConnected: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
