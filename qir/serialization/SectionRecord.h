#pragma once

#include <cstdint>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Bytes under a tag, carried by compiled results, graphs and networks. What the bytes mean is up to
// whoever owns the tag.
struct SectionRecord {
  static constexpr uint32_t kOpOrigins = 1;
  static constexpr uint32_t kGraph = 2;
  // Tags from 2000 belong to the targets.

  SectionRecord() = default;
  SectionRecord(uint32_t tag, std::vector<uint8_t> data)
      : mHeader(uint64_t{tag} << 12 | 0x5EC), mData(std::move(data)) {}

  uint32_t GetTag() const { return mHeader >> 12 & 0xFFF; }

  uint64_t mHeader = 0;
  std::vector<uint8_t> mData;
  QUIREN_STORED(mHeader, mData)
};

}  // namespace quiren
