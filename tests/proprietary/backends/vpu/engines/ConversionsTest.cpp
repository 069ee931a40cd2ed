#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

// The DSP has two operations for a RequantizeLayer. REQUANT changes the scale and the zero point of
// UInt8 data. TYPECONVERT converts between UInt8 and Int8. It only adds or subtracts 128, so the
// scales must be the same, and the zero points must differ by 128.
TEST(VpuConversionsTest, RequantizeOperationDependsOnTheTypes) {
  struct Case {
    std::string text;  // "u8a[4]*0.5+1" is UInt8 data with the scale 0.5 and the zero point 1
    OpType expected;
  };
  for (const Case& c : std::vector<Case>{{"u8a[4]*0.5+1 -> u8a[4]*0.25+3", OpType::REQUANT},
                                         {"i8a[4]*0.5+1 -> u8a[4]*0.5+129", OpType::TYPECONVERT},
                                         {"u8a[4]*0.5+1 -> i8a[4]*0.5+-127", OpType::TYPECONVERT},
                                         {"u8a[4]*0.5+128 -> i8s[4]*0.5", OpType::TYPECONVERT}}) {
    const auto command = PlanVpuCommand<RequantizeLayer>(c.text);
    EXPECT_EQ(command.failure, "") << c.text;
    EXPECT_EQ(command.record.opType, c.expected) << c.text;
  }

  constexpr char kOtherNumbers[] =
      "TypeConvert: input and output should stand for the same numbers.";
  // The same zero point.
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i8a[4]*0.5+1 -> u8a[4]*0.5+1").failure, kOtherNumbers);
  // Another scale.
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i8a[4]*0.5+1 -> u8a[4]*0.25+129").failure,
            kOtherNumbers);
  // Neither operation takes 16-bit data.
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i16s[4] -> u8a[4]").failure,
            "TypeConvert: Input data type is invalid.");
}

TEST(VpuConversionsTest, QuantizeTilesFitTheMemory) {
  // Plans the conversion of half-precision numbers, which have 2 bytes, to 8-bit ones.
  const auto plan = [](const std::string& extents, const LocalMemory& memory) {
    return PlanVpuCommand<QuantizeLayer>("f16[" + extents + "] -> u8a[" + extents + "]*0.5+3", {},
                                         memory)
        .Get<QuantizeParams>();
  };

  // 1000 numbers fit into the smaller bank, so they are one tile. Sizes are in bytes.
  const auto whole =
      plan("1000", LocalMemory(/*bank0=*/65536, /*bank1=*/32768, /*isContiguous=*/true));
  EXPECT_EQ(whole.bankIdx, 1);  // the smaller bank
  EXPECT_EQ(whole.TotInSize, 2000u);
  EXPECT_EQ(whole.TileSize, 2000u);
  EXPECT_EQ(whole.OutTileSize, 1000u);
  EXPECT_EQ(whole.TotTiles, 1u);
  EXPECT_EQ(whole.doubleBuf, 0);

  // 2000 numbers, that is, 4000 bytes, are larger than the smaller bank. A tile fills this bank,
  // but is a multiple of 64 bytes.
  const auto cut =
      plan("2,1000", LocalMemory(/*bank0=*/1030, /*bank1=*/2048, /*isContiguous=*/true));
  EXPECT_EQ(cut.bankIdx, 0);
  EXPECT_EQ(cut.TileSize, 1024u);
  EXPECT_EQ(cut.TotTiles, 4u);
  EXPECT_EQ(cut.doubleBuf, 1);
}

// The operand and the result of a CastLayer lie in different banks. The one with the larger
// elements gets the larger bank, which is bank 1 here. `bankInd` is the bank of the operand.
TEST(VpuConversionsTest, CastTilesFitTheMemory) {
  const LocalMemory memory(/*bank0=*/2048, /*bank1=*/4096, /*isContiguous=*/true);
  const auto plan = [&](const std::string& text) {
    return PlanVpuCommand<CastLayer>(text, {}, memory).Get<CastParams>();
  };
  const auto widened = plan("u8a[1000] -> i32[1000]");
  EXPECT_EQ(widened.TotInSize, 1000u);
  EXPECT_EQ(widened.TotOutSize, 4000u);
  EXPECT_EQ(widened.bankInd, 0);
  EXPECT_EQ(widened.outDataType, 3);  // kDataInt32

  // Each bank has two buffers, so a tile of the result can have up to 4096 / 2 bytes. The 4000
  // bytes are cut into two equal tiles.
  EXPECT_EQ(widened.TotTiles, 2u);
  EXPECT_EQ(widened.MaxOutTileSize, 2000u);

  EXPECT_EQ(plan("i32[1000] -> u8a[1000]").bankInd, 1);
}

}  // namespace
}  // namespace quiren::vpu
