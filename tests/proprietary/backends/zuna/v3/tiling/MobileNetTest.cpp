#include <gtest/gtest.h>

#include <sstream>

#include "tests/support/ExpectedText.h"
#include "tests/support/MobileNetFlows.h"

namespace quiren::zuna::V3_0 {
namespace {

// Cuts a MobileNet V1 into tiles at each optimisation level, and compares a description of them
// with MobileNet.txt. A flow is what the engines do for a layer. Each flow gives a line, and a flow
// that is joined with the one before it begins with "+". For example, this line
//
//   convolution: 1x2x1 of 112x56x32, input 1024-1503 1504-1983, filter 768-776 777-785, banks 0-15
//
// tells the number of tiles along the width, the height and the channels, then the size of the
// first tile. Input and filter have one or two places each in the convolution buffer, in rows. The
// banks are those of the share buffer.
//
// A difference means that the search finds other tiles or places, which needn't be worse.
TEST(MobileNet, HasTheExpectedTilesAtEachLevel) {
  const auto flows = MakeMobileNetFlows(bench::MobileNetV1());
  std::string text;
  for (uint32_t level = 0; level < 4; ++level) {
    text += fmt::format("Level {}\n", level);
    // The number of flows for which there are no tiles, not even alone.
    const uint32_t untiled = TileInGroups(
        flows, qir::DataType::UInt8Asymmetric, level,
        [&](const TileContext& context, size_t begin, size_t /*end*/) {
          std::istringstream lines(DescribeTiles(context));
          size_t flow = begin;  // the first flow of a group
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
