#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"
#include "qir/Context.h"

namespace quiren::zuna::V1_X {
namespace {

// Compression leaves out the most frequent unit of a packed filter. A unit has 16 bits. This filter
// has 4 channels with 16 weights each, and in this layout each weight takes a unit: its lower byte
// for the channels 0 and 2, and its upper byte for the channels 1 and 3. All weights are 128,
// except for the first one of channel 2. So the filter has these units:
//
//   channel 0   16 times 0x0080
//   channel 1   16 times 0x8000
//   channel 2   0x0005, then 15 times 0x0080
//   channel 3   16 times 0x8000
TEST(FilterPacking, LeavesOutTheMostFrequentUnit) {
  std::vector<uint8_t> weights(64, 128);
  weights[2 * 16] = 5;
  const qir::Constant filter(
      {qir::DataType::UInt8Asymmetric, {1, 1, 1, 64}, /*scale=*/1, /*zeroPoint=*/128},
      weights.data());
  std::vector<uint8_t> memory(512);  // each pair of channels takes 256 bytes
  const PackedFilter packed =
      PackFilter(filter, {.layout = FilterLayout::kDepthMultiplied, .depthMultiplier = 16},
                 /*mayCompress=*/true, memory);
  EXPECT_EQ(packed.commonUnit, 0x8000);

  // The units of channels 0 and 2 are kept, and move to the start. The size stays the same.
  EXPECT_EQ(packed.data.size(), 512);
  EXPECT_EQ(std::ranges::count(packed.data, 128), 16 + 15);
  EXPECT_EQ(packed.data[32], 5);  // behind the 16 units of channel 0, which have 2 bytes each

  // The bitmap has a bit for each of the 256 units before compression. The units of channel 0 began
  // with unit 0, and those of channel 2 with unit 128, so their bits are in these bytes.
  std::vector<uint8_t> bitmap(32);
  bitmap[0] = bitmap[1] = bitmap[16] = bitmap[17] = 0xFF;
  EXPECT_EQ(packed.bitmap, bitmap);
}

// A packed filter consists of one or several blocks of the same size. Each is filled up to a
// multiple of 256 bytes or, if the filter is compressible, of 512 bytes. The comment at each case
// says how many bytes the weights in a block take before that. They are packed in units of 2 bytes:
// one weight in half precision, or the 8-bit weights of two input channels.
TEST(FilterPacking, SizesDependOnTheLayout) {
  using enum FilterLayout;
  constexpr auto kHalf = qir::DataType::Float16, kByte = qir::DataType::Int8Symmetric;
  const struct {
    qir::DataType type;
    qir::Dimensions extents;
    FilterForm form;
    // In bytes. `block` and `total` are for a filter that isn't compressible, and `compressible` is
    // the total for one that is.
    uint32_t block, total, compressible;
  } cases[] = {
      // Each 16 outputs have two blocks, one with the units 0, 2 and 4 of each output, and one with
      // the units 1 and 3. 16 outputs * 9 pixels * 3 units * 2 bytes = 864. 20 outputs: 4 blocks.
      {kHalf, {20, 3, 3, 5}, {kStripes}, 1024, 4096, 4096},
      // 16 outputs * 9 pixels * 4 of 8 units * 2 bytes = 1152, in 2 blocks.
      {kByte, {16, 3, 3, 16}, {kStripes}, 1280, 2560, 3072},
      // A single block with room for 8 outputs: 8 outputs * 4 units * 2 bytes = 64.
      {kHalf, {3, 1, 1, 4}, {kFewOutputs}, 256, 256, 512},
      // Each 64 outputs have two blocks, which hold a multiple of 4 units of each output.
      // 64 outputs * 4 of 8 units * 2 bytes = 512, in 2 blocks.
      {kHalf, {64, 8}, {kSeveralRows}, 512, 1024, 1024},
      // 5 of 10 units are rounded up to 8: 64 outputs * 8 units * 2 bytes = 1024, in 2 blocks.
      {kByte, {10, 20}, {kSeveralRows}, 1024, 2048, 2048},
      // Each 512 outputs have two blocks: 256 outputs * 3 units * 2 bytes = 1536, in 4 blocks.
      {kHalf, {1000, 3}, {kOneRow}, 1536, 6144, 6144},
      // A single block, in which channels come in groups of 32 bytes. 20 channels of 2 bytes need 2
      // groups: 2 groups * 9 pixels * 32 bytes = 576.
      {kHalf, {1, 3, 3, 20}, {kDepthwise}, 768, 768, 1024},
      // With the leading channel, there are 33 channels of 1 byte: 2 groups * 32 bytes = 64.
      {kByte, {1, 1, 1, 32}, {.layout = kDepthwise, .leadingChannels = 1}, 256, 256, 512},
      // 3 input channels with 32 outputs each. Two input channels take 2 * 32 outputs * 2 bytes =
      // 128 bytes, which are filled up to 256. The third one takes as much as two.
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
