#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "quiren/proprietary/kolvex/Kolvex.h"

// The image that the MicroP works through. Fields that lead to other parts of it are offsets from
// its start; what accelerators read themselves has device addresses.

namespace quiren::platforms::kolvex::V1_0 {

#pragma pack(push, 1)

// The offsets of the sub-commands' headers follow, then 16 bytes that nobody uses.
struct ImageHeader {
  static constexpr uint64_t kMagic = 0x3D2070ECE309C231;
  static constexpr uint32_t kPrefersSpeed = 1;  // in `flags`
  enum class Completion : uint32_t { kDone, kTimedOut, kFailed };
  static constexpr uint32_t kOneCore = 1u << 30, kTwoCores = 2u << 30;

  Completion GetCompletion() const { return static_cast<Completion>(flags >> 2 & 0xF); }

  uint64_t magic = kMagic;
  uint64_t unused = 0;
  uint8_t alwaysOne = 1;
  uint8_t priority = 0;
  uint16_t abortTime = 0;
  uint16_t deadline = 0;
  uint16_t processId = 0;
  uint32_t flags = 0;  // the MicroP adds how it has ended
  uint32_t cores = kOneCore;
  uint32_t subCommandCount = 0;
  // For each sub-command how many wait for it, and which; and for how many it waits itself.
  uint32_t successors = 0;
  uint32_t predecessorCounts = 0;
};
static_assert(sizeof(ImageHeader) == 44);

// What follows depends on the type.
struct SubCommandHeader {
  quiren::kolvex::DeviceType type;
  uint32_t driverTime = 0;     // microseconds, by the MicroP
  uint32_t executionTime = 0;  // the same; before a run what to expect
  uint32_t suggestedTime = 0;
  uint32_t bandwidth = 0;
  uint32_t vlmUsage = 0;
  uint8_t unused0 = 0;
  uint8_t boostValue = 100;
  uint16_t unused1 = 0;
  uint32_t vlmContext = 0;
};
static_assert(sizeof(SubCommandHeader) == 32);

// For each code: the result's own, which one core runs, and those of two cores. These are empty
// where one core does it all.
struct ZunaFields {
  uint32_t recordSize = 0;
  uint32_t records[3] = {};  // Zuna1Metadata
  uint32_t counters = 0;     // they aren't used
  uint32_t codes[3] = {};
};
static_assert(sizeof(ZunaFields) == 32);

struct EdmaFields {
  uint32_t recordSize = 0;
  uint32_t record = 0;  // EdmaMetadata
  uint32_t code = 0;
};

struct VpuFields {
  uint32_t size = 0;
  uint32_t stream = 0;
  uint32_t allOnes = ~0u;
};

#pragma pack(pop)

// Puts an image together. Records are found by their offsets, since all moves when something is
// added.
class ImageWriter {
 public:
  // Zeros from the next multiple of the alignment on. Answers where.
  uint32_t Add(size_t size, uint32_t alignment) {
    const size_t offset = (bytes.size() + alignment - 1) / alignment * alignment;
    bytes.resize(offset + size);
    return static_cast<uint32_t>(offset);
  }
  template <typename T>
  uint32_t Add(std::span<const T> data, uint32_t alignment) {
    const uint32_t offset = Add(data.size_bytes(), alignment);
    if (!data.empty()) std::memcpy(&bytes[offset], data.data(), data.size_bytes());
    return offset;
  }
  template <typename T>
  uint32_t AddRecord(const T& record, uint32_t alignment) {
    return Add(std::span<const T>(&record, 1), alignment);
  }
  template <typename T>
  void Write(uint32_t offset, const T& value) {
    std::memcpy(&bytes[offset], &value, sizeof(value));
  }
  // The field gets the device address of a part, once the image has its place.
  void WriteAddress(uint32_t offset, uint32_t part) {
    Write(offset, part);
    addresses_.push_back(offset);
  }
  void MoveTo(uint32_t deviceAddress) {
    for (const uint32_t offset : addresses_) {
      uint32_t address;
      std::memcpy(&address, &bytes[offset], sizeof(address));
      Write(offset, address + deviceAddress);
    }
  }

  std::vector<uint8_t> bytes;

 private:
  std::vector<uint32_t> addresses_;
};

}  // namespace quiren::platforms::kolvex::V1_0
