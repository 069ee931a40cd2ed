#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"
#include "qir/Context.h"

namespace quiren::zuna::V1_X {
namespace {

// The filter has 4 channels with 16 weights each. A packed filter consists of units of 16 bits:
// weights of channels 0 and 2 are in their lower bytes here, those of channels 1 and 3 in the upper
// ones.
TEST(FilterPacking, LeavesOutTheMostFrequentUnit) {
  std::vector<uint8_t> weights(64, 128);
  weights[32] = 5;
  const qir::Constant filter({qir::DataType::UInt8Asymmetric, {1, 1, 1, 64}, 1, 128},
                             weights.data());
  std::vector<uint8_t> memory(512);
  const PackedFilter packed =
      PackFilter(filter, {.layout = FilterLayout::kDepthMultiplied, .depthMultiplier = 16},
                 /*mayCompress=*/true, memory);
  EXPECT_EQ(packed.commonUnit, 0x8000);
  EXPECT_EQ(packed.data.size(), 512);
  EXPECT_EQ(std::ranges::count(packed.data, 128), 31);  // 32 units are kept
  EXPECT_EQ(packed.data[32], 5);
  std::vector<uint8_t> bitmap(32);
  bitmap[0] = bitmap[1] = bitmap[16] = bitmap[17] = 0xFF;
  EXPECT_EQ(packed.bitmap, bitmap);
}

TEST(FilterPacking, SizesDependOnTheLayout) {
  using enum FilterLayout;
  constexpr auto kHalf = qir::DataType::Float16, kByte = qir::DataType::Int8Symmetric;
  const struct {
    qir::DataType type;
    qir::Dimensions extents;
    FilterForm form;
    uint32_t block, total, compressible;  // in bytes
  } cases[] = {
      {kHalf, {20, 3, 3, 5}, {kStripes}, 1024, 4096, 4096},
      {kByte, {16, 3, 3, 16}, {kStripes}, 1280, 2560, 3072},
      {kHalf, {3, 1, 1, 4}, {kFewOutputs}, 256, 256, 512},
      {kHalf, {64, 8}, {kSeveralRows}, 512, 1024, 1024},
      {kByte, {10, 20}, {kSeveralRows}, 1024, 2048, 2048},
      {kHalf, {1000, 3}, {kOneRow}, 1536, 6144, 6144},
      {kHalf, {1, 3, 3, 20}, {kDepthwise}, 768, 768, 1024},
      {kByte, {1, 1, 1, 32}, {.layout = kDepthwise, .leadingChannels = 1}, 256, 256, 512},
      {kByte, {1, 1, 1, 96}, {.layout = kDepthMultiplied, .depthMultiplier = 32}, 512, 512, 512},
  };
  for (const auto& c : cases) {
    const qir::Shape filter(c.type, c.extents);
    const FilterSizes sizes = GetFilterSizes(filter, c.form, /*isCompressible=*/false);
    EXPECT_EQ(sizes.blockBytes, c.block) << c.extents;
    EXPECT_EQ(sizes.totalBytes, c.total) << c.extents;
    EXPECT_EQ(GetFilterSizes(filter, c.form, /*isCompressible=*/true).totalBytes, c.compressible)
        << c.extents;
  }
}

// There are no filters of doubles, and none of 9 outputs in a layout for 8.
TEST(FilterPacking, RefusesTypesAndSizesThatALayoutCantHold) {
  EXPECT_FALSE(CanPackFilter({qir::DataType::Double, {1, 1, 1, 1}}, {}));
  EXPECT_FALSE(
      CanPackFilter({qir::DataType::Float16, {9, 1, 1, 1}}, {.layout = FilterLayout::kFewOutputs}));
}

}  // namespace
}  // namespace quiren::zuna::V1_X
