#pragma once

#include <llvm/ADT/BitVector.h>

#include <cstdint>

namespace quiren {

// Equal slots of a memory area, one bit each (set: used), handed out in runs of consecutive slots.
class SlotBitmap {
 public:
  static constexpr uint32_t kNone = UINT32_MAX;

  explicit SlotBitmap(uint32_t slots)
      : usable(slots != 0), used_(slots), free_(slots), hint_(slots ? 0 : kNone) {}

  // Reserves a run in the shortest free stretch that holds it, the first of equally short ones.
  // Answers its first slot, or kNone when no stretch is long enough.
  uint32_t FindBestRun(uint32_t count);
  // Reserves just these slots; false, and nothing reserved, when one of them is used.
  bool ReserveRange(uint32_t start, uint32_t count);
  bool IsRangeFree(uint32_t start, uint32_t count) const;
  // Releases a run that was reserved.
  void ToggleRange(uint32_t start, uint32_t count);

  uint32_t size() const { return used_.size(); }
  // How many slots are free: none while the bitmap is not usable.
  uint32_t free() const { return usable ? free_ : 0; }
  // The lowest free slot, kNone when all are used.
  uint32_t FirstFree() const { return static_cast<uint32_t>(used_.find_first_unset()); }

  // Its owner clears it to take the area out of use for a while.
  bool usable;

 private:
  llvm::BitVector used_;
  uint32_t free_;
  uint32_t hint_;  // every slot below it is used
};

}  // namespace quiren
