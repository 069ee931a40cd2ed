#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstring>

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {

// Compression goes through a filter item by item, and leaves out all items with a certain value.
// Returns the size of an item in bytes: 2 for half-precision numbers, and 1 for integers. A 16-bit
// integer consists of two items.
inline uint32_t GetItemSize(qir::DataType filter) { return qir::IsFloat(filter) ? 2 : 1; }

struct FrequentItem {
  uint16_t value = 0;
  uint32_t count = 0;  // how often the value occurs
};
// Returns the value that occurs most often in `bytes`. If several values occur equally often,
// returns the one whose last occurrence is nearest to the beginning.
FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize);

// A filter in the layout for the convolution engine. The engine's sixteen lanes together compute a
// group of outputs at once. `bytes` first has the weights that lane 0 needs, group after group,
// then those that lane 1 needs, and so on.
struct LaneGroups {
  llvm::ArrayRef<uint8_t> bytes;
  size_t groupBytes = 0;      // that one lane needs for a group
  uint32_t groupOutputs = 0;  // that all lanes together compute for a group
  uint32_t outputs = 0;       // of the whole filter
};
// Sets all items from `begin` to `end` to `value`.
inline void FillItems(uint8_t* begin, const uint8_t* end, uint16_t value, uint32_t itemSize) {
  for (; begin != end; begin += itemSize) std::memcpy(begin, &value, itemSize);
}
// Returns the filter without the items that have the value `leftOut`.
CompressedFilter CompressLanes(const LaneGroups& filter, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize);

}  // namespace quiren::zuna::V3_0
