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

// A weight, and where it must lie in a packed filter of a certain shape.
struct Case {
  const char* name;
  FilterShape shape;
  std::array<uint32_t, 4> weight;  // output, row, column, input
  uint64_t byte;                   // its offset in the packed filter, computed by hand
};

// The comments tell how each offset comes about, summand by summand. A tap is a position in the
// filter's window, counted row by row. A unit is one input channel of 16-bit weights, or two
// neighbouring ones of 8-bit weights, whose weights lie side by side.
const Case kCases[] = {
    {"more than 8 outputs, 8 bits",
     {.convolution = Convolution::kPlain,
      .blockShapes = 0x12345678,
      .blockBytes = 1280,
      .outputs = 32,
      .height = 3,
      .width = 3,
      .inputs = 16},
     {17, 1, 2, 5},
     // Two blocks for the outputs 0 to 15, 5 taps, the 9 taps of unit 0, output 16, and input 4,
     // which is in the same unit. Unit 1 lies in the other block.
     2560 + 5 * 32 + 9 * 32 + 2 + 1},
    {"more than 8 outputs, 8 bits, odd unit",
     {.convolution = Convolution::kDilated,
      .blockShapes = kBlocksOf32x16,
      .blockBytes = 1280,
      .outputs = 32,
      .height = 3,
      .width = 3,
      .inputs = 16},
     {0, 2, 2, 6},
     // The block for even units, the 9 taps of unit 1, and 8 taps of unit 3.
     1280 + (9 + 8) * 32},
    {"more than 8 outputs, 16 bits",
     {.convolution = Convolution::kTransposed,
      .blockShapes = 1,
      .blockBytes = 2304,
      .outputs = 16,
      .height = 3,
      .width = 3,
      .inputs = 16,
      .elementSize = 2},
     {15, 0, 1, 3},
     // The block for even units, the 9 taps of unit 1, a tap of unit 3, and 15 outputs.
     2304 + (9 + 1) * 32 + 30},
    {"few outputs",
     {.convolution = Convolution::kPlain,
      .blockShapes = kBlocksOf32x16,
      .outputs = 4,
      .height = 2,
      .width = 3,
      .inputs = 8},
     {3, 1, 0, 7},
     // 3 units with 6 taps each, 3 taps of the next unit, 3 outputs, and input 6.
     (3 * 6 + 3) * 16 + 6 + 1},
    {"few outputs, transposed",
     {.convolution = Convolution::kTransposed,
      .blockShapes = kBlocksOf16x8,
      .outputs = 2,
      .inputs = 3,
      .elementSize = 2},
     {1, 0, 0, 2},
     // 2 units with a single tap, and an output.
     2 * 16 + 2},
    {"fully connected, several rows",
     {.convolution = Convolution::kFullyConnected,
      .blockShapes = 5,
      .blockBytes = 1024,
      .outputs = 100,
      .inputs = 40},
     {70, 0, 0, 39},
     // Two blocks for the outputs 0 to 63, the block for even units, the units 1, 3, ... 15, unit
     // 17, the outputs 64 to 69, and input 38.
     2048 + 1024 + 2 * 512 + 128 + 12 + 1},
    {"fully connected, one row",
     {.convolution = Convolution::kFullyConnected,
      .blockBytes = 8192,
      .outputs = 1000,
      .inputs = 32},
     {900, 0, 0, 9},
     // The block for the outputs 0 to 511, 4 units, the outputs 512 to 895 (of which every other 64
     // lie in the filter's second half), 4 more outputs, and input 8.
     8192 + 4 * 512 + 3 * 128 + 8 + 1},
    {"fully connected, one row, odd half",
     {.convolution = Convolution::kFullyConnected,
      .blockBytes = 8192,
      .outputs = 1000,
      .inputs = 16,
      .elementSize = 2},
     {64, 0, 0, 3},
     // The filter's first half, which has two blocks, and 3 units. The outputs 64 to 127 are the
     // first ones of the second half.
     2 * 8192 + 3 * 512},
    {"depthwise, 8 bits",
     {.convolution = Convolution::kDepthwise,
      .blockShapes = kBlocksOf16x8,
      .outputs = 40,
      .height = 3,
      .width = 3,
      .skippedChannels = 2},
     {33, 1, 1, 0},
     // With the 2 skipped channels, this is channel 35. So it comes after the 9 taps of the
     // channels 0 to 31, 4 taps of the next channels, and 3 of these channels.
     (9 + 4) * 32 + 3},
    {"depthwise, 16 bits",
     {.convolution = Convolution::kDepthwise, .outputs = 20, .width = 3, .elementSize = 2},
     {17, 0, 2, 0},
     // The 3 taps of the channels 0 to 15, 2 taps of the next channels, and channel 16.
     (3 + 2) * 32 + 2},
    {"several outputs a channel, 16 bits",
     {.convolution = Convolution::kDepthMultiplied,
      .outputs = 64,
      .height = 3,
      .width = 3,
      .outputsPerChannel = 32,
      .elementSize = 2},
     {32 + 18, 2, 0, 0},
     // Channel 0, the 9 taps of the outputs 0 to 15 of channel 1, 6 taps of its next outputs, and 2
     // of these outputs. A channel takes 9 * 32 * 2 = 576 bytes, rounded up to a multiple of 256.
     768 + (9 + 6) * 32 + 4},
    {"several outputs a channel, 8 bits",
     {.convolution = Convolution::kDepthMultiplied,
      .outputs = 64,
      .width = 3,
      .outputsPerChannel = 16},
     {3 * 16 + 5, 0, 1, 0},
     // The channels 0 and 1, channel 2, a tap, 5 outputs, and 1 since the weights of odd channels
     // fill the second byte of each pair.
     256 + 96 + 32 + 10 + 1},
};

