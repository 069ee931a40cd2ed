// How filters lie in memory for ZUNA 1.5 to 2.1, packed and compressed.

#include <gmock/gmock.h>

#include "host/zuna/PackedFilter.h"

namespace quiren::host::zuna {
namespace {

using testing::ElementsAre;
using testing::Pair;
using zuna1::Convolution;

// Reads a packed filter in which the byte at offset `byte` is 7 and all others are 0. Returns the
// index and the value of each weight that isn't 0.
std::vector<std::pair<size_t, int>> ReadWithOneByte(const FilterShape& shape, uint64_t byte) {
  const auto filter = PackedFilter::Describe(shape);
  if (!filter || byte >= filter->GetSize()) return {};
  std::vector<uint8_t> bytes(filter->GetSize());
  bytes[byte] = 7;
  std::vector<std::pair<size_t, int>> found;
  const std::vector<uint16_t> weights = filter->Read(bytes);
  EXPECT_EQ(weights.size(), size_t{shape.outputs} * shape.height * shape.width * shape.inputs);
  for (size_t i = 0; i < weights.size(); ++i) {
    if (weights[i] != 0) found.emplace_back(i, weights[i]);
  }
  return found;
}

struct Case {
  const char* name;
  FilterShape shape;
  std::array<uint32_t, 4> weight;  // output, row, column, input
  uint64_t byte;                   // its offset in the packed filter, computed by hand
};

const Case kCases[] = {
    {"more than 8 outputs, 8 bits",
     {Convolution::kPlain, 0x12345678, 1280, 32, 3, 3, 16},
     {17, 1, 2, 5},
     2560 + 5 * 32 + 9 * 32 + 2 + 1},
    {"more than 8 outputs, 8 bits, odd unit",
     {Convolution::kDilated, kBlocksOf32x16, 1280, 32, 3, 3, 16},
     {0, 2, 2, 6},
     1280 + (9 + 8) * 32},
    {"more than 8 outputs, 16 bits",
     {Convolution::kTransposed, 1, 2304, 16, 3, 3, 16, 1, 0, 2},
     {15, 0, 1, 3},
     2304 + (9 + 1) * 32 + 30},
    {"few outputs",
     {Convolution::kPlain, kBlocksOf32x16, 0, 4, 2, 3, 8},
     {3, 1, 0, 7},
     (3 * 6 + 3) * 16 + 6 + 1},
    {"few outputs, transposed",
     {Convolution::kTransposed, kBlocksOf16x8, 0, 2, 1, 1, 3, 1, 0, 2},
     {1, 0, 0, 2},
     2 * 16 + 2},
    {"fully connected, several rows",
     {Convolution::kFullyConnected, 5, 1024, 100, 1, 1, 40},
     {70, 0, 0, 39},
     2048 + 1024 + 2 * 512 + 128 + 12 + 1},
    {"fully connected, one row",
     {Convolution::kFullyConnected, 0, 8192, 1000, 1, 1, 32},
     {900, 0, 0, 9},
     8192 + 4 * 512 + 3 * 128 + 8 + 1},
    {"fully connected, one row, odd half",
     {Convolution::kFullyConnected, 0, 8192, 1000, 1, 1, 16, 1, 0, 2},
     {64, 0, 0, 3},
     2 * 8192 + 3 * 512},
    {"depthwise, 8 bits",
     {Convolution::kDepthwise, kBlocksOf16x8, 0, 40, 3, 3, 1, 1, 2},
     {33, 1, 1, 0},
     (9 + 4) * 32 + 3},
    {"depthwise, 16 bits",
     {Convolution::kDepthwise, 0, 0, 20, 1, 3, 1, 1, 0, 2},
     {17, 0, 2, 0},
     (3 + 2) * 32 + 2},
    {"several outputs a channel, 16 bits",
     {Convolution::kDepthMultiplied, 0, 0, 64, 3, 3, 1, 32, 0, 2},
     {32 + 18, 2, 0, 0},
     768 + (9 + 6) * 32 + 4},
    {"several outputs a channel, 8 bits",
     {Convolution::kDepthMultiplied, 0, 0, 64, 1, 3, 1, 16},
     {3 * 16 + 5, 0, 1, 0},
     256 + 96 + 32 + 10 + 1},
};

TEST(PackedFilter, FindsEachWeight) {
  for (const auto& [name, shape, w, byte] : kCases) {
    const size_t index = ((w[0] * shape.height + w[1]) * shape.width + w[2]) * shape.inputs + w[3];
    EXPECT_THAT(ReadWithOneByte(shape, byte), ElementsAre(Pair(index, 7))) << name;
    if (shape.elementSize == 2) {
      EXPECT_THAT(ReadWithOneByte(shape, byte + 1), ElementsAre(Pair(index, 7 << 8))) << name;
    }
  }
}

TEST(PackedFilter, RefusesShapesWithoutAKnownLayout) {
  EXPECT_FALSE(PackedFilter::Describe({Convolution::kNone}));
  EXPECT_FALSE(PackedFilter::Describe({static_cast<Convolution>(9)}));
  EXPECT_FALSE(PackedFilter::Describe({Convolution::kFullyConnected, 0, 512, 8, 3, 3, 8}));
  // In this layout, the ninth tap of a channel would overlap the first tap of the next channel.
  EXPECT_FALSE(PackedFilter::Describe({Convolution::kDepthMultiplied, 0, 0, 8, 3, 3, 1, 2, 0, 2}));
  EXPECT_FALSE(PackedFilter::Describe({Convolution::kPlain, 0, 0, 65535, 65535, 65535, 1}));
}

// A compressed filter consists of blocks of 256 units with 2 bytes each. It leaves out units that
// have a certain value. A bitmap tells which units are stored; these are moved together at the
// block's start.
TEST(CompressedFilter, PutsBackTheUnitsThatWereLeftOut) {
  // Of 600 units these are stored: units 1 and 9 of the first block, all but the first one of the
  // second block, and none of the third.
  std::vector<uint8_t> bitmap(CompressedFilter::GetBitmapSize(1200));
  bitmap[0] = 2, bitmap[1] = 2;
  std::fill_n(bitmap.begin() + 32, 32, 255);
  bitmap[32] = 254;
  const CompressedFilter filter{bitmap, 1200};
  ASSERT_EQ(filter.GetSize(), 512 + 255 * 2);

  std::vector<uint8_t> bytes(filter.GetSize());
  bytes[0] = 1, bytes[3] = 2;       // units 1 and 9 lie side by side
  bytes[512] = 3, bytes[1021] = 4;  // the second block begins where it would without compression
  const std::vector<uint8_t> packed = filter.Expand(bytes, 0x8765);
  std::vector<uint8_t> expected(1200);
  for (size_t i = 0; i < 1200; i += 2) {
    const size_t unit = i / 2;
    if ((unit < 256 && unit != 1 && unit != 9) || unit == 256 || unit >= 512) {
      expected[i] = 0x65, expected[i + 1] = 0x87;
    }
  }
  expected[2] = 1, expected[19] = 2, expected[514] = 3, expected[1023] = 4;
  EXPECT_EQ(packed, expected);
}

}  // namespace
}  // namespace quiren::host::zuna
