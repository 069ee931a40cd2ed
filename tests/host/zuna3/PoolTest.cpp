// Pools, resizes, and the storing of results on the simulator of ZUNA 3.0, with results that are
// computed by hand.

#include "tests/host/zuna3/Commands.h"

namespace quiren::host::zuna3 {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

std::vector<float> Pool(const Fields& fields, const Tensor& input,
                        const Registers& registers = {}) {
  return zuna3::Pool(Commands(fields), registers, input).values;
}

TEST(Zuna3Pool, IgnoresThePartOfAWindowOutsideOfTheImage) {
  // Windows of 3 columns with a stride of 2. The first and the last one reach beyond the edge.
  const Fields windows = {{POOL_CFG::size_w, 3},         {POOL_CFG::size_h, 1},
                          {POOL_CFG::stride_w, 2},       {POOL_CFG::stride_h, 1},
                          {POOL_CFG::pad_left, 1},       {POOL_CFG::pad_right, 1},
                          {POOL_CFG::pool_zero_point, 1}};
  const Tensor halves = MakeTensor(kHalf, {1, 1, 5, 1}, {1, 2, 3, 4, 5});
  const Tensor integers = MakeTensor(kInt8, {1, 1, 5, 1}, {-7, -5, -3, -2, -1});
  EXPECT_THAT(Pool(windows + Fields{{POOL_CFG::func, PoolFunction::kAverage}}, halves),
              ElementsAre(1.5, 3, 4.5));
  EXPECT_THAT(Pool(windows + Fields{{POOL_CFG::func, PoolFunction::kAverage}}, integers),
              ElementsAre(-6, -3, -2));
  EXPECT_THAT(Pool(windows + Fields{{POOL_CFG::func, PoolFunction::kLargest}}, integers),
              ElementsAre(-5, -2, -1));
  EXPECT_THAT(Pool(windows + Fields{{POOL_CFG::func, PoolFunction::kSmallest}}, integers),
              ElementsAre(-7, -5, -2));
  // Without padding on the right, only two windows fit.
  EXPECT_THAT(
      Pool(windows + Fields{{POOL_CFG::func, PoolFunction::kLargest}, {POOL_CFG::pad_right, 0}},
           halves),
      ElementsAre(2, 4));
}

TEST(Zuna3Pool, CanCoverTheWholeImage) {
  // The field holds the upper bits of 2^36, divided by the number of pixels, which is 2.
  const Fields whole = {{POOL_CFG::global, 1}, {POOL_CFG::pool_recip_35_32, 8}};
  const auto run = [&](PoolFunction function, float a, float b) {
    return Pool(whole + Fields{{POOL_CFG::func, function}},
                MakeTensor(kHalf, {1, 2, 1, 1}, {a, b}))[0];
  };
  EXPECT_EQ(run(PoolFunction::kAverage, 1, 4), 2.5);
  EXPECT_EQ(run(PoolFunction::kRootMeanSquare, 1, 7), 5);
  EXPECT_EQ(run(PoolFunction::kLargest, 1, 7), 7);
  EXPECT_EQ(run(PoolFunction::kReciprocalSum, 1, 7), 0.125);
  EXPECT_EQ(run(PoolFunction::kReciprocalRootMean, 1, 7), 0.5);
  EXPECT_THAT(
      [&] {
        Pool(whole + Fields{{POOL_CFG::func, PoolFunction::kAverage}, {POOL_CFG::pad_top, 1}},
             MakeTensor(kHalf, {1, 1, 1, 1}, {1}));
      },
      testing::ThrowsMessage<CommandError>(testing::HasSubstr("POOL_CFG pad_top is 0x1")));
}

TEST(Zuna3Pool, ResizesImages) {
  // The three pixels of the result lie at the columns -0.5, 1 and 2.5 of the input.
  const Fields loaded = {{CFG_FLOW::act_h, 1},
                         {CFG_FLOW::act_w, 3},
                         {SBLD_BL::sfx_layer_start_31_0, 0xFFC00000},
                         {SBLD_BL::sfx_layer_start_sign_35_32, 31},
                         {SBLD_BL::sfx_tile_31_0, 3 << 22}};
  const Tensor x = MakeTensor(kInt8, {1, 1, 4, 1}, {0, 10, 20, 30});
  EXPECT_THAT(Pool(loaded + Fields{{POOL_CFG::func, PoolFunction::kBilinear}}, x),
              ElementsAre(0, 10, 25));
  EXPECT_THAT(Pool(loaded + Fields{{POOL_CFG::func, PoolFunction::kNearest}}, x),
              ElementsAre(0, 10, 30));
  EXPECT_THAT(Pool(loaded + Fields{{POOL_CFG::func, PoolFunction::kNearestBefore}}, x),
              ElementsAre(0, 10, 20));

  // From the scale, the accelerator computes that the result has 2 columns and no row. Other fields
  // add 1 column and 2 rows.
  const Fields fused = {
      {POOL_CFG::func, PoolFunction::kBilinear}, {POOL_CFG::fuse_bl_en, 1},
      {POOL_FUSE_BL::sfx_tile_31_0, 3 << 22},    {POOL_FUSE_BL::sfy_tile_31_0, 1},
      {POOL_FUSE_BL::output_layer_extend_w, 1},  {POOL_FUSE_BL::output_layer_extend_h, 2}};
  EXPECT_THAT(Pool(fused, x), ElementsAre(0, 15, 30, 0, 15, 30));
}

class Zuna3Scale : public SimulatorTest {};

// The accelerator can compute the scale of a resize from a tensor, and keeps it in registers.
TEST_F(Zuna3Scale, CanBeComputedFromATensor) {
  // The part of the image to resize reaches from `start` to `end`, which are fractions of its
  // width.
  const auto compute = [&](float start, float end, int64_t results) {
    Registers registers;
    ComputeScale(Commands({{CAL_SF::rd0, 3},
                           {CAL_SF::rd1, 4},
                           {CAL_SF::rd2, 63},
                           {CAL_SF::imm1, 5},
                           {CAL_SF::imm2, results},
                           {CAL_SF::addr, Put<float>({start, 9, end})}}),
                 memory, registers);
    return registers;
  };
  using testing::Pair;
  EXPECT_THAT(compute(0.25, 0.75, 3), ElementsAre(Pair(3, 1 << 23), Pair(4, 1 << 23), Pair(63, 0)));
  // The start is -0.1f * 4 * 2^23 = -3355443.25, rounded away from 0.
  const Registers registers = compute(-0.1f, 0.75, 1);
  EXPECT_THAT(registers, ElementsAre(Pair(3, 0), Pair(4, -3355444), Pair(63, ~0u)));

  const Fields resize = {{POOL_CFG::func, PoolFunction::kNearestBefore},
                         {CFG_FLOW::act_h, 1},
                         {CFG_FLOW::act_w, 2},
                         {SBLD_BL::sfx_layer_start_31_0, 4},
                         {SBLD_BL::sfx_layer_start_31_0_idf, 1},
                         {SBLD_BL::sfx_tile_31_0, 3},
                         {SBLD_BL::sfx_tile_31_0_idf, 1}};
  const Tensor x = MakeTensor(kInt8, {1, 1, 4, 1}, {0, 10, 20, 30});
  EXPECT_THAT(Pool(resize, x, compute(0.25, 0.75, 3)), ElementsAre(10, 20));
  EXPECT_THAT([&] { Pool(resize, x); },
              testing::ThrowsMessage<CommandError>(testing::HasSubstr("sfx_layer_start_31_0 is")));
}

TEST(Zuna3Transposer, ExchangesColumnsAndChannels) {
  const Tensor result =
      Transpose(MakeTensor(kHalf, {1, 2, 2, 3}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
  EXPECT_EQ(result.extents, (Extents{1, 2, 3, 2}));
  EXPECT_THAT(result.values, ElementsAre(1, 4, 2, 5, 3, 6, 7, 10, 8, 11, 9, 12));
}

class Zuna3Store : public SimulatorTest {
 protected:
  // Stores a tensor. Returns the offset and the value of each byte that isn't 0 afterwards.
  std::vector<std::pair<int, int>> Store(const Fields& fields, const Interleaving& interleaving,
                                         const Tensor& tensor) {
    const soc::Block block = Allocate(4096);
    zuna3::Store(Commands(Fields{{STE_CFG::act_addr, InUnits(block.address)}} + fields), memory,
                 interleaving, tensor);
    std::vector<std::pair<int, int>> found;
    for (int i = 0; i < 4096; ++i) {
      if (block.host[i] != 0) found.emplace_back(i, block.host[i]);
    }
    return found;
  }
};

TEST_F(Zuna3Store, WritesElementsWithPitches) {
  const Fields fields = {{STE_CFG::act_addr_3_0, 6},
                         {STE_CFG::act_pitch_h, 4},
                         {STE_CFG::act_pitch_w, 10},
                         {STE_CFG::act_pitch_c, -2}};
  const Tensor tensor = MakeTensor(kInt16, {2, 2, 2, 1}, {1, 2, 3, 4, 5, 6, 7, 8});
  using testing::Pair;
  EXPECT_THAT(Store(fields, {}, tensor),
              ElementsAre(Pair(2, 2), Pair(6, 1), Pair(22, 4), Pair(26, 3), Pair(66, 6),
                          Pair(70, 5), Pair(86, 8), Pair(90, 7)));
}

TEST_F(Zuna3Store, InterleavesTheResultsOfTransposedAndDilatedConvolutions) {
  const Tensor tensor = MakeTensor(kInt8, {1, 3, 4, 1}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
  const auto expected = [](int rowPitch, int columnPitch) {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < 12; ++i) places.emplace_back(i / 4 * rowPitch + i % 4 * columnPitch, i + 1);
    return places;
  };
  // Rows lie 64 bytes apart, columns 16.
  EXPECT_THAT(Store({{STE_CFG::s2b_pitch_h, 4},
                     {STE_CFG::act_pitch_w, 128},
                     {STE_CFG::act_pitch_h, 1},
                     {STE_CFG::act_pitch_c, 48}},
                    {2, 3, false}, tensor),
              ElementsAreArray(expected(64, 16)));
  EXPECT_THAT(Store({{STE_CFG::s2b_pitch_h, 1},
                     {STE_CFG::act_pitch_w, 32},
                     {STE_CFG::act_pitch_h, 1},
                     {STE_CFG::act_pitch_c, 2}},
                    {2, 2, true}, tensor),
              ElementsAreArray(expected(16, 1)));
}

TEST_F(Zuna3Store, ReshapesInGroups) {
  // A group has 1 row, 2 columns and 2 channels. There are 5 channels, so the third group is only
  // half full.
  const Fields fields = {{STE_CFG::reshape_en, 1},         {STE_CFG::s2b_pitch_h, 16},
                         {STE_CFG::act_pitch_w, 8},        {STE_CFG::act_pitch_c, 4},
                         {STE_RESHAPE::reshape_size_h, 1}, {STE_RESHAPE::reshape_size_w, 2},
                         {STE_RESHAPE::reshape_size_c, 2}, {STE_RESHAPE::act_out_size_w, 2},
                         {STE_RESHAPE::act_out_size_c, 5}};
  const Tensor tensor = MakeTensor(kInt8, {1, 1, 2, 5}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
  using testing::Pair;
  EXPECT_THAT(Store(fields, {2, 2, false}, tensor),
              ElementsAre(Pair(0, 1), Pair(1, 2), Pair(4, 3), Pair(5, 4), Pair(16, 5), Pair(17, 6),
                          Pair(20, 7), Pair(21, 8), Pair(32, 9), Pair(33, 10)));
  EXPECT_THAT([&] { Store(fields + Fields{{STE_RESHAPE::act_out_size_w, 3}}, {}, tensor); },
              testing::ThrowsMessage<CommandError>(testing::HasSubstr("act_out_size_w is 0x3")));
}

}  // namespace
}  // namespace quiren::host::zuna3
