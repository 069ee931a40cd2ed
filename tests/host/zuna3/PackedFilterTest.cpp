// How filters lie in memory for ZUNA 3.0, packed and compressed. The accelerator reads a filter in
// 16 lanes at the same time. In memory, the lanes follow each other.

#include <gmock/gmock.h>

#include <random>

#include "host/zuna3/PackedFilter.h"

namespace quiren::host::zuna3 {
namespace {

using enum ConvolutionFunction;
using enum DataFormat;
using testing::ElementsAre;
using testing::Pair;
using testing::ThrowsMessage;

// Reads a packed filter in which the byte at offset `byte` is 7 and all others are 0. Returns the
// index and the value of each weight that isn't 0.
std::vector<std::pair<size_t, int>> ReadWithOneByte(const FilterFields& fields, uint64_t byte) {
  std::vector<uint8_t> bytes(fields.GetSize());
  bytes.at(byte) = 7;
  std::vector<std::pair<size_t, int>> found;
  const std::vector<uint16_t> weights = ReadPackedFilter(fields, bytes);
  for (size_t i = 0; i < weights.size(); ++i) {
    if (weights[i] != 0) found.emplace_back(i, weights[i]);
  }
  return found;
}

// Fills one byte of a packed filter, and checks to which weight it belongs. The comment of a case
// tells which weight that is.
//
// Outputs are spread over the lanes. In a lane, the weights of 4 inputs of 8 bits, or of 2 inputs
// of 16 bits, lie side by side. Such a pack is followed by those of other outputs that share the
// lane, and then by that of the next tap, which is a position in the filter's window. The packs of
// the next inputs follow after all taps.
TEST(PackedFilter, FindsEachWeight) {
  const struct {
    const char* name;
    FilterFields fields;
    size_t weight;        // its index in the order slice, output, layer, row, column, input
    uint64_t lane, byte;  // where it lies: the lane, and the offset in it
  } kCases[] = {
      // Output 17, row 1, column 2, input 4. Outputs 0 to 15 come first, and take 5 rows of 16
      // bytes in each lane. Then come 9 packs for inputs 0 to 3, and 5 taps before this one.
      {"singly",
       {.dde_wt_k = 20, .dde_wt_h = 3, .dde_wt_w = 3, .wt_c = 5, .wt_bank_pitch = 10},
       ((17 * 3 + 1) * 3 + 2) * 5 + 4,
       1,
       5 * 16 + (9 + 5) * 4},
      // Output 20, row 1, column 2, input 3. Outputs 4 and 20 share lane 4, pack by pack. Because
      // of the stride, this tap is number 7 and not 5.
      {"in pairs, 16 bits, stride 2",
       {.dde_it_mode = k16,
        .dde_conv_weight_mode = 1,
        .dde_wt_k = 40,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_c = 6,
        .dde_stride_h = 2,
        .dde_stride_w = 2,
        .wt_bank_pitch = 28},
       ((20 * 3 + 1) * 3 + 2) * 6 + 3,
       4,
       ((9 + 7) * 2 + 1) * 4 + 2},
      // Output 70, input 1. Outputs 0 to 63 come first, and take 15 rows in each lane. Outputs 68
      // to 71 share lane 4. Only the remainder of 10 / 4 counts as channels that aren't read.
      {"in fours, behind two channels that aren't read",
       {.dde_conv_weight_mode = 2,
        .dde_wt_k = 100,
        .wt_c = 58,
        .dde_front_invalid_c_size = 10,
        .wt_bank_pitch = 30},
       70 * 58 + 1,
       4,
       15 * 16 + 2 * 4 + 3},
      // Output 9, row 2, column 1, input 0. Outputs 1 and 9 share lane 1. The taps of columns 0 and
      // 2 come first, so this one is number 8, the last one.
      {"for two pixels at once",
       {.dde_ob_c_2XACC = true,
        .dde_wt_k = 10,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_c = 3,
        .wt_bank_pitch = 5},
       ((9 * 3 + 2) * 3 + 1) * 3,
       1,
       (8 * 2 + 1) * 4},
      // Output 2, row 1, column 0, input 2. There are 9 packs for inputs 0 and 1, and 6 taps before
      // this one: the four corners, and the middle of the first and the last row.
      {"for four pixels at once, halves",
       {.dde_it_mode = kHalf,
        .dde_blk_0_cfg = 9,
        .dde_wt_k = 3,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_c = 3,
        .wt_bank_pitch = 5},
       ((2 * 3 + 1) * 3 + 0) * 3 + 2,
       2,
       (9 + 6) * 4},
      // Output 5, input 7. Outputs 4 to 7 share lane 4. A pack has 2 bytes.
      {"fully connected, 16 bits with an Int8 filter",
       {.dde_func = kFullyConnected,
        .dde_it_mode = k16With8BitFilter,
        .dde_wt_k = 8,
        .wt_c = 10,
        .wt_bank_pitch = 3},
       5 * 10 + 7,
       4,
       (3 * 4 + 1) * 2 + 1},
      // Slice 3, output 2, column 1, input 0. Each of the four slices takes a row of 16 bytes in
      // each lane.
      {"transposed",
       {.dde_wt_k = 16,
        .dde_wt_w = 2,
        .wt_c = 4,
        .dde_stride_h = 2,
        .dde_stride_w = 2,
        .dde_deconv_en = true,
        .wt_bank_pitch = 4},
       ((3 * 16 + 2) * 2 + 1) * 4,
       2,
       3 * 16 + 4},
      // Output 16, layer 1, column 1, input 2. Output 0 comes first in lane 0, and takes 2 rows. A
      // layer has 12 bytes.
      {"three dimensions",
       {.dde_wt_k = 17,
        .dde_wt_w = 3,
        .wt_c = 4,
        .conv3d_en = true,
        .conv3d_df = 2,
        .wt_bank_pitch = 4},
       ((16 * 2 + 1) * 3 + 1) * 4 + 2,
       0,
       2 * 16 + 12 + 4 + 2},
      // Output 37, row 1, column 2. In depthwise filters, a row of 16 bytes has several taps of
      // neighbouring outputs. The rows of these outputs are spread over four lanes.
      {"depthwise",
       {.dde_func = kDepthwise,
        .dde_conv_weight_mode = 3,
        .dde_wt_k = 40,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_bank_pitch = 3},
       (37 * 3 + 1) * 3 + 2,
       7,
       16 + 4 + 1},
      // Output 18, row 2, column 2.
      {"depthwise, halves",
       {.dde_func = kDepthMultiplied,
        .dde_it_mode = kHalfAlias,
        .dde_conv_weight_mode = 3,
        .dde_wt_k = 20,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_bank_pitch = 3},
       18 * 9 + 8,
       3,
       2 * 16},
      // Output 7, row 2, column 2.
      {"depthwise, halves with an Int8 filter",
       {.dde_func = kDepthwise,
        .dde_it_mode = kHalf,
        .dde_dynamic_quant_enable = true,
        .dde_conv_weight_mode = 3,
        .dde_wt_k = 8,
        .dde_wt_h = 3,
        .dde_wt_w = 3,
        .wt_bank_pitch = 1},
       7 * 9 + 8,
       7,
       4},
  };
  for (const auto& [name, fields, weight, lane, byte] : kCases) {
    SCOPED_TRACE(name);
    // A lane has wt_bank_pitch rows of 16 bytes.
    const uint64_t place = lane * fields.wt_bank_pitch * 16 + byte;
    EXPECT_THAT(ReadWithOneByte(fields, place), ElementsAre(Pair(weight, 7)));
    // The next byte is the upper half of a 16-bit weight.
    if (fields.GetWeightSize() == 2) {
      EXPECT_THAT(ReadWithOneByte(fields, place + 1), ElementsAre(Pair(weight, 7 << 8)));
    }
  }
}

// A compressed filter leaves out the weights that have the value dde_sparse_value. A bitmap tells
// which weights are stored.
TEST(PackedFilter, PutsBackTheWeightsThatWereLeftOut) {
  // The weight 9 is left out. A group holds the four weights of an output, and 12 bytes of padding.
  // In each lane, the first tile has one group, and the second tile has two. The weights of output
  // 1 are 1, 9, 9, 2, those of output 17 are all 9, and those of output 33 are 3, 4, 5, 6.
  const FilterFields fields = {.dde_wt_k = 48,
                               .wt_c = 4,
                               .wt_bank_pitch = 8,
                               .wt_compress = true,
                               .wt_psize = 4,
                               .first_tile_c = 16,
                               .tile_c = 32,
                               .dde_sparse_value = 0x1109};  // only the low byte counts: 9
  std::vector<uint8_t> bytes(fields.GetSize());

  // Fill lane 1, which has outputs 1, 17 and 33. A lane has 8 rows of 16 bytes, and each tile has 4
  // of them. A group has a row for the bitmap, and then its stored weights, if there are any.
  uint8_t* const lane = &bytes[1 * 8 * 16];
  lane[0] = 0b1001, lane[16] = 1, lane[17] = 2;
  lane[64] = 0, lane[80] = 0b1111;  // the first group stores no weights, only its bitmap
  lane[96] = 3, lane[97] = 4, lane[98] = 5, lane[99] = 6;

  const std::vector<uint16_t> weights = ReadPackedFilter(fields, bytes);
  ASSERT_EQ(weights.size(), 48 * 4u);
  const auto output = [&](size_t o) { return std::span(weights).subspan(4 * o, 4); };
  EXPECT_THAT(output(1), ElementsAre(1, 9, 9, 2));
  EXPECT_THAT(output(17), ElementsAre(9, 9, 9, 9));
  EXPECT_THAT(output(33), ElementsAre(3, 4, 5, 6));

  // Numbers of half precision are left out as a whole. With a single tile, first_tile_c and tile_c
  // don't matter.
  FilterFields halves = {.dde_it_mode = kHalf,
                         .wt_c = 3,
                         .wt_bank_pitch = 2,
                         .wt_compress = true,
                         .wt_psize = 2,
                         .dde_sparse_value = 0x3C00};
  // Only the second of three weights is stored.
  bytes.assign(halves.GetSize(), 0);
  bytes[0] = 0b010, bytes[16] = 0x34, bytes[17] = 0x12;
  EXPECT_THAT(ReadPackedFilter(halves, bytes), ElementsAre(0x3C00, 0x1234, 0x3C00));
}

// Fields that aren't named have their default: a filter with a single 8-bit weight. A filter has
// 256 * wt_bank_pitch bytes: 16 lanes with wt_bank_pitch rows of 16 bytes.
TEST(PackedFilter, ReportsTheFieldThatIsWrong) {
  const struct {
    FilterFields fields;
    const char* text;
  } kCases[] = {
      {{.dde_func = static_cast<ConvolutionFunction>(4)}, "CONV_CFG dde_func is 0x4"},
      {{.dde_wt_k = 0}, "CONV_CFG dde_wt_k is 0x0"},
      {{.wt_bank_pitch = 0}, "CBLD_WT wt_bank_pitch is 0x0: the filter is larger"},
      // Lane 0 has outputs 0 and 16, which need a row each.
      {{.dde_wt_k = 17, .wt_bank_pitch = 1}, "CBLD_WT wt_bank_pitch is 0x1: the filter is larger"},
      {{.wt_bank_pitch = 5}, "CBLD_WT wt_bank_pitch is 0x5: there are 1024 bytes"},
      // Mode 3 is only for depthwise filters.
      {{.dde_conv_weight_mode = 3, .wt_bank_pitch = 1}, "CONV_CFG dde_conv_weight_mode is 0x3"},
      // There are two tiles, but neither has any outputs.
      {{.wt_bank_pitch = 2, .wt_compress = true, .wt_psize = 1}, "CFG_FLOW tile_c is 0x0"},
      // The bitmap fills the tile's only row, and says that weights follow.
      {{.wt_bank_pitch = 1, .wt_compress = true, .wt_psize = 1}, "CBLD_WT wt_psize is 0x1: a tile"},
  };
  const std::vector<uint8_t> bytes(1024, 255);
  for (const auto& [fields, text] : kCases) {
    EXPECT_THAT([&] { ReadPackedFilter(fields, bytes); },
                ThrowsMessage<CommandError>(testing::HasSubstr(text)));
  }
}

// ReadPackedFilter may refuse a filter with CommandError, but must not crash or throw anything
// else.
TEST(PackedFilter, SurvivesRandomFieldsAndBytes) {
  std::mt19937 random(1);
  // Returns a number up to `most`, which is usually small, since small numbers are accepted more
  // often.
  const auto draw = [&](uint32_t most) -> uint32_t {
    return random() % 16 == 0 ? random() % (most + 1) : std::min<uint32_t>(most, 1 + random() % 3);
  };
  std::vector<uint8_t> bytes(1 << 12);
  int read = 0;  // how many filters were accepted
  for (int i = 0; i < 20000; ++i) {
    for (int j = 0; j < 8; ++j) bytes[random() % bytes.size()] = random();
    const FilterFields fields = {.dde_func = static_cast<ConvolutionFunction>(draw(7)),
                                 .dde_it_mode = static_cast<DataFormat>(draw(7)),
                                 .dde_dynamic_quant_enable = random() % 4 == 0,
                                 .dde_conv_weight_mode = draw(3),
                                 .dde_ob_c_2XACC = random() % 4 == 0,
                                 .dde_blk_0_cfg = draw(3) * 3,
                                 .dde_wt_k = draw(65535),
                                 .dde_wt_h = draw(31),
                                 .dde_wt_w = draw(31),
                                 .wt_c = draw(0xFFFFF),
                                 .dde_stride_h = draw(15),
                                 .dde_stride_w = draw(15),
                                 .dde_deconv_en = random() % 4 == 0,
                                 .dde_dilated_en = random() % 4 == 0,
                                 .dde_front_invalid_c_size = draw(15),
                                 .conv3d_en = random() % 4 == 0,
                                 .conv3d_df = draw(15),
                                 .wt_bank_pitch = random() % 2 ? 16 : draw(~0u - 1),
                                 .wt_compress = random() % 4 == 0,
                                 .wt_psize = random() % 2 ? 16 : draw(~0u - 1),
                                 .first_tile_c = draw(65535),
                                 .tile_c = draw(65535)};
    try {
      ReadPackedFilter(fields, bytes);
      ++read;
    } catch (const CommandError&) {
    }
  }
  EXPECT_GT(read, 2000);  // a tenth, so that not only refusals are tested
}

}  // namespace
}  // namespace quiren::host::zuna3
