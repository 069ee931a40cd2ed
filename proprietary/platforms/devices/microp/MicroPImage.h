#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "quiren/proprietary/kolvex/Kolvex.h"

// The image that the MicroP, the small processor that controls the accelerators, works through: a
// header, and for each sub-command a header of its own, the code and a record about the code. Where
// a field refers to another part of the image it has that part's offset from the start of the
// image. Only records that an accelerator reads itself have device addresses.

namespace quiren::platforms::kolvex::V1_0 {

#pragma pack(push, 1)

// The start of the image. Behind it come the offsets of the sub-commands' headers, 4 bytes each,
// and 16 unused bytes.
struct ImageHeader {
  static constexpr uint64_t kMagic = 0x3D2070ECE309C231;
  static constexpr uint32_t kPrefersSpeed = 1;  // in `flags`
  enum class Completion : uint32_t { kDone, kTimedOut, kFailed };
  static constexpr uint32_t kOneCore = 1u << 30, kTwoCores = 2u << 30;  // values of `cores`

  // How the last run ended. The MicroP writes it into bits 2 to 5 of `flags`.
  Completion GetCompletion() const { return static_cast<Completion>(flags >> 2 & 0xF); }

  uint64_t magic = kMagic;
  uint64_t unused = 0;
  uint8_t alwaysOne = 1;
  uint8_t priority = 0;
  uint16_t abortTime = 0;  // milliseconds
  uint16_t deadline = 0;   // milliseconds
  uint16_t processId = 0;
  uint32_t flags = 0;
  uint32_t cores = kOneCore;  // how many ZUNA cores work together
  uint32_t subCommandCount = 0;
  // The offset of a table that has for each sub-command the number of those that wait for it,
  // followed by their positions.
  uint32_t successors = 0;
  // The offset of a table that has for each sub-command the number of those that it waits for.
  uint32_t predecessorCounts = 0;
};
static_assert(sizeof(ImageHeader) == 44);

// The start of a sub-command. Behind it come ZunaFields, EdmaFields or VpuFields, by its type.
struct SubCommandHeader {
  quiren::kolvex::DeviceType type;
  // Both in microseconds, and written by the MicroP. Before a run `executionTime` is the expected
  // one.
  uint32_t driverTime = 0;
  uint32_t executionTime = 0;
  uint32_t suggestedTime = 0;
  uint32_t bandwidth = 0;
  uint32_t vlmUsage = 0;  // bytes of the memory on the chip
  uint8_t unused0 = 0;
  uint8_t boostValue = 100;
  uint16_t unused1 = 0;
  uint32_t vlmContext = 0;  // see quiren::kolvex::SubCommandParameter::kVlmContext
};
static_assert(sizeof(SubCommandHeader) == 32);

// The image has three pieces of code for a result: one that a single core runs, and two for cores
// that share the work. The latter are empty if the work can't be shared.
struct ZunaFields {
  uint32_t recordSize = 0;
  uint32_t records[3] = {};  // the offset of each piece's Zuna1Metadata
  uint32_t counters = 0;     // unused: performance counters
  uint32_t codes[3] = {};    // the offset of each piece
};
static_assert(sizeof(ZunaFields) == 32);

struct EdmaFields {
  uint32_t recordSize = 0;
  uint32_t record = 0;  // the offset of an EdmaMetadata
  uint32_t code = 0;    // the offset of the code
};

struct VpuFields {
  uint32_t size = 0;    // of the command stream that the VPU's driver has prepared, in bytes
  uint32_t stream = 0;  // its offset
  uint32_t allOnes = ~0u;
};

#pragma pack(pop)

// Puts an image together. Its functions take and return offsets, not pointers, since the bytes can
// move in memory whenever some are added.
class ImageWriter {
 public:
  // Adds `size` zeros, from the next multiple of the alignment on. Returns their offset.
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
  // Makes MoveTo write the device address of the part with offset `part` to `offset`.
  void WriteAddress(uint32_t offset, uint32_t part) {
    Write(offset, part);
    addresses_.push_back(offset);
  }
  // Completes the addresses, once the device address of the image is known.
  void MoveTo(uint32_t deviceAddress) {
    for (const uint32_t offset : addresses_) {
      uint32_t address;
      std::memcpy(&address, &bytes[offset], sizeof(address));
      Write(offset, address + deviceAddress);
    }
  }

  std::vector<uint8_t> bytes;

 private:
  std::vector<uint32_t> addresses_;  // the offsets of all addresses
};

}  // namespace quiren::platforms::kolvex::V1_0
