#pragma once

#include <llvm/ADT/BitVector.h>

#include <cstdint>

namespace quiren {

// Allocates runs of consecutive slots in a memory area that is divided into slots of equal size.
class SlotBitmap {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;  // stands for no slot

  explicit SlotBitmap(uint32_t slots)
      : usable(slots != 0), used_(slots), free_(slots), hint_(slots ? 0 : kNone) {}

  // Reserves `count` consecutive slots in the shortest free stretch that has as many, and returns
  // the first of these slots. Returns kNone if they can't be reserved, for instance while `usable`
  // is false.
  uint32_t FindBestRun(uint32_t count);
  // Reserves the `count` slots from `start` on. Returns false, and reserves none, if one of them is
  // in use or doesn't exist, or while `usable` is false.
  bool ReserveRange(uint32_t start, uint32_t count);
  bool IsRangeFree(uint32_t start, uint32_t count) const;
  // Releases the `count` slots from `start` on, which must all be reserved. In spite of its name,
  // this function never reserves slots.
  void ToggleRange(uint32_t start, uint32_t count);

  uint32_t size() const { return used_.size(); }
  // Returns how many slots are free, or 0 while `usable` is false.
  uint32_t free() const { return usable ? free_ : 0; }
  // Returns the lowest free slot, even while `usable` is false, or kNone if there is none.
  uint32_t FirstFree() const { return static_cast<uint32_t>(used_.find_first_unset()); }

  // The owner can set this to false to refuse all allocations for a while.
  bool usable;

 private:
  llvm::BitVector used_;
  uint32_t free_;  // how many slots are free, whether the area is usable or not
  uint32_t hint_;  // where to start looking for free slots: all slots below are used
};

}  // namespace quiren
