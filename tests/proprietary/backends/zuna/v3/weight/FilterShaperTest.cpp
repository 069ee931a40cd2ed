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

constexpr auto kBytes = DataType::Int8Symmetric, kWide = DataType::Int16Symmetric;

// Returns the weights as the accelerator reads them, or nothing if no layout holds the filter.
std::vector<uint8_t> Pack(const qir::Shape& filter, const FilterForm& form, const void* weights) {
  const auto shaper = CreateFilterShaper(filter, form);
  if (!shaper) return {};
  std::vector<uint8_t> bytes(shaper->GetSizeInBytes(), 0xCC);
  shaper->Write(weights, bytes.data());
  return bytes;
}

// Checksums of two filters, one whose outputs stand alone, and one where they come in pairs.
TEST(FilterShaper, LayoutsHaveNotChanged) {
  std::vector<uint8_t> bytes;
  for (uint32_t o = 0; o < 20; ++o) {
    for (uint32_t i = 0; i < 45; ++i) bytes.push_back((45 * o + i) % 251);
  }
  auto packed = Pack({DataType::UInt8, {20, 3, 3, 5}}, {.activation = DataType::UInt8Asymmetric},
                     bytes.data());
  EXPECT_EQ(packed.size(), 2560);
  EXPECT_EQ(llvm::crc32(packed), 0x01DB4634);

  std::vector<int16_t> words;
  for (uint32_t o = 0; o < 40; ++o) {
    for (uint32_t tap = 0; tap < 9; ++tap) {
      for (uint32_t i = 0; i < 6; ++i) words.push_back(1000 * o + 10 * tap + i);
    }
  }
  packed = Pack({DataType::Int16, {40, 3, 3, 6}},
                {.weightMode = Wgt2OC, .activation = kWide, .stride = {2, 2}}, words.data());
  EXPECT_EQ(packed.size(), 7168);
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

// The window of a depthwise filter is filled up to the stride. The taps that it lacks meet pixels
// all the same, so their weights must stand for 0.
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
  // Two numbers half-way between their neighbours, and one that becomes infinite.
  const float floats[] = {1.00048828125, 1.00146484375, 65520};
  const auto packed =
      Pack({DataType::Float32, {1, 1, 1, 3}}, {.activation = DataType::Float16}, floats);
  EXPECT_THAT(std::vector(packed.begin(), packed.begin() + 8),
              ElementsAre(0x00, 0x3C, 0x02, 0x3C, 0x00, 0x7C, 0, 0));
  const int32_t integers[] = {70000};
  constexpr int32_t kLowBits = 70000 & 0xFFFF;
  EXPECT_EQ(Pack({DataType::Int32, {1, 1, 1, 1}}, {.activation = kWide}, integers)[1],
            kLowBits >> 8);
}

