#include <gmock/gmock.h>

#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using test::PlanVpuCommand;

TEST(VpuConversionsTest, RequantizeOperationDependsOnTheTypes) {
  struct Case {
    std::string text;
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
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i8a[4]*0.5+1 -> u8a[4]*0.5+1").failure, kOtherNumbers);
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i8a[4]*0.5+1 -> u8a[4]*0.25+129").failure,
            kOtherNumbers);
  EXPECT_EQ(PlanVpuCommand<RequantizeLayer>("i16s[4] -> u8a[4]").failure,
            "TypeConvert: Input data type is invalid.");
}

TEST(VpuConversionsTest, QuantizeTilesFitTheMemory) {
  const auto plan = [](const std::string& extents, const LocalMemory& memory) {
    return PlanVpuCommand<QuantizeLayer>("f16[" + extents + "] -> u8a[" + extents + "]*0.5+3", {},
                                         memory)
        .Get<QuantizeParams>();
  };
  const auto whole = plan("1000", LocalMemory(65536, 32768, true));
  EXPECT_EQ(whole.bankIdx, 1);
  EXPECT_EQ(whole.TotInSize, 2000u);
  EXPECT_EQ(whole.TileSize, 2000u);
  EXPECT_EQ(whole.OutTileSize, 1000u);
  EXPECT_EQ(whole.TotTiles, 1u);
  EXPECT_EQ(whole.doubleBuf, 0);
  const auto cut = plan("2,1000", LocalMemory(1030, 2048, true));
  EXPECT_EQ(cut.bankIdx, 0);
  EXPECT_EQ(cut.TileSize, 1024u);
  EXPECT_EQ(cut.TotTiles, 4u);
  EXPECT_EQ(cut.doubleBuf, 1);
}

TEST(VpuConversionsTest, CastTilesFitTheMemory) {
  const auto plan = [](const std::string& text) {
    return PlanVpuCommand<CastLayer>(text, {}, LocalMemory(2048, 4096, true)).Get<CastParams>();
  };
  const auto widened = plan("u8a[1000] -> i32[1000]");
  EXPECT_EQ(widened.TotInSize, 1000u);
  EXPECT_EQ(widened.TotOutSize, 4000u);
  EXPECT_EQ(widened.bankInd, 0);
  EXPECT_EQ(widened.outDataType, 3);
  EXPECT_EQ(widened.TotTiles, 2u);
  EXPECT_EQ(widened.MaxOutTileSize, 2000u);
  EXPECT_EQ(plan("i32[1000] -> u8a[1000]").bankInd, 1);
}

}  // namespace
}  // namespace quiren::vpu
