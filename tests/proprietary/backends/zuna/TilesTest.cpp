#include <gtest/gtest.h>

#include "proprietary/backends/zuna/Tiles.h"

namespace quiren::zuna {
namespace {

// The generator is told that width and height don't fit, but neither has another size to try.
TEST(TileGeneratorTest, EndsWhenNoOtherSizeIsLeftForTheFailingAxes) {
  const TileAxis fixed{.isGrowing = true};  // from 1 to 1
  TileGenerator generator(fixed, fixed, fixed);
  generator.Step({.isValid = false, .failsW = true, .failsH = true});
  EXPECT_TRUE(generator.isExhausted());
}

}  // namespace
}  // namespace quiren::zuna
