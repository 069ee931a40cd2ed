#include "common/SlotBitmap.h"

#include <algorithm>

#include "common/Log.h"

namespace quiren {

// Reserves `count` consecutive slots where they fit most tightly, which leaves long free stretches
// for larger requests. Returns the first of these slots, or kNone.
uint32_t SlotBitmap::FindBestRun(uint32_t count) {
  if (count == 0) return hint_;  // nothing is reserved, so any position will do
  if (count > free()) return kNone;

  // Look at all free stretches, and remember the shortest one that is long enough. All slots below
  // `hint_` are in use.
  uint32_t best = kNone;
  uint32_t best_length = kNone;  // the highest number there is, so any length is shorter
  uint32_t position = hint_;
  while (position < size()) {
    // The next free stretch reaches from `begin` to the slot before `end`.
    const int begin = used_.find_first_unset_in(position, size());
    if (begin < 0) break;
    const int next_used = used_.find_first_in(begin, size());
    const uint32_t end = next_used < 0 ? size() : next_used;
    position = end;

    const uint32_t length = end - begin;
    if (length >= count && length < best_length) {
      best = begin;
      best_length = length;
    }
  }
  if (best != kNone) ReserveRange(best, count);
  return best;
}

bool SlotBitmap::ReserveRange(uint32_t start, uint32_t count) {
  if (count == 0) return true;
  if (count > free() || !IsRangeFree(start, count)) return false;
  used_.set(start, start + count);
  free_ -= count;
  hint_ = start == hint_ ? start + count : std::min(FirstFree(), size());
  return true;
}

bool SlotBitmap::IsRangeFree(uint32_t start, uint32_t count) const {
  if (start > size() || count > size() - start) return false;
  return count == 0 || used_.find_first_in(start, start + count) < 0;
}

void SlotBitmap::ToggleRange(uint32_t start, uint32_t count) {
  if (count == 0) return;
  QUIREN_CHECK(start < size() && count <= size() - start);
  QUIREN_CHECK(used_.find_first_unset_in(start, start + count) < 0);
  used_.reset(start, start + count);
  free_ += count;
  hint_ = std::min(hint_, start);
}

}  // namespace quiren
