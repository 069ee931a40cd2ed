#include <gtest/gtest.h>

#include "proprietary/backends/zuna/Tiles.h"

namespace quiren::zuna {
namespace {

// The generator goes through the sizes that a tile can have. Here, it is told that the width and
// the height don't fit, but neither has another size to try. So the search must end.
TEST(TileGeneratorTest, EndsWhenNoOtherSizeIsLeftForTheFailingAxes) {
  const TileAxis fixed{.isGrowing = true};  // has only the size 1
  TileGenerator generator(fixed, fixed, fixed);
  generator.Step({.isValid = false, .failsW = true, .failsH = true});
  EXPECT_TRUE(generator.isExhausted());
}

}  // namespace
}  // namespace quiren::zuna
