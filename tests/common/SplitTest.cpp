#include <gmock/gmock.h>

#include "common/Split.h"

namespace quiren::util {
namespace {

using testing::ElementsAre;

TEST(Split, CutsAtEachDelimiterAndKeepsEmptyPieces) {
  EXPECT_THAT(Split("a,b,", ","), ElementsAre("a", "b", ""));
  EXPECT_THAT(Split("", ","), ElementsAre(""));
  // Each character of the second argument is a delimiter.
  EXPECT_THAT(Split("a;b,c", ",;"), ElementsAre("a", "b", "c"));
}

}  // namespace
}  // namespace quiren::util
