#pragma once

#include <cstdint>
#include <vector>

#include "qir/serialization/StoredFields.h"

namespace quiren {

// Additional data that is stored with a compiled result, a graph or a network. The tag tells what
// the bytes contain.
struct SectionRecord {
  static constexpr uint32_t kOpOrigins = 1;  // an OpOriginMap
  static constexpr uint32_t kGraph = 2;      // see qir::StoreGraph
  // Backends define tags of their own, from 2000 to 4095.

  SectionRecord() = default;
  SectionRecord(uint32_t tag, std::vector<uint8_t> data)
      : mHeader(uint64_t{tag} << 12 | kMagic), mData(std::move(data)) {}

  uint32_t GetTag() const { return mHeader >> 12 & 0xFFF; }

  uint64_t mHeader = 0;  // magic and tag, from the low end
  std::vector<uint8_t> mData;
  QUIREN_STORED(mHeader, mData)

 private:
  static constexpr uint64_t kMagic = 0x5EC;
};

}  // namespace quiren
