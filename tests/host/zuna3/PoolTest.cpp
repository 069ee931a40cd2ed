// Pools, resizes, and the storing of results on the simulator of ZUNA 3.0, with results that are
// computed by hand.

#include "tests/host/zuna3/Commands.h"

namespace quiren::host::zuna3 {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Pools or resizes `input`, as the fields say. Returns the elements of the result.
std::vector<float> Pool(const Fields& fields, const Tensor& input,
                        const Registers& registers = {}) {
  return zuna3::Pool(Commands(fields), registers, input).values;
}

TEST(Zuna3Pool, IgnoresThePartOfAWindowOutsideOfTheImage) {
  // Windows of 3 columns with a stride of 2. The first and the last one reach beyond the edge. So
  // the windows have columns 0 and 1, columns 1 to 3, and columns 3 and 4.
  const Fields windows = {{POOL_CFG::size_w, 3},         {POOL_CFG::size_h, 1},
                          {POOL_CFG::stride_w, 2},       {POOL_CFG::stride_h, 1},
                          {POOL_CFG::pad_left, 1},       {POOL_CFG::pad_right, 1},
                          {POOL_CFG::pool_zero_point, 1}};
  const Tensor halves = MakeTensor(kHalf, {1, 1, 5, 1}, {1, 2, 3, 4, 5});
  // All integers are below the zero point 1. If padding counted as the zero point, it would be the
  // largest number.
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
  // To compute means, the accelerator needs 2^36 / number of pixels. There are two pixels, so that
  // is 2^35. The field pool_recip_35_32 holds its upper bits, from bit 32 on.
  const Fields whole = {{POOL_CFG::global, 1}, {POOL_CFG::pool_recip_35_32, 8}};
  // Pools an image with the pixels a and b.
  const auto run = [&](PoolFunction function, float a, float b) {
    return Pool(whole + Fields{{POOL_CFG::func, function}},
                MakeTensor(kHalf, {1, 2, 1, 1}, {a, b}))[0];
  };
  EXPECT_EQ(run(PoolFunction::kAverage, 1, 4), 2.5);
  EXPECT_EQ(run(PoolFunction::kRootMeanSquare, 1, 7), 5);  // sqrt((1 + 49) / 2)
  EXPECT_EQ(run(PoolFunction::kLargest, 1, 7), 7);
  EXPECT_EQ(run(PoolFunction::kReciprocalSum, 1, 7), 0.125);     // 1 / (1 + 7)
  EXPECT_EQ(run(PoolFunction::kReciprocalRootMean, 1, 7), 0.5);  // 1 / sqrt((1 + 7) / 2)

  // The window is the whole image, so there can't be padding.
  EXPECT_THAT(
      [&] {
        Pool(whole + Fields{{POOL_CFG::func, PoolFunction::kAverage}, {POOL_CFG::pad_top, 1}},
             MakeTensor(kHalf, {1, 1, 1, 1}, {1}));
      },
      testing::ThrowsMessage<CommandError>(testing::HasSubstr("POOL_CFG pad_top is 0x1")));
}

TEST(Zuna3Pool, ResizesImages) {
  // The three pixels of the result lie at the columns -0.5, 1 and 2.5 of the input. The fields hold
  // the first column and the distance, 1.5, with 23 fractional bits. The first one is split into
  // its lower 32 bits and the bits above, which are all 1 because it is negative.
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

  // A resize that is fused with the operation before it. From the scale, the accelerator computes
  // that the result has 2 columns and no row. Other fields add 1 column and 2 rows. The columns lie
  // at 0, 1.5 and 3.
  const Fields fused = {
      {POOL_CFG::func, PoolFunction::kBilinear}, {POOL_CFG::fuse_bl_en, 1},
      {POOL_FUSE_BL::sfx_tile_31_0, 3 << 22},    {POOL_FUSE_BL::sfy_tile_31_0, 1},
      {POOL_FUSE_BL::output_layer_extend_w, 1},  {POOL_FUSE_BL::output_layer_extend_h, 2}};
  EXPECT_THAT(Pool(fused, x), ElementsAre(0, 15, 30, 0, 15, 30));
}

class Zuna3Scale : public SimulatorTest {};

// The accelerator can compute the scale of a resize from a tensor, and keeps it in registers.
TEST_F(Zuna3Scale, CanBeComputedFromATensor) {
  // The part of the image to resize reaches from `start` to `end`, where 0 is the first of 5
  // columns, and 1 the last one. The result has `results` columns. Returns the registers, by
  // number: 3 gets the distance between columns of the result, 4 the lower half of the first
  // column's position, and 63 its upper half. They have 23 fractional bits.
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
  // The three columns lie at 1, 2 and 3.
  EXPECT_THAT(compute(0.25, 0.75, 3), ElementsAre(Pair(3, 1 << 23), Pair(4, 1 << 23), Pair(63, 0)));
  // The start is -0.1f * 4 * 2^23 = -3355443.25, rounded away from 0. A single column has no
  // distance.
  const Registers registers = compute(-0.1f, 0.75, 1);
  EXPECT_THAT(registers, ElementsAre(Pair(3, 0), Pair(4, -3355444), Pair(63, ~0u)));

  // A resize that reads the start and the scale from registers 4 and 3. The fields that end with
  // _idf say that the fields before them hold the number of a register.
  const Fields resize = {{POOL_CFG::func, PoolFunction::kNearestBefore},
                         {CFG_FLOW::act_h, 1},
                         {CFG_FLOW::act_w, 2},
                         {SBLD_BL::sfx_layer_start_31_0, 4},
                         {SBLD_BL::sfx_layer_start_31_0_idf, 1},
                         {SBLD_BL::sfx_tile_31_0, 3},
                         {SBLD_BL::sfx_tile_31_0_idf, 1}};
  const Tensor x = MakeTensor(kInt8, {1, 1, 4, 1}, {0, 10, 20, 30});
  EXPECT_THAT(Pool(resize, x, compute(0.25, 0.75, 3)), ElementsAre(10, 20));
  // Without CAL_SF, nothing has filled the registers.
  EXPECT_THAT([&] { Pool(resize, x); },
              testing::ThrowsMessage<CommandError>(testing::HasSubstr("sfx_layer_start_31_0 is")));
}

// The tensor has two rows of two pixels with three channels.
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
  // The first element lies at byte 6. The next image begins 4 * 16 bytes further, the next row 10
  // elements (20 bytes) further, and the next column 2 elements (4 bytes) before.
  const Fields fields = {{STE_CFG::act_addr_3_0, 6},
                         {STE_CFG::act_pitch_h, 4},
                         {STE_CFG::act_pitch_w, 10},
                         {STE_CFG::act_pitch_c, -2}};
  const Tensor tensor = MakeTensor(kInt16, {2, 2, 2, 1}, {1, 2, 3, 4, 5, 6, 7, 8});
  using testing::Pair;  // the offset and the value of a byte
  EXPECT_THAT(Store(fields, {}, tensor),
              ElementsAre(Pair(2, 2), Pair(6, 1), Pair(22, 4), Pair(26, 3), Pair(66, 6),
                          Pair(70, 5), Pair(86, 8), Pair(90, 7)));
}

