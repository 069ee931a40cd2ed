#include <gtest/gtest.h>

#include "common/SlotBitmap.h"

namespace quiren {
namespace {

TEST(SlotBitmap, TakesTheShortestStretchThatFits) {
  for (const auto& [count, expected] : {std::pair{1u, 2u}, {2u, 2u}, {3u, 5u}, {4u, ~0u}}) {
    SlotBitmap slots(8);
    for (uint32_t used : {0, 1, 4}) ASSERT_TRUE(slots.ReserveRange(used, 1));
    EXPECT_EQ(slots.FindBestRun(count), expected) << count;
    EXPECT_EQ(slots.free(), expected == SlotBitmap::kNone ? 5 : 5 - count);
  }
}

TEST(SlotBitmap, ReleasedSlotsAreFoundAgain) {
  SlotBitmap slots(200);  // runs cross the words of the bit vector
  EXPECT_EQ(slots.FindBestRun(130), 0u);
  EXPECT_EQ(slots.FindBestRun(70), 130u);
  EXPECT_EQ(slots.FirstFree(), SlotBitmap::kNone);
  EXPECT_EQ(slots.FindBestRun(1), SlotBitmap::kNone);
  slots.ToggleRange(60, 70);
  EXPECT_FALSE(slots.ReserveRange(59, 2));
  EXPECT_FALSE(slots.ReserveRange(199, 2));
  EXPECT_EQ(slots.FindBestRun(0), 60u);
  EXPECT_EQ(slots.FindBestRun(70), 60u);
}

TEST(SlotBitmap, NothingFitsWhereNothingIsUsable) {
  SlotBitmap none(0);
  EXPECT_EQ(none.FindBestRun(1), SlotBitmap::kNone);
  SlotBitmap closed(4);
  closed.usable = false;
  EXPECT_EQ(closed.free(), 0u);
  EXPECT_FALSE(closed.ReserveRange(0, 1));
}

}  // namespace
}  // namespace quiren
