#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using qir::SoftMaxLayer;

test::VpuCommand PlanSoftMax(const std::string& type, uint32_t axis, float beta = 1,
                             const LocalMemory& memory = test::kVpuMemory) {
  const std::function<void(SoftMaxLayer&)> set = [=](SoftMaxLayer& layer) {
    layer.axis = axis, layer.beta = beta;
  };
  return test::PlanVpuCommand<SoftMaxLayer>(type + " -> " + type, set, memory);
}

TEST(VpuSoftMaxTest, RecordsHaveTheFactorOfTheInput) {
  const auto bytes = PlanSoftMax("u8a[1,4]*0.5", 1, 0.25).Get<SoftmaxParams>();
  EXPECT_EQ(bytes.axis, 1);
  EXPECT_EQ(bytes.input_beta_multiplier, 1 << 30);  // 2^23
  EXPECT_EQ(bytes.input_beta_left_shift, 24);
  EXPECT_EQ(bytes.diff_min, -124);
  const auto halves = PlanSoftMax("f16[1,4]", 0).Get<SoftmaxParams>();
  EXPECT_EQ(halves.axis, 2);
  EXPECT_EQ(halves.elemSize, 2);
  EXPECT_EQ(halves.diff_min, 0);
  EXPECT_EQ(PlanSoftMax("u8a[2,4,4,4]", 0).failure,
            "Softmax with invalid axis: 4. SoftMax: TileSetup fails.");
  EXPECT_EQ(PlanSoftMax("u8a[4]*0.00000001", 0).failure,
            " kernelSetup : SoftMax failed re-quantization setup");
}

// The bank has 1216 bytes for a table and in reserve, and 2048 bytes for tiles.
TEST(VpuSoftMaxTest, TilesKeepTheAxisWhole) {
  struct Case {
    uint32_t axis;
    Dims3 tile;
  };
  const LocalMemory memory(3264, 4096, false);
  for (const Case& c : std::vector<Case>{{3, {32, 16, 2}}, {2, {32, 16, 2}}, {1, {32, 4, 8}}}) {
    const auto command = PlanSoftMax("u8a[1,8,16,32]", c.axis, 1, memory);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<SoftmaxParams>();
    EXPECT_EQ(params.outTile, c.tile);
    EXPECT_EQ(params.doubleBuf, 1);
    EXPECT_EQ(params.memTileSize, 2 * 1024u + 1024);
  }
  EXPECT_THAT(PlanSoftMax("u8a[1,4096]", 1, 1, memory).failure,
              testing::HasSubstr("exceeds memory budget = 3264. SoftMax: TileSetup fails."));
}

// Eight images of 16 rows, side by side where no axis stands in the way, else one below the other.
TEST(VpuSoftMaxTest, JoinsTheImagesOfABatch) {
  const auto alongChannels = PlanSoftMax("u8a[8,16,4,8]", 3).Get<SoftmaxParams>();
  EXPECT_EQ(alongChannels.input, (Dims3{8, 32, 16}));
  EXPECT_EQ(alongChannels.batch, 1u);
  EXPECT_EQ(alongChannels.doubleBuf, 0);
  const auto alongColumns = PlanSoftMax("u8a[8,16,4,8]", 2).Get<SoftmaxParams>();
  EXPECT_EQ(alongColumns.input, (Dims3{8, 4, 128}));
  EXPECT_EQ(alongColumns.outTile, (Dims3{8, 4, 128}));
  const auto alongRows = PlanSoftMax("u8a[8,16,4,8]", 1).Get<SoftmaxParams>();
  EXPECT_EQ(alongRows.input, (Dims3{8, 4, 16}));
  EXPECT_EQ(alongRows.batchCount, 8);
}

}  // namespace
}  // namespace quiren::vpu