// The accelerator computes such results as several grids of pixels. For instance, with 2 x 3 grids,
// the first one has one of every 2 rows and one of every 3 columns. STE stores each grid by itself,
// at such places that all pixels are in their order afterwards.
TEST_F(Zuna3Store, InterleavesTheResultsOfTransposedAndDilatedConvolutions) {
  const Tensor tensor = MakeTensor(kInt8, {1, 3, 4, 1}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
  // Returns where the 12 pixels should be, with their values. The pitches are in bytes.
  const auto expected = [](int rowPitch, int columnPitch) {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < 12; ++i) places.emplace_back(i / 4 * rowPitch + i % 4 * columnPitch, i + 1);
    return places;
  };
  // Rows lie 64 bytes apart, columns 16. There are 2 x 3 grids, so the rows of a grid lie 2 * 64
  // bytes apart, and its columns 3 * 16. s2b_pitch_h and act_pitch_h hold the distances between
  // grids, in units of 16 bytes.
  EXPECT_THAT(Store({{STE_CFG::s2b_pitch_h, 4},
                     {STE_CFG::act_pitch_w, 128},
                     {STE_CFG::act_pitch_h, 1},
                     {STE_CFG::act_pitch_c, 48}},
                    {2, 3, false}, tensor),
              ElementsAreArray(expected(64, 16)));
  // Rows lie 16 bytes apart, columns 1. There are 2 x 2 grids. `true` means that act_pitch_h counts
  // bytes.
  EXPECT_THAT(Store({{STE_CFG::s2b_pitch_h, 1},
                     {STE_CFG::act_pitch_w, 32},
                     {STE_CFG::act_pitch_h, 1},
                     {STE_CFG::act_pitch_c, 2}},
                    {2, 2, true}, tensor),
              ElementsAreArray(expected(16, 1)));
}

TEST_F(Zuna3Store, ReshapesInGroups) {
  // A group has 1 row, 2 columns and 2 channels. The tensor has 2 * 5 elements, so the third group
  // is only half full. Groups lie 16 bytes apart, and their columns 4 bytes.
  const Fields fields = {{STE_CFG::reshape_en, 1},         {STE_CFG::s2b_pitch_h, 16},
                         {STE_CFG::act_pitch_w, 8},        {STE_CFG::act_pitch_c, 4},
                         {STE_RESHAPE::reshape_size_h, 1}, {STE_RESHAPE::reshape_size_w, 2},
                         {STE_RESHAPE::reshape_size_c, 2}, {STE_RESHAPE::act_out_size_w, 2},
                         {STE_RESHAPE::act_out_size_c, 5}};
  const Tensor tensor = MakeTensor(kInt8, {1, 1, 2, 5}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
  using testing::Pair;
  // The interleaving makes no difference, because STE reshapes.
  EXPECT_THAT(Store(fields, {2, 2, false}, tensor),
              ElementsAre(Pair(0, 1), Pair(1, 2), Pair(4, 3), Pair(5, 4), Pair(16, 5), Pair(17, 6),
                          Pair(20, 7), Pair(21, 8), Pair(32, 9), Pair(33, 10)));
  // The tensor has 2 columns, not 3.
  EXPECT_THAT([&] { Store(fields + Fields{{STE_RESHAPE::act_out_size_w, 3}}, {}, tensor); },
              testing::ThrowsMessage<CommandError>(testing::HasSubstr("act_out_size_w is 0x3")));
}

}  // namespace
}  // namespace quiren::host::zuna3