// A row has 16 bytes for each of the sixteen lanes.
TEST(FilterShaper, KnowsHowManyRowsAFilterTakes) {
  const struct {
    DataType type;
    qir::Dimensions extents;
    FilterForm form;
    uint32_t rowsPerGroup;  // for the outputs that the lanes compute at once
    uint32_t rows;
  } cases[] = {
      {kBytes, {65, 1, 1, 6}, {Fc, WgtFCBatch1248, kBytes}, 2, 4},
      {kBytes, {65, 6}, {Fc, WgtFCBatch1248, kBytes}, 2, 4},
      {kWide, {16, 3, 3, 7}, {Conv, Wgt1OC, kWide}, 9, 9},
      {kBytes, {16, 3, 3, 7}, {Conv, Wgt1OC, kWide}, 5, 5},
      {kBytes, {16, 3, 3, 7}, {Conv, Wgt1OC, kBytes, {4, 4}}, 8, 8},
      {kWide, {16, 3, 3, 7}, {Conv, Wgt2OC, DataType::Float16}, 18, 18},
      {kBytes, {3, 3, 3, 8}, {Conv, WgtOC4, kBytes, {2, 2}}, 8, 8},
      {kBytes, {24, 3, 3, 4}, {Conv, WgtOC8, kBytes}, 5, 10},
      {kBytes, {64, 2, 2, 4}, {TnpsConv, Wgt1OC, kBytes, {2, 2}, 4}, 4, 4},
      {kBytes, {40, 3, 1, 4}, {Conv3D, Wgt1OC, kBytes, {1, 1}, 2}, 2, 4},
      {kBytes, {20, 2, 3, 1, 4}, {Conv3D, Wgt1OC, kBytes, {1, 1}, 2}, 2, 4},
      {kBytes, {1, 3, 3, 20}, {Dw, WgtDW, kBytes}, 2, 2},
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

// Each case has a type, a shape, a mode or a stride that the engine can't use.
TEST(FilterShaper, RefusesWhatNoLayoutHolds) {
  const struct {
    DataType type;
    qir::Dimensions extents;
    FilterForm form;
  } cases[] = {
      {kWide, {1, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      {DataType::Double, {1, 1, 1, 1}, {Conv, Wgt1OC, kWide}},
      {kBytes, {5, 1, 1, 1}, {Conv, WgtOC4, kBytes}},
      {kBytes, {16, 1, 1, 1}, {Conv, WgtDynamicConv, kBytes}},
      {kBytes, {16, 1, 1, 1}, {Conv3D, WgtOC8, kBytes}},
      {kBytes, {16, 1, 1, 1}, {TnpsConv, Wgt1OC, kBytes, {1, 1}, 3}},
      {kBytes, {16, 1, 1, 1}, {TnpsConv, Wgt1OC, kBytes, {1, 1}, 0}},
      {kBytes, {16, 1, 1, 1}, {Conv, Wgt1OC, kBytes, {0, 1}}},
      {kBytes, {0, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      {kBytes, {qir::kDynamic, 1, 1, 1}, {Conv, Wgt1OC, kBytes}},
      {kBytes, {0xFFFF0000, 1, 1, 1}, {Conv, Wgt1OC, kBytes, {0xFFFF, 0xFFFF}}},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(CreateFilterShaper({c.type, c.extents}, c.form)) << c.extents;
  }
}

// Each lane begins with a bit for each weight, which tells whether the weight is there. Those that
// are follow in the next 16 bytes.
TEST(FilterShaper, CompressedLanesTellWhichWeightsTheyHave) {
  const uint8_t weights[] = {1, 2, 3, 4, 11, 12, 13, 14};
  const auto shaper = CreateFilterShaper({kBytes, {2, 1, 1, 4}}, {.activation = kBytes});
  const auto compressed = shaper->Compress(weights, {.firstTileC = 2});
  ASSERT_TRUE(compressed);
  EXPECT_EQ(compressed->bytes.size(), 512);
  EXPECT_EQ(compressed->tileRows, 2);
  std::vector<uint8_t> lane(32);
  lane[0] = 0xF;
  std::iota(lane.begin() + 16, lane.begin() + 20, 1);
  EXPECT_EQ(std::vector(compressed->bytes.begin(), compressed->bytes.begin() + 32), lane);
  EXPECT_FALSE(
      CreateFilterShaper({kBytes, {1, 1, 1, 4}}, {Dw, WgtDW, kBytes})->Compress(weights, {}));
}

// The filter has three weights and is filled up with its zero point, 9, which isn't left out.
TEST(FilterShaper, CompressedFiltersKeepTheirPadding) {
  constexpr auto kType = DataType::Int8Asymmetric;
  const uint8_t weights[] = {1, 2, 3};
  const auto compressed =
      CreateFilterShaper({kType, {1, 1, 1, 3}, 1, 9}, {.activation = kType})->Compress(weights, {});
  ASSERT_TRUE(compressed);
  EXPECT_EQ(compressed->leftOut, 0);
  EXPECT_THAT(std::vector(compressed->bytes.begin() + 16, compressed->bytes.begin() + 20),
              ElementsAre(1, 2, 3, 9));
}

// There are three tiles of eight outputs, but the layout computes sixteen outputs at once, so
// nothing is left for the third tile.
TEST(FilterShaper, CompressedTilesCanBeWithoutOutputs) {
  const std::vector<uint8_t> weights(24 * 4, 7);
  constexpr auto kType = DataType::Int8Asymmetric;
  const auto shaper =
      CreateFilterShaper({kType, {24, 1, 1, 4}, 1, 7}, {.weightMode = WgtOC8, .activation = kType});
  const auto compressed = shaper->Compress(weights.data(), {.tileC = 8, .firstTileC = 8});
  EXPECT_EQ(compressed->leftOut, 7);
  EXPECT_EQ(compressed->totalRows, 3);
  std::vector<uint8_t> lane(48);
  std::fill_n(lane.begin() + 32, 16, 7);
  ASSERT_EQ(compressed->bytes.size(), 16 * lane.size());
  EXPECT_EQ(std::vector(compressed->bytes.begin(), compressed->bytes.begin() + 48), lane);
}

// In 7, 9, 9, 7 both values are there twice, but the second 9 comes before the second 7.
TEST(Compression, OfEquallyFrequentValuesTheFirstToReachItsCountIsLeftOut) {
  const uint8_t bytes[] = {7, 9, 9, 7};
  EXPECT_EQ(FindMostFrequentItem(bytes, 1).value, 9);
  const uint8_t halves[] = {7, 0, 9, 1, 9, 1, 7, 0};
  EXPECT_EQ(FindMostFrequentItem(halves, 2).value, 0x109);
  EXPECT_EQ(FindMostFrequentItem(halves, 2).count, 2);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
