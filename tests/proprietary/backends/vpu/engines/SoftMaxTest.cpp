#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using qir::SoftMaxLayer;

// Returns the command for a softmax whose operand and result are both described by `type`.
test::VpuCommand PlanSoftMax(const std::string& type, uint32_t axis, float beta = 1,
                             const LocalMemory& memory = test::kVpuMemory) {
  const std::function<void(SoftMaxLayer&)> set = [=](SoftMaxLayer& layer) {
    layer.axis = axis, layer.beta = beta;
  };
  return test::PlanVpuCommand<SoftMaxLayer>(type + " -> " + type, set, memory);
}

// The record of an 8-bit softmax has the factor that turns elements into exponents of e.
TEST(VpuSoftMaxTest, RecordsHaveTheFactorOfTheInput) {
  const auto bytes = PlanSoftMax("u8a[1,4]*0.5", /*axis=*/1, /*beta=*/0.25).Get<SoftmaxParams>();
  EXPECT_EQ(bytes.axis, 1);  // the record counts axes from the last one, which is 1

  // The factor is the scale times beta, with 26 bits behind the point: 0.5 * 0.25 * 2^26 = 2^23. It
  // is stored as a fraction with 31 bits and a shift: 2^30 / 2^31 * 2^24.
  EXPECT_EQ(bytes.input_beta_multiplier, 1 << 30);
  EXPECT_EQ(bytes.input_beta_left_shift, 24);

  // The result is 0 for elements that lie more than 124 below the largest one. The limit is 31 / p,
  // where p = 0.25 is the next power of two above 0.5 * 0.25.
  EXPECT_EQ(bytes.diff_min, -124);

  // Half precision needs no such factor and limit.
  const auto halves = PlanSoftMax("f16[1,4]", /*axis=*/0).Get<SoftmaxParams>();
  EXPECT_EQ(halves.axis, 2);
  EXPECT_EQ(halves.elemSize, 2);
  EXPECT_EQ(halves.diff_min, 0);

  // A softmax can't go along the batch.
  EXPECT_EQ(PlanSoftMax("u8a[2,4,4,4]", /*axis=*/0).failure,
            "Softmax with invalid axis: 4. SoftMax: TileSetup fails.");
  // The factor 10^-8 * 2^26 is 0.67, but must be above 1.
  EXPECT_EQ(PlanSoftMax("u8a[4]*0.00000001", /*axis=*/0).failure,
            " kernelSetup : SoftMax failed re-quantization setup");
}

// Cuts an image with 8 rows, 16 columns and 32 channels. Of the 3264 bytes of the smaller bank,
// 1216 are for a table and in reserve. The other 2048 have room for two tiles with 1024 bytes each.
TEST(VpuSoftMaxTest, TilesKeepTheAxisWhole) {
  struct Case {
    uint32_t axis;  // 1 is the rows, 2 the columns, 3 the channels
    Dims3 tile;     // channels, columns, rows
  };
  const LocalMemory memory(3264, 4096, /*isContiguous=*/false);
  for (const Case& c : std::vector<Case>{{3, {32, 16, 2}}, {2, {32, 16, 2}}, {1, {32, 4, 8}}}) {
    const auto command = PlanSoftMax("u8a[1,8,16,32]", c.axis, /*beta=*/1, memory);
    EXPECT_EQ(command.failure, "");
    const auto params = command.Get<SoftmaxParams>();
    EXPECT_EQ(params.outTile, c.tile);
    EXPECT_EQ(params.doubleBuf, 1);
    EXPECT_EQ(params.memTileSize, 2 * 1024u + 1024);  // two tiles and the table
  }

  // These 4096 elements lie along the axis, so they can't be cut.
  EXPECT_THAT(PlanSoftMax("u8a[1,4096]", /*axis=*/1, /*beta=*/1, memory).failure,
              testing::HasSubstr("exceeds memory budget = 3264. SoftMax: TileSetup fails."));
}

// The DSP can compute the images of a batch as one larger image, which needs fewer tiles. The test
// has eight images with 16 rows, 4 columns and 8 channels.
TEST(VpuSoftMaxTest, JoinsTheImagesOfABatch) {
  // A softmax along the channels: the images lie side by side, with 8 * 4 columns.
  const auto alongChannels = PlanSoftMax("u8a[8,16,4,8]", /*axis=*/3).Get<SoftmaxParams>();
  EXPECT_EQ(alongChannels.input, (Dims3{8, 32, 16}));
  EXPECT_EQ(alongChannels.batch, 1u);
  EXPECT_EQ(alongChannels.doubleBuf, 0);

  // Along the columns, these can't be joined. So the images lie one below the other, with 8 * 16
  // rows.
  const auto alongColumns = PlanSoftMax("u8a[8,16,4,8]", /*axis=*/2).Get<SoftmaxParams>();
  EXPECT_EQ(alongColumns.input, (Dims3{8, 4, 128}));
  EXPECT_EQ(alongColumns.outTile, (Dims3{8, 4, 128}));

  // Along the rows, the images stay apart.
  const auto alongRows = PlanSoftMax("u8a[8,16,4,8]", /*axis=*/1).Get<SoftmaxParams>();
  EXPECT_EQ(alongRows.input, (Dims3{8, 4, 16}));
  EXPECT_EQ(alongRows.batchCount, 8);
}

}  // namespace
}  // namespace quiren::vpu
