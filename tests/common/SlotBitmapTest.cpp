#include <gtest/gtest.h>

#include "common/SlotBitmap.h"

namespace quiren {
namespace {

// Of 8 slots, slots 0, 1 and 4 are used. That leaves two free stretches: slots 2 and 3, and slots 5
// to 7. A run of 1 or 2 slots goes to the first, a run of 3 to the second, and 4 fit nowhere.
TEST(SlotBitmap, ReservesARunInTheShortestFreeStretchThatHoldsIt) {
  for (const auto& [count, expected] :
       {std::pair{1u, 2u}, {2u, 2u}, {3u, 5u}, {4u, SlotBitmap::kNone}}) {
    SlotBitmap slots(8);
    for (uint32_t used : {0, 1, 4}) ASSERT_TRUE(slots.ReserveRange(used, 1));
    EXPECT_EQ(slots.FindBestRun(count), expected) << count;
    // 5 slots were free before.
    EXPECT_EQ(slots.free(), expected == SlotBitmap::kNone ? 5 : 5 - count);
  }
}

TEST(SlotBitmap, ReleasedSlotsAreFoundAgain) {
  SlotBitmap slots(200);  // so many that runs cross the words of the bit vector

  // Reserve all slots, by two runs.
  EXPECT_EQ(slots.FindBestRun(130), 0u);
  EXPECT_EQ(slots.FindBestRun(70), 130u);
  EXPECT_EQ(slots.FirstFree(), SlotBitmap::kNone);
  EXPECT_EQ(slots.FindBestRun(1), SlotBitmap::kNone);

  // Release slots 60 to 129, and reserve them again.
  slots.ToggleRange(/*start=*/60, /*count=*/70);
  EXPECT_FALSE(slots.ReserveRange(/*start=*/59, /*count=*/2));   // slot 59 is still in use
  EXPECT_FALSE(slots.ReserveRange(/*start=*/199, /*count=*/2));  // there is no slot 200
  EXPECT_EQ(slots.FindBestRun(0), 60u);                          // reserves nothing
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
