#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <cstring>

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"

namespace quiren::zuna::V3_0 {

// Compression leaves out items: bytes, or the halves of floats.
inline uint32_t GetItemSize(qir::DataType filter) { return qir::IsFloat(filter) ? 2 : 1; }

struct FrequentItem {
  uint16_t value = 0;
  uint32_t count = 0;
};
// Of equals the one that got so far first.
FrequentItem FindMostFrequentItem(llvm::ArrayRef<uint8_t> bytes, uint32_t itemSize);

// Sixteen lanes side by side, each of them made of groups of so many bytes.
struct LaneGroups {
  llvm::ArrayRef<uint8_t> bytes;
  size_t groupBytes = 0;
  uint32_t groupOutputs = 0;
  uint32_t outputs = 0;
};
inline void FillItems(uint8_t* begin, const uint8_t* end, uint16_t value, uint32_t itemSize) {
  for (; begin != end; begin += itemSize) std::memcpy(begin, &value, itemSize);
}
CompressedFilter CompressLanes(const LaneGroups& lanes, const FilterTiles& tiles, uint16_t leftOut,
                               uint32_t itemSize);

}  // namespace quiren::zuna::V3_0
