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
    std::vector<int> expected;  // stride and offsets
  };
  const std::string pixel = "u8a[1,7,7,4] -> u8a[1,1,1,4]";
  for (const Case& c : std::vector<Case>{
           {"u8a[1,7,7,4] -> u8a[1,7,7,4]", {{3, 3}, {1, 1}, {1, 1, 1, 1}}, {1, 0, 0}},
           {"u8a[1,7,7,4] -> u8a[1,5,5,4]", {{3, 3}, {1, 1}, {}}, {1, 1, 1}},
           // Sound is an image with a single column. With a stride of 1, the DSP would ignore the
           // padding.
           {"u8a[1,4,1,4] -> u8a[1,1,1,4]", {{1, 4}, {1, 6}, {.top = 1}}, {6, 0, 1}},
           // One window covers the whole image.
           {pixel, {{7, 7}, {7, 7}, {}}, {1, 0, 0}},
           {pixel, {{7, 7}, {700, 700}, {}}, {1, 0, 0}},
           {pixel, {{7, 7}, {2, 2}, {}}, {2, 3, 3}},
           {pixel, {{7, 7}, {7, 7}, {.top = 1}}, {7, 3, 2}}}) {
    const auto command = PlanPool<AvgPool2DLayer>(c.text, c.window);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<PoolParams>();
    EXPECT_THAT((std::vector<int>{params.stride, params.offsetX, params.offsetY}),
                testing::ElementsAreArray(c.expected))
        << c.text;
  }
  EXPECT_EQ(PlanPool<MaxPool2DLayer>(pixel, {{7, 7}, {700, 700}, {}}).failure,
            "Pooling: window, stride or padding is too large");
}

TEST(VpuPoolingTest, ResultsWithAnotherScaleAreRescaled) {
  const auto command =
      PlanPool<MaxPool2DLayer>("u8a[1,8,8,4]*0.5+1 -> u8a[1,4,4,4]*0.25+2", {{2, 2}, {2, 2}, {}});
  const auto params = command.Get<PoolParams>();
  EXPECT_EQ(params.qFlag, 1);
  EXPECT_EQ(params.multiplierOut, 1 << 30);  // 2^-19
  EXPECT_EQ(params.shiftOut, 18);
  EXPECT_EQ(
      PlanPool<MaxPool2DLayer>("u8a[1,8,8,4]*0.5 -> u8a[1,4,4,4]*0.0000001", {{2, 2}, {2, 2}, {}})
          .failure,
      " kernelSetup : pooling failed re-quantization setup");
}

// What windows cover must fit the larger bank, results the smaller one.
TEST(VpuPoolingTest, TilesFitBothBanks) {
  const Window window{{3, 3}, {1, 1}, {1, 1, 1, 1}};
  const std::string text = "u8a[1,16,16,16] -> u8a[1,16,16,16]";
  const auto plan = [&](uint32_t smaller, uint32_t larger) {
    const auto command =
        PlanPool<AvgPool2DLayer>(text, window, LocalMemory(larger, smaller, false));
    EXPECT_EQ(command.failure, "");
    return command.Get<PoolParams>();
  };
  const auto whole = plan(8192, 10496);  // 2 * 16 * 18 * 18, and 128
  EXPECT_EQ(whole.tile, (Dims3{16, 16, 16}));
  EXPECT_EQ(whole.memInpTile, 10368u);
  EXPECT_EQ(whole.largeInd, 0);
  EXPECT_EQ(plan(8192, 10495).tile, (Dims3{16, 16, 15}));
  EXPECT_EQ(plan(8191, 10496).tile, (Dims3{16, 16, 15}));
  EXPECT_EQ(PlanPool<AvgPool2DLayer>(text, window, LocalMemory(64, 64, false)).failure,
            "Pooling: TileSetup fails.");
}

}  // namespace
}  // namespace quiren::vpu
