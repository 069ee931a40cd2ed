#include <gtest/gtest.h>

#include "proprietary/backends/zuna/Tiles.h"

namespace quiren::zuna {
namespace {

TEST(TileGeneratorTest, EndsWhenSidesAtFaultHaveNoOtherSize) {
  const TileAxis fixed{.isGrowing = true};
  TileGenerator generator(fixed, fixed, fixed);
  generator.Step({.isValid = false, .failsW = true, .failsH = true});
  EXPECT_TRUE(generator.isExhausted());
}

}  // namespace
}  // namespace quiren::zuna
