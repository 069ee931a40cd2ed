#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/support/MobileNetFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

// Which flows are joined, in which tiles they run, and where everything lies.
TEST(MobileNet, HasTiles) {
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
  std::ostringstream expected;
  expected << std::ifstream(QUIREN_TEST_DATA "/MobileNet.txt").rdbuf();
  const std::string path = testing::TempDir() + "ZunaTiles.txt";
  std::ofstream(path) << text;
  EXPECT_EQ(text, expected.str()) << "If that is right, copy " << path;
}

}  // namespace
}  // namespace quiren::zuna::V3_0
