#include "host/zuna3/MemoryRegion.h"

namespace quiren::host::zuna3 {

MemoryRegion::MemoryRegion(const zuna::Address& address, const zuna::TensorMemory& layout,
                           uint32_t elementSize)
    : bytes_(layout.ToBytes(elementSize)), range_(GetSpannedRange(bytes_)) {
  const Extents& extents = layout.extents;
  if (extents.CountPixels() == 0 || extents.channels == 0) address.Refuse("its tensor is empty");

  // So far, `bytes_` and `range_` count from `address` on. Let them count from address 0 of this
  // process.
  const uint8_t* const begin = address.GetBytes(range_.begin, range_.end - range_.begin);
  const int64_t distance = reinterpret_cast<intptr_t>(begin) - range_.begin;
  bytes_.offset += distance;
  range_.begin += distance;
  range_.end += distance;
}

MemoryRegion::MemoryRegion(const zuna::Address& address, uint64_t size)
    : MemoryRegion(address, {.extents = {.channels = static_cast<uint32_t>(zuna::LimitSize(size))}},
                   /*elementSize=*/1) {}

}  // namespace quiren::host::zuna3
