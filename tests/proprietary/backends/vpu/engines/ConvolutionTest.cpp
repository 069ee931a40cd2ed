#include <gmock/gmock.h>

#include <optional>

#include "proprietary/backends/vpu/engines/Convolution.h"
#include "proprietary/backends/vpu/engines/ConvolutionData.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using testing::ElementsAre;

// The command of a convolution, and its filter and bias as the DSP reads them. In the graph, the
// weights count up from 100 to 159 again and again, and the biases from 1000. The filter's zero
// point is 120, and that of the image is 3.
template <typename Layer>
struct Planned {
  // Plans the command of a convolution:
  //
  //   image, result  extents without the batch: "rows,columns,channels"
  //   filterExtents  {channels of the result, rows, columns, channels of the image}, or for a
  //                  depthwise convolution {1, rows, columns, channels}
  //   channels       the number of channels of the result
  //   set            changes the parameters of the layer, such as its stride, which is 1 by default
  //   kernel         replaces the kernel that was chosen. The filter then has the layout for this
  //                  kernel, and for tiles of 64 channels.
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
    std::string image;             // rows, columns, channels
    std::vector<uint32_t> filter;  // channels of the result, rows, columns, channels of the image
    std::string result;            // rows, columns, channels
    uint32_t stride;
    ConvKernel kernel;  // the program of the DSP that is expected
    Dims3 tile;         // the expected channels, columns and rows of a tile
  };
  for (const Case& c : std::vector<Case>{
           // The whole result fits in one tile.
           {"8,8,16", {70, 1, 1, 16}, "8,8,70", 1, ConvKernel::kSharedRows, {70, 8, 8}},
           // These results are too large for one tile. The kernel and the tile with the fewest
           // estimated cycles are chosen.
           {"58,58,64", {64, 3, 3, 64}, "56,56,64", 1, ConvKernel::kSharedRows, {64, 56, 3}},
           {"16,16,256", {256, 3, 3, 256}, "14,14,256", 1, ConvKernel::kWideTiles, {64, 14, 2}},
           // kFirstLayer is for images with three channels and a stride of 2.
           {"9,9,3", {8, 3, 3, 3}, "4,4,8", 2, ConvKernel::kFirstLayer, {8, 4, 4}},
           // kSharedRows computes four pixels at a time. Beside the weights, the memory has room
           // for 12 pixels, but not for 16.
           {"16,46,439", {30, 3, 3, 439}, "14,44,30", 1, ConvKernel::kSharedRows, {30, 12, 1}},
           // kSharedRows, kWideTiles and kGeneral can't compute a result with a single pixel, and
           // k1x1 isn't used for so many channels.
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

// In the graph, the weights of a channel lie one after the other, except in depthwise convolutions.
// Most kernels of the DSP read them in another order, and as signed numbers, which are 128 less.
TEST(VpuConvolutionTest, EachKernelHasItsFilterLayout) {
  using Conv = Planned<qir::Conv2DLayer>;

  // kWideTiles reads the first weight of 64 channels, then their second weight, and so on. So the
  // 70 channels, with 16 weights each, take two tiles. The second one has six channels, and zeros
  // in place of the other 58.
  const Conv wide("8,8,16", {70, 1, 1, 16}, "8,8,70", /*channels=*/70, /*set=*/{},
                  ConvKernel::kWideTiles);
  ASSERT_EQ(wide.filter.size(), 2 * 16 * 64);
  EXPECT_EQ(wide.filter[1], 116 - 128);   // the first weight of channel 1
  EXPECT_EQ(wide.filter[64], 101 - 128);  // the second weight of channel 0
  const auto second = wide.filter.begin() + 16 * 64;
  EXPECT_EQ(*second, 100 + 64 * 16 % 60 - 128);  // the first weight of channel 64
  EXPECT_NE(second[5], 0);
  EXPECT_THAT(std::vector(second + 6, second + 64), testing::Each(0));

  // For a pixel x and a weight w, whose zero points are 3 and 120, the product should be
  // (x - 3) * (w - 120). The DSP computes (x - 128) * (w - 128) + 8 * x. What is missing is
  // w * (128 - 3) + 120 * 3 - 128 * 128, which doesn't depend on x. For all 16 weights of a channel
  // together, it is added to the bias.
  const int sum = 16 * 100 + 120;  // of the weights 100 to 115
  EXPECT_EQ(wide.bias[0], 1000 + sum * (128 - 3) + (120 * 3 - 16384) * 16);

  // kSharedRows reads the first two of every four weights, and then the other two of every four.
  // The six weights, 100 to 105, are filled up with zeros to eight.
  const Conv shared("8,8,6", {1, 1, 1, 6}, "8,8,1", /*channels=*/1, /*set=*/{},
                    ConvKernel::kSharedRows);
  EXPECT_THAT(shared.filter, ElementsAre(-28, -27, -24, -23, -26, -25, 0, 0));

  // k3x3 reads all weights for the first channel of the image, then all for the second one. It
  // doesn't subtract 128 from the pixels, so only 3 * (120 - w) is missing for each weight w.
  const Conv planes("8,8,2", {1, 1, 3, 2}, "8,6,1", /*channels=*/1, /*set=*/{}, ConvKernel::k3x3);
  EXPECT_THAT(planes.filter, ElementsAre(-28, -26, -24, -27, -25, -23));
  EXPECT_EQ(planes.bias[0], 1000 + (6 * 120 - (6 * 100 + 15)) * 3);

  // Depthwise convolutions read the weights in the order of the graph, and unsigned: the first
  // weight of each channel, then the second one. Zeros fill up the three channels to 64.
  const Planned<qir::DepthwiseConv2DLayer> depthwise("8,8,3", {1, 1, 2, 3}, "8,7,3",
                                                     /*channels=*/3);
  ASSERT_EQ(depthwise.filter.size(), 2 * 64);
  EXPECT_EQ(depthwise.filter[2], 102);
  EXPECT_EQ(depthwise.filter[3], 0);
  EXPECT_EQ(depthwise.filter[64], 103);

  // Dilated convolutions read a weight of both channels of the result, 100 and 104, then the next
  // one for the same channel of the image, 102 and 106. Those for the other channel follow.
  const Conv dilated("8,8,2", {2, 1, 2, 2}, "8,6,2", /*channels=*/2,
                     [](auto& layer) { layer.dilationRate = {2, 2}; });
  EXPECT_EQ(dilated.record.opType, OpType::DICONV2D);
  EXPECT_THAT(dilated.filter, ElementsAre(100, 104, 102, 106, 101, 105, 103, 107));
}

// The DSP reads the window of a transposed convolution turned by 180 degrees. Behind the weights
// lie numbers that correct the sums for the image's zero point.
TEST(VpuConvolutionTest, TransposedFiltersAreTurnedAround) {
  // In the graph, the weights of the 2 x 2 window are 100, 101, 102 and 103.
  const Planned<qir::TransposeConv2DLayer> planned("2,2,1", {1, 2, 2, 1}, "4,4,1", /*channels=*/1,
                                                   [](auto& layer) { layer.stride = {2, 2}; });
  EXPECT_EQ(planned.failure, "");
  ASSERT_EQ(planned.filter.size(), 4 + 4 * 4);  // 4 weights, and 4 corrections of 4 bytes

  // The DSP reads signed weights, which are 128 less.
  EXPECT_THAT(std::vector(planned.filter.begin(), planned.filter.begin() + 4),
              ElementsAre(-25, -26, -27, -28));

  // With a stride of 2, each pixel of the result depends on only one of the four weights. So there
  // is a correction for each weight w. It is 3 * (120 - w), since the image's zero point is 3, and
  // that of the filter 120.
  std::array<int32_t, 4> corrections;
  std::memcpy(corrections.data(), &planned.filter[4], sizeof corrections);
  EXPECT_THAT(corrections, ElementsAre(60, 57, 54, 51));
}

// With so large an image, trying all tiles would take an hour.
TEST(VpuConvolutionTest, TilesOfLargeTransposedConvolutionsAreFoundQuickly) {
  const Planned<qir::TransposeConv2DLayer> planned("16000,16000,2", {8, 2, 2, 2}, "32000,32000,8",
                                                   /*channels=*/8,
                                                   [](auto& layer) { layer.stride = {2, 2}; });
  EXPECT_EQ(planned.failure, "");
  // The tile that was found leaves only 112 bytes of the memory free.
  EXPECT_EQ(planned.record.Get<DeconvParams>().tile, (Dims3{8, 84, 116}));
}

// The fast kernels add up in 24 bits, so they can't be used if sums could be larger.
TEST(VpuConvolutionTest, LargeSumsNeedTheGeneralKernel) {
  // Returns the kernel for a 1 x 1 convolution of an image with `depth` channels. All weights are
  // stored as 0. For the DSP, that is -128, the weight with the largest absolute value.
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

  // Pixels also have absolute values of up to 128. So a sum can reach 128 * 128 * depth, which must
  // be below 2^23 to fit in 24 bits with its sign. For 512 channels, it is exactly 2^23.
  EXPECT_NE(getKernel(511), ConvKernel::kGeneral);
  EXPECT_EQ(getKernel(512), ConvKernel::kGeneral);
}

TEST(VpuConvolutionTest, ConvolutionsWithoutATileAreRefused) {
  // Returns the message for a convolution whose padding is as large as its dilation. `image` and
  // `result` are "rows,columns,channels", and `filter` is {channels of the result, rows, columns,
  // channels of the image}.
  const auto refuse = [](const char* image, std::vector<uint32_t> filter, const char* result,
                         uint32_t dilation) {
    return Planned<qir::Conv2DLayer>(image, filter, result, filter[0],
                                     [&](auto& layer) {
                                       layer.dilationRate = {dilation, dilation};
                                       layer.padding = {dilation, dilation, dilation, dilation};
                                     })
        .failure;
  };

  // The DSP's memory has 205488 bytes. With a dilation of 12, a window covers 25 x 25 pixels. So
  // even a tile of one pixel needs 25 * 25 * 320 = 200000 bytes of the image, and two buffers for
  // them.
  EXPECT_EQ(refuse("33,33,320", {256, 3, 3, 320}, "33,33,256", /*dilation=*/12),
            "Dilated Conv2D: TileSetup fails.");

  // The bias of all channels must fit, whatever the tile. It has 52000 * 4 = 208000 bytes.
  EXPECT_EQ(refuse("1,1,1", {52000, 1, 1, 1}, "1,1,52000", /*dilation=*/1),
            "Conv2D/FullyConnected: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
