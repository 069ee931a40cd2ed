#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

struct Window {
  NNSize size, stride;
  NNPadding padding;
};

// Returns the command for a pool with this window. `text` has the types of its operand and result.
template <typename Layer>
test::VpuCommand PlanPool(const std::string& text, const Window& window,
                          const LocalMemory& memory = test::kVpuMemory) {
  const std::function<void(Layer&)> set = [&](Layer& layer) {
    layer.filterShape = window.size, layer.stride = window.stride, layer.padding = window.padding;
  };
  return PlanVpuCommand<Layer>(text, set, memory);
}

TEST(VpuPoolingTest, RecordsHaveTheStrideAndOffsetsOfWindows) {
  struct Case {
    std::string text;
    Window window;
    // The stride, and the column and the row of the first window's middle.
    std::vector<int> expected;
  };
  const std::string pixel = "u8a[1,7,7,4] -> u8a[1,1,1,4]";
  for (const Case& c : std::vector<Case>{
           {"u8a[1,7,7,4] -> u8a[1,7,7,4]", {{3, 3}, {1, 1}, {1, 1, 1, 1}}, {1, 0, 0}},
           {"u8a[1,7,7,4] -> u8a[1,5,5,4]", {{3, 3}, {1, 1}, {}}, {1, 1, 1}},
           // Sound is an image with a single column. With a stride of 1, the DSP would ignore the
           // padding.
           {"u8a[1,4,1,4] -> u8a[1,1,1,4]", {{1, 4}, {1, 6}, {.top = 1}}, {6, 0, 1}},
           // One window covers the whole image, so its stride doesn't matter. If it is above 2, the
           // record has the stride 1 and no offsets.
           {pixel, {{7, 7}, {7, 7}, {}}, {1, 0, 0}},
           {pixel, {{7, 7}, {700, 700}, {}}, {1, 0, 0}},
           {pixel, {{7, 7}, {2, 2}, {}}, {2, 3, 3}},
           // With padding, the window doesn't cover the whole image.
           {pixel, {{7, 7}, {7, 7}, {.top = 1}}, {7, 3, 2}}}) {
    const auto command = PlanPool<AvgPool2DLayer>(c.text, c.window);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<PoolParams>();
    EXPECT_THAT((std::vector<int>{params.stride, params.offsetX, params.offsetY}),
                testing::ElementsAreArray(c.expected))
        << c.text;
  }
  // For a maximum, the record always has the layer's stride, and 700 is too large for this field.
  EXPECT_EQ(PlanPool<MaxPool2DLayer>(pixel, {{7, 7}, {700, 700}, {}}).failure,
            "Pooling: window, stride or padding is too large");
}

TEST(VpuPoolingTest, ResultsWithAnotherScaleAreRescaled) {
  const auto command =
      PlanPool<MaxPool2DLayer>("u8a[1,8,8,4]*0.5+1 -> u8a[1,4,4,4]*0.25+2", {{2, 2}, {2, 2}, {}});
  const auto params = command.Get<PoolParams>();
  EXPECT_EQ(params.qFlag, 1);
  // The factor is 0.5 / 0.25 * 2^-20, because the DSP first shifts elements to the left by 20 bits.
  // It is stored as 2^30 * 2^-31, shifted to the right by 18 bits.
  EXPECT_EQ(params.multiplierOut, 1 << 30);
  EXPECT_EQ(params.shiftOut, 18);
  // This scale is so small that the factor would be above 1.
  EXPECT_EQ(
      PlanPool<MaxPool2DLayer>("u8a[1,8,8,4]*0.5 -> u8a[1,4,4,4]*0.0000001", {{2, 2}, {2, 2}, {}})
          .failure,
      " kernelSetup : pooling failed re-quantization setup");
}

// The pixels that a tile's windows cover must fit into the larger bank, and its result into the
// smaller one. Each needs two buffers.
TEST(VpuPoolingTest, TilesFitBothBanks) {
  const Window window{{3, 3}, {1, 1}, {1, 1, 1, 1}};
  const std::string text = "u8a[1,16,16,16] -> u8a[1,16,16,16]";
  const auto plan = [&](uint32_t smaller, uint32_t larger) {
    const auto command = PlanPool<AvgPool2DLayer>(
        text, window, LocalMemory(larger, smaller, /*isContiguous=*/false));
    EXPECT_EQ(command.failure, "");
    return command.Get<PoolParams>();
  };
  // With the padding, the windows cover 18 x 18 pixels with 16 channels. The larger bank also keeps
  // 128 bytes free.
  constexpr uint32_t kCovered = 2 * 16 * 18 * 18, kResult = 2 * 16 * 16 * 16;
  const auto whole = plan(kResult, kCovered + 128);
  EXPECT_EQ(whole.tile, (Dims3{16, 16, 16}));
  EXPECT_EQ(whole.memInpTile, kCovered);
  EXPECT_EQ(whole.largeInd, 0);  // the index of the larger bank

  // If either bank has a byte less, a tile has a row less.
  EXPECT_EQ(plan(kResult, kCovered + 127).tile, (Dims3{16, 16, 15}));
  EXPECT_EQ(plan(kResult - 1, kCovered + 128).tile, (Dims3{16, 16, 15}));

  // Not even two buffers for a single pixel fit.
  EXPECT_EQ(
      PlanPool<AvgPool2DLayer>(text, window, LocalMemory(64, 64, /*isContiguous=*/false)).failure,
      "Pooling: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
