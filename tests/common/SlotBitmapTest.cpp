#include <gtest/gtest.h>

#include "common/SlotBitmap.h"

namespace quiren {
namespace {

// Slots 0, 1 and 4 are used. That leaves slots 2 and 3, and slots 5 to 7.
TEST(SlotBitmap, ReservesARunInTheShortestFreeStretchThatHoldsIt) {
  for (const auto& [count, expected] :
       {std::pair{1u, 2u}, {2u, 2u}, {3u, 5u}, {4u, SlotBitmap::kNone}}) {
    SlotBitmap slots(8);
    for (uint32_t used : {0, 1, 4}) ASSERT_TRUE(slots.ReserveRange(used, 1));
    EXPECT_EQ(slots.FindBestRun(count), expected) << count;
    EXPECT_EQ(slots.free(), expected == SlotBitmap::kNone ? 5 : 5 - count);
  }
}

TEST(SlotBitmap, ReleasedSlotsAreFoundAgain) {
  SlotBitmap slots(200);  // so many that runs cross the words of the bit vector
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

TEST(SlotBitmap, AnEmptyOrUnusableBitmapHasNoFreeSlot) {
  SlotBitmap empty(0);
  EXPECT_EQ(empty.FindBestRun(1), SlotBitmap::kNone);
  SlotBitmap unusable(4);
  unusable.usable = false;
  EXPECT_EQ(unusable.free(), 0u);
  EXPECT_FALSE(unusable.ReserveRange(0, 1));
}

}  // namespace
}  // namespace quiren
