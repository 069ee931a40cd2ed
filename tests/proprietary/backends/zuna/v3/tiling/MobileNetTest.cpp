#include <gtest/gtest.h>

#include <sstream>

#include "tests/support/ExpectedText.h"
#include "tests/support/MobileNetFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

// Lists for each optimisation level which flows are joined, their tiles, and the places on the
// chip.
TEST(MobileNet, HasTheExpectedTilesAtEachLevel) {
  const auto flows = MakeMobileNetFlows(bench::MobileNetV1());
  std::string text;
  for (uint32_t level = 0; level < 4; ++level) {
    text += fmt::format("Level {}\n", level);
    const uint32_t untiled = TileInGroups(
        flows, qir::DataType::UInt8Asymmetric, level,
        [&](const TileContext& context, size_t begin, size_t /*end*/) {
          std::istringstream lines(DescribeTiles(context));
          size_t flow = begin;
          for (std::string line; std::getline(lines, line); ++flow) {
            text += fmt::format("{} {}: {}\n", flow == begin ? " " : "  +", flows[flow].name, line);
          }
        });
    EXPECT_EQ(untiled, 0u);
  }
  test::ExpectText(text, QUIREN_TEST_DATA "/MobileNet.txt");
}

}  // namespace
}  // namespace quiren::zuna::V3_0