// Sets the byte where a weight must lie, and checks that PackedFilter reads this weight, and no
// other one, from there.
TEST(PackedFilter, FindsEachWeight) {
  for (const auto& [name, shape, weight, byte] : kCases) {
    // PackedFilter::Read returns the weights in the order output, row, column, input.
    const auto [output, row, column, input] = weight;
    const size_t index =
        ((output * shape.height + row) * shape.width + column) * shape.inputs + input;
    EXPECT_THAT(ReadWithOneByte(shape, byte), ElementsAre(Pair(index, 7))) << name;
    // The next byte has the upper 8 bits of a 16-bit weight.
    if (shape.elementSize == 2) {
      EXPECT_THAT(ReadWithOneByte(shape, byte + 1), ElementsAre(Pair(index, 7 << 8))) << name;
    }
  }
}

TEST(PackedFilter, RefusesShapesWithoutAKnownLayout) {
  // There is no convolution, or none with this number.
  EXPECT_FALSE(PackedFilter::Describe({Convolution::kNone}));
  EXPECT_FALSE(PackedFilter::Describe({static_cast<Convolution>(9)}));
  // A fully connected filter must have a height and width of 1.
  EXPECT_FALSE(PackedFilter::Describe({.convolution = Convolution::kFullyConnected,
                                       .blockBytes = 512,
                                       .outputs = 8,
                                       .height = 3,
                                       .width = 3,
                                       .inputs = 8}));
  // In this layout, the ninth tap of a channel would overlap the first tap of the next channel.
  EXPECT_FALSE(PackedFilter::Describe({.convolution = Convolution::kDepthMultiplied,
                                       .outputs = 8,
                                       .height = 3,
                                       .width = 3,
                                       .outputsPerChannel = 2,
                                       .elementSize = 2}));
  // This filter would have nearly 2^48 weights.
  EXPECT_FALSE(PackedFilter::Describe(
      {.convolution = Convolution::kPlain, .outputs = 65535, .height = 65535, .width = 65535}));
}

// A compressed filter consists of blocks of 256 units with 2 bytes each. It leaves out units that
// have a certain value. A bitmap tells which units are stored; these are moved together at the
// block's start.
TEST(CompressedFilter, PutsBackTheUnitsThatWereLeftOut) {
  // Of 600 units these are stored: units 1 and 9 of the first block, all but the first one of the
  // second block, and none of the third. Each byte of the bitmap has the bits of 8 units, so those
  // of the second block are the bytes 32 to 63.
  std::vector<uint8_t> bitmap(CompressedFilter::GetBitmapSize(1200));
  bitmap[0] = 2, bitmap[1] = 2;
  std::fill_n(bitmap.begin() + 32, 32, 255);
  bitmap[32] = 254;
  const CompressedFilter filter{bitmap, 1200};
  ASSERT_EQ(filter.GetSize(), 512 + 255 * 2) << "the first block, and the second one's 255 units";

  std::vector<uint8_t> bytes(filter.GetSize());
  // Set one byte in each of four stored units: first 1 and 9, which lie side by side, then 257 and
  // 511, the first and the last one that the second block stores. That block begins where it would
  // without compression.
  bytes[0] = 1, bytes[3] = 2;
  bytes[512] = 3, bytes[1021] = 4;
  const std::vector<uint8_t> packed = filter.Expand(bytes, /*commonUnit=*/0x8765);

  // All units that weren't stored must have the common value.
  std::vector<uint8_t> expected(1200);
  for (size_t i = 0; i < 1200; i += 2) {
    const size_t unit = i / 2;
    if ((unit < 256 && unit != 1 && unit != 9) || unit == 256 || unit >= 512) {
      expected[i] = 0x65, expected[i + 1] = 0x87;
    }
  }
  // The bytes that were set must be in the units 1, 9, 257 and 511 again.
  expected[2] = 1, expected[19] = 2, expected[514] = 3, expected[1023] = 4;
  EXPECT_EQ(packed, expected);
}

}  // namespace
}  // namespace quiren::host::zuna
