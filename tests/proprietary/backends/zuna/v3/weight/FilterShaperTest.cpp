#include <gmock/gmock.h>
#include <llvm/Support/CRC.h>

#include <numeric>

#include "proprietary/backends/zuna/v3/weight/Compression.h"
#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {
namespace {

using enum mlir::zuna::V3_0::ConvMode;
using enum mlir::zuna::V3_0::ConvWeightMode;
using qir::DataType;
using testing::ElementsAre;

// Types of weights and inputs, with 8 and 16 bits.
constexpr auto kBytes = DataType::Int8Symmetric, kWide = DataType::Int16Symmetric;

// Returns the bytes of a filter in the order in which the accelerator reads them, or an empty
// vector if there is no layout for the filter.
std::vector<uint8_t> Pack(const qir::Shape& filter, const FilterForm& form, const void* weights) {
  const auto shaper = CreateFilterShaper(filter, form);
  if (!shaper) return {};
  std::vector<uint8_t> bytes(shaper->GetSizeInBytes(), 0xCC);
  shaper->Write(weights, bytes.data());
  return bytes;
}

// Packs two filters, and compares the checksums of all bytes with recorded ones. If one differs,
// the order of the weights or the padding has changed. The engine has 16 lanes, which each compute
// one output of the first filter at a time, and two outputs of the second filter.
TEST(FilterShaper, LayoutsHaveNotChanged) {
  std::vector<uint8_t> bytes;
  for (uint32_t o = 0; o < 20; ++o) {
    for (uint32_t i = 0; i < 45; ++i) bytes.push_back((45 * o + i) % 251);
  }
  auto packed = Pack({DataType::UInt8, {20, 3, 3, 5}}, {.activation = DataType::UInt8Asymmetric},
                     bytes.data());
  // For an output, a lane reads 9 taps * 8 inputs (5, filled up) = 72 bytes. This takes 5 rows,
  // since a row has 16 bytes for each of the 16 lanes, 256 in all. There are two groups of up to 16
  // outputs.
  EXPECT_EQ(packed.size(), /*groups=*/2 * /*rows=*/5 * 256);
  EXPECT_EQ(llvm::crc32(packed), 0x01DB4634);

  std::vector<int16_t> words;
  for (uint32_t o = 0; o < 40; ++o) {
    for (uint32_t tap = 0; tap < 9; ++tap) {
      for (uint32_t i = 0; i < 6; ++i) words.push_back(1000 * o + 10 * tap + i);
    }
  }
  packed = Pack({DataType::Int16, {40, 3, 3, 6}},
                {.weightMode = Wgt2OC, .activation = kWide, .stride = {2, 2}}, words.data());
  // For two outputs, a lane reads 2 * 9 taps * 6 inputs * 2 bytes = 216 bytes, which take 14 rows.
  // There are two groups of up to 32 outputs.
  EXPECT_EQ(packed.size(), /*groups=*/2 * /*rows=*/14 * 256);
  EXPECT_EQ(llvm::crc32(packed), 0x0DC78B89);
}

// The filter is for the last 58 of 68 channels. The engine reads them in packs of four, so the
// first pack begins with two channels that need a weight of 0.
TEST(FilterShaper, ChannelsInFrontOfTheFirstOneHaveNoWeight) {
  std::vector<int8_t> weights(58);
  std::iota(weights.begin(), weights.end(), 1);
  const auto packed =
      Pack({kBytes, {1, 1, 1, 58}}, {.activation = kBytes, .leadingChannels = 10}, weights.data());
  ASSERT_EQ(packed.size(), 4 * 256);  // four rows, each of which has four packs in a lane
  EXPECT_THAT(std::vector(packed.begin(), packed.begin() + 6), ElementsAre(0, 0, 1, 2, 3, 4));
  EXPECT_THAT(std::vector(packed.begin() + 56, packed.begin() + 64),
              ElementsAre(55, 56, 57, 58, 0, 0, 0, 0));
}

// A tap is a position in the window of a filter. This depthwise filter has one tap for each of its
// two channels. Its window is filled up to the stride, which is 2, and then to four taps, since the
// engine reads the weights of four taps at a time. The missing taps meet pixels all the same, so
// their weights must stand for 0: they have the zero point of their channel, which is 3 or 5.
TEST(FilterShaper, MissingTapsHaveTheZeroPointOfTheirChannel) {
  const float scales[] = {1, 2};
  const int32_t zeroPoints[] = {3, 5};
  const qir::Shape filter(DataType::UInt8Asymmetric, {1, 1, 1, 2}, {scales, zeroPoints});
  const uint8_t weights[] = {100, 101};
  const auto packed =
      Pack(filter, {.weightMode = WgtDW, .activation = DataType::UInt8Asymmetric, .stride = {2, 1}},
           weights);
  EXPECT_THAT(std::vector(packed.begin(), packed.begin() + 8),
              ElementsAre(100, 3, 3, 3, 101, 5, 5, 5));
}

// The engine has no weights of 32 bits, so they are converted when the filter is written.
TEST(FilterShaper, FloatsBecomeHalfPrecisionAndIntegersLoseTheirUpperBits) {
  // Two numbers half-way between their neighbours in half precision, 1 + 0.5 / 1024 and
  // 1 + 1.5 / 1024, and one that becomes infinite.
  const float floats[] = {1.00048828125, 1.00146484375, 65520};
  const auto packed =
      Pack({DataType::Float32, {1, 1, 1, 3}}, {.activation = DataType::Float16}, floats);
  // The results are 0x3C00 (1), 0x3C02 (1 + 2 / 1024) and 0x7C00 (infinity), with the lower byte
  // first. The last two bytes fill up the channels to an even number.
  EXPECT_THAT(std::vector(packed.begin(), packed.begin() + 8),
              ElementsAre(0x00, 0x3C, 0x02, 0x3C, 0x00, 0x7C, 0, 0));

  // An integer keeps its lower 16 bits. Byte 1 has the upper half of these.
  const int32_t integers[] = {70000};
  constexpr int32_t kLowBits = 70000 & 0xFFFF;
  EXPECT_EQ(Pack({DataType::Int32, {1, 1, 1, 1}}, {.activation = kWide}, integers)[1],
            kLowBits >> 8);
}

// The engine's 16 lanes compute a group of outputs at once, and each lane reads its own weights. A
// row has 16 bytes for each lane, so the bytes that a lane needs for a group decide how many rows
// the group takes. The comments compute these bytes. A tap is a position in the filter's window.
// The inputs are filled up to a multiple of 4, or of 2 if the input of the convolution has 16 bits.
TEST(FilterShaper, KnowsHowManyRowsAFilterTakes) {
  const struct {
    DataType type;
    qir::Dimensions extents;
    FilterForm form;        // mode, weight mode, type of the input, stride, slices
    uint32_t rowsPerGroup;  // for the outputs that the lanes compute at once
    uint32_t rows;
  } cases[] = {
      // Fully connected: 4 outputs * 8 inputs = 32 bytes. There are two groups of up to 64 outputs.
      {kBytes, {65, 1, 1, 6}, {Fc, WgtFCBatch1248, kBytes}, 2, 4},
      {kBytes, {65, 6}, {Fc, WgtFCBatch1248, kBytes}, 2, 4},
      // 9 taps * 8 inputs = 72 weights of 2 bytes or 1 byte.
      {kWide, {16, 3, 3, 7}, {Conv, Wgt1OC, kWide}, 9, 9},
      {kBytes, {16, 3, 3, 7}, {Conv, Wgt1OC, kWide}, 5, 5},
      // The window is filled up to the stride: 16 taps * 8 inputs = 128 bytes.
      {kBytes, {16, 3, 3, 7}, {Conv, Wgt1OC, kBytes, {4, 4}}, 8, 8},
      // 2 outputs * 9 taps * 8 inputs * 2 bytes = 288 bytes.
      {kWide, {16, 3, 3, 7}, {Conv, Wgt2OC, DataType::Float16}, 18, 18},
      // The lanes compute 2 x 2 pixels at once, so the window is filled up to two strides along
      // each axis: 16 taps * 8 inputs = 128 bytes.
      {kBytes, {3, 3, 3, 8}, {Conv, WgtOC4, kBytes, {2, 2}}, 8, 8},
      // 2 outputs * 9 taps * 4 inputs = 72 bytes. There are two groups of up to 16 outputs.
      {kBytes, {24, 3, 3, 4}, {Conv, WgtOC8, kBytes}, 5, 10},
      // Transposed: four filters with 16 outputs, and 4 taps * 4 inputs = 16 bytes for each.
      {kBytes, {64, 2, 2, 4}, {TnpsConv, Wgt1OC, kBytes, {2, 2}, 4}, 4, 4},
      // 3-D, with 20 outputs and a depth of 2: 2 * 3 taps * 4 inputs = 24 bytes. There are two
      // groups of up to 16 outputs. The depth can be a part of the first axis, or an axis of its
      // own.
      {kBytes, {40, 3, 1, 4}, {Conv3D, Wgt1OC, kBytes, {1, 1}, 2}, 2, 4},
      {kBytes, {20, 2, 3, 1, 4}, {Conv3D, Wgt1OC, kBytes, {1, 1}, 2}, 2, 4},
      // Depthwise filters have no groups, and a row has the weights for four steps of the engine. A
      // step computes 4 taps of 16 channels, so 9 taps of 20 channels take 3 * 2 = 6 steps.
      {kBytes, {1, 3, 3, 20}, {Dw, WgtDW, kBytes}, 2, 2},
      // With 16-bit inputs, a step only computes 8 of 16 channels: 3 * 2 * 2 = 12 steps. If the
      // weights have 8 bits, it computes 8 taps: 2 * 2 * 2 = 8 steps.
      {kWide, {1, 3, 3, 20}, {Dw, WgtDW, kWide}, 3, 3},
      {kBytes, {1, 3, 3, 20}, {Dw, WgtDW, kWide}, 2, 2},
  };
  for (const auto& c : cases) {
    const auto shaper = CreateFilterShaper({c.type, c.extents}, c.form);
    ASSERT_TRUE(shaper) << c.extents;
    EXPECT_EQ(shaper->GetRowsPerGroup(), c.rowsPerGroup) << c.extents;
    EXPECT_EQ(shaper->GetNumRows(), c.rows) << c.extents;
  }
}

// CreateFilterShaper must return nullptr for these filters, since the engine can't use their type,
// shape, mode or stride.
TEST(FilterShaper, RefusesWhatNoLayoutHolds) {
  const struct {
    DataType type;
    qir::Dimensions extents;
    FilterForm form;  // mode, weight mode, type of the input, stride, slices
  } cases[] = {
      // 16-bit weights with 8-bit inputs, and weights of 64 bits.
      {kWide, {1, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      {DataType::Double, {1, 1, 1, 1}, {Conv, Wgt1OC, kWide}},
      // WgtOC4 is for at most 4 outputs.
      {kBytes, {5, 1, 1, 1}, {Conv, WgtOC4, kBytes}},
      // WgtDynamicConv is for filters that the network computes.
      {kBytes, {16, 1, 1, 1}, {Conv, WgtDynamicConv, kBytes}},
      // 3-D convolutions can't use WgtOC8.
      {kBytes, {16, 1, 1, 1}, {Conv3D, WgtOC8, kBytes}},
      // 16 outputs can't be divided among 3 filters, or among none.
      {kBytes, {16, 1, 1, 1}, {TnpsConv, Wgt1OC, kBytes, {1, 1}, 3}},
      {kBytes, {16, 1, 1, 1}, {TnpsConv, Wgt1OC, kBytes, {1, 1}, 0}},
      // A stride of 0, no outputs, and a dynamic number of outputs.
      {kBytes, {16, 1, 1, 1}, {Conv, Wgt1OC, kBytes, {0, 1}}},
      {kBytes, {0, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      {kBytes, {qir::kDynamic, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      // The window is filled up to the stride, so the number of rows doesn't fit into 32 bits.
      {kBytes, {0xFFFF0000, 1, 1, 1}, {Conv, Wgt1OC, kBytes, {0xFFFF, 0xFFFF}}},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(CreateFilterShaper({c.type, c.extents}, c.form)) << c.extents;
  }
}

// Compression leaves out the most frequent value, here 0. What a lane of the engine reads then
// begins with 16 bytes that have a bit for each weight, which is 1 if the weight is there. The
// weights that are there follow in the next 16 bytes.
TEST(FilterShaper, CompressedLanesTellWhichWeightsTheyHave) {
  const uint8_t weights[] = {1, 2, 3, 4, 11, 12, 13, 14};
  const auto shaper = CreateFilterShaper({kBytes, {2, 1, 1, 4}}, {.activation = kBytes});
  const auto compressed = shaper->Compress(weights, {.firstTileC = 2});
  ASSERT_TRUE(compressed);
  EXPECT_EQ(compressed->bytes.size(), /*lanes=*/16 * 32);
  EXPECT_EQ(compressed->tileRows, 2);

  // Lane 0 computes the first output, which has the weights 1, 2, 3 and 4.
  std::vector<uint8_t> lane(32);
  lane[0] = 0xF;  // the first four weights are there
  std::iota(lane.begin() + 16, lane.begin() + 20, 1);
  EXPECT_EQ(std::vector(compressed->bytes.begin(), compressed->bytes.begin() + 32), lane);

  // Depthwise filters can't be compressed.
  EXPECT_FALSE(
      CreateFilterShaper({kBytes, {1, 1, 1, 4}}, {Dw, WgtDW, kBytes})->Compress(weights, {}));
}

// The filter has three weights, and is filled up to four with its zero point, 9. Compression leaves
// out the most frequent value. This is 0, which fills the rest of each row, and not 9.
TEST(FilterShaper, CompressedFiltersKeepTheirPadding) {
  constexpr auto kType = DataType::Int8Asymmetric;
  const uint8_t weights[] = {1, 2, 3};
  const auto compressed =
      CreateFilterShaper({kType, {1, 1, 1, 3}, /*scale=*/1, /*zeroPoint=*/9}, {.activation = kType})
          ->Compress(weights, {});
  ASSERT_TRUE(compressed);
  EXPECT_EQ(compressed->leftOut, 0);
  // The first 16 bytes tell which weights are there.
  EXPECT_THAT(std::vector(compressed->bytes.begin() + 16, compressed->bytes.begin() + 20),
              ElementsAre(1, 2, 3, 9));
}

// There are three tiles of eight outputs, but the layout computes sixteen outputs at once, so
// nothing is left for the third tile. All weights are 7, and compression leaves out this value.
TEST(FilterShaper, CompressedTilesCanBeWithoutOutputs) {
  const std::vector<uint8_t> weights(24 * 4, 7);
  constexpr auto kType = DataType::Int8Asymmetric;
  const auto shaper = CreateFilterShaper({kType, {24, 1, 1, 4}, /*scale=*/1, /*zeroPoint=*/7},
                                         {.weightMode = WgtOC8, .activation = kType});
  const auto compressed = shaper->Compress(weights.data(), {.tileC = 8, .firstTileC = 8});
  EXPECT_EQ(compressed->leftOut, 7);
  EXPECT_EQ(compressed->totalRows, 3);

  // For each tile, a lane has a row of 16 bytes. In the first two tiles, its bits tell which
  // weights are there, and are 0 since all are left out. The third tile is filled up with the
  // value 7.
  std::vector<uint8_t> lane(48);
  std::fill_n(lane.begin() + 32, 16, 7);
  ASSERT_EQ(compressed->bytes.size(), 16 * lane.size());
  EXPECT_EQ(std::vector(compressed->bytes.begin(), compressed->bytes.begin() + 48), lane);
}

// Compression leaves out the value that FindMostFrequentItem returns. In 7, 9, 9, 7 both values are
// there twice, but the second 9 comes before the second 7.
TEST(Compression, OfEquallyFrequentValuesTheFirstToReachItsCountIsLeftOut) {
  const uint8_t bytes[] = {7, 9, 9, 7};
  EXPECT_EQ(FindMostFrequentItem(bytes, /*itemSize=*/1).value, 9);

  // The same with items of 16 bits: 0x0007, 0x0109, 0x0109, 0x0007.
  const uint8_t halves[] = {7, 0, 9, 1, 9, 1, 7, 0};
  EXPECT_EQ(FindMostFrequentItem(halves, /*itemSize=*/2).value, 0x109);
  EXPECT_EQ(FindMostFrequentItem(halves, /*itemSize=*/2).count, 2);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
