#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "common/Arithmetic.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

// The format of images. An image holds the work for one run of the MicroP, the small processor that
// controls the accelerators. It has a header, and for each sub-command another header, the code for
// an accelerator and, except for the VPU, a record that describes the code. A field that refers to
// another part of the image has that part's offset from the start of the image. The records also
// have the device address of their code.

namespace quiren::platforms::kolvex::V1_0 {

#pragma pack(push, 1)

// The start of the image. Behind it come the offsets of the sub-commands' headers, 4 bytes each,
// and 16 unused bytes.
struct ImageHeader {
  static constexpr uint64_t kMagic = 0x3D2070ECE309C231;
  static constexpr uint32_t kSavesPower = 1;  // in `flags`
  enum class Completion : uint32_t { kDone, kTimedOut, kFailed };
  static constexpr uint32_t kOneCore = 1u << 30, kTwoCores = 2u << 30;  // values of `cores`

  // Returns how the last run ended. The MicroP writes that into bits 2 to 5 of `flags`.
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
  // The offset of a table. For each sub-command, it has the number of sub-commands that wait for
  // this one, and then their positions.
  uint32_t successors = 0;
  // The offset of a table with the number of sub-commands that each sub-command waits for.
  uint32_t predecessorCounts = 0;
};
static_assert(sizeof(ImageHeader) == 44);

// The start of a sub-command. Behind it come ZunaFields, EdmaFields or VpuFields, by its type.
struct SubCommandHeader {
  quiren::kolvex::DeviceType type;
  // `driverTime` and `executionTime` are in microseconds. After a run, they tell how long it took.
  // Before a run, `executionTime` is the time that it is expected to take, or 0.
  uint32_t driverTime = 0;
  uint32_t executionTime = 0;
  uint32_t suggestedTime = 0;
  uint32_t bandwidth = 0;
  uint32_t l1Usage = 0;  // bytes of L1, the memory on the chip
  uint8_t unused0 = 0;
  uint8_t boostValue = 100;
  uint16_t unused1 = 0;
  uint32_t l1Context = 0;  // see quiren::kolvex::SubCommandParameter::kL1Context
};
static_assert(sizeof(SubCommandHeader) == 32);

// For ZUNA, the image has the work of a sub-command twice: as one piece of code for a single core,
// and as two pieces for two cores that share the work. The two are empty if only one core can or
// should do the work.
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

// Builds an image from parts. The functions refer to a part by its offset in the image, not by a
// pointer, because `bytes` can move in memory whenever a part is added.
class ImageWriter {
 public:
  // Adds `size` zeros at an offset that is a multiple of `alignment`, and returns that offset.
  uint32_t Add(size_t size, uint32_t alignment) {
    const size_t offset = AlignTo(bytes.size(), alignment);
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
  // Makes the 4 bytes at `offset` refer to another part of the image, which begins at the offset
  // `part`. At first, these bytes contain `part`. MoveTo later adds the image's device address.
  void WriteAddress(uint32_t offset, uint32_t part) {
    Write(offset, part);
    addresses_.push_back(offset);
  }
  // Adds the device address of the image to all addresses that WriteAddress has written.
  void MoveTo(uint32_t deviceAddress) {
    for (const uint32_t offset : addresses_) {
      uint32_t address;
      std::memcpy(&address, &bytes[offset], sizeof(address));
      Write(offset, address + deviceAddress);
    }
  }

  std::vector<uint8_t> bytes;

 private:
  std::vector<uint32_t> addresses_;  // the offsets where WriteAddress has written addresses
};

}  // namespace quiren::platforms::kolvex::V1_0
