#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstring>

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {

// Compression leaves out single items: half-precision numbers of a filter of floats, otherwise
// bytes.
inline uint32_t GetItemSize(qir::DataType filter) { return qir::IsFloat(filter) ? 2 : 1; }

struct FrequentItem {
  uint16_t value = 0;
  uint32_t count = 0;
};
// If several items are equally frequent, returns the one that reaches this number first.
FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize);

// A filter as a shaper writes it: sixteen lanes, one behind the other. Each lane consists of
// groups, with the weights for the outputs that are computed at once.
struct LaneGroups {
  llvm::ArrayRef<uint8_t> bytes;
  size_t groupBytes = 0;      // of one lane
  uint32_t groupOutputs = 0;  // of all lanes together
  uint32_t outputs = 0;       // of the whole filter
};
// Sets all items from `begin` to `end` to `value`.
inline void FillItems(uint8_t* begin, const uint8_t* end, uint16_t value, uint32_t itemSize) {
  for (; begin != end; begin += itemSize) std::memcpy(begin, &value, itemSize);
}
// Returns the filter without all items that have the value `leftOut`.
CompressedFilter CompressLanes(const LaneGroups& lanes, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize);

}  // namespace quiren::zuna::V3_0
