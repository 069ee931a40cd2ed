#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>

namespace quiren::img {

// The blob is the compiled form of a network for the IMG backend, as it is stored:
//
//   BlobHeader | IoRecord for each output | IoRecord for each input | u32 binary size | binary
//
// The binary is the network as the GPU vendor's library has compiled it.
struct BlobHeader {
  static constexpr uint64_t kVersion = 5880011;

  uint64_t version = kVersion;
  uint32_t recordsEnd = 0;  // the offset of the binary size, in bytes
  uint32_t unused = 0;
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
};
static_assert(sizeof(BlobHeader) == 24);

// An input or output of the network.
struct IoRecord {
  uint32_t size = 0;  // in bytes
  uint32_t unused = 0;
  uint64_t address = 0;  // of its data in host memory, written before an inference
};
static_assert(sizeof(IoRecord) == 16);

// Returns the offset in bytes at which the records of `ioCount` inputs and outputs end.
constexpr uint64_t GetRecordsEnd(uint64_t ioCount) {
  return sizeof(BlobHeader) + ioCount * sizeof(IoRecord);
}
// Returns the offset of the address in record i, in bytes from the start of the blob.
constexpr uint32_t GetAddressOffset(uint32_t i) {
  return GetRecordsEnd(i) + offsetof(IoRecord, address);
}

// Returns the size of a blob in bytes, or std::nullopt if 32 bits can't hold it.
constexpr std::optional<uint32_t> GetBlobSize(uint64_t ioCount, uint64_t binarySize) {
  // Behind the records come a field of 4 bytes, which holds `binarySize`, and the binary. The size
  // of both is rounded up to a multiple of 4. The 7 is 4 for the field, and 3 for rounding up.
  const uint64_t size = GetRecordsEnd(ioCount) + ((binarySize + 7) & ~uint64_t{3});
  return std::in_range<uint32_t>(size) ? std::optional<uint32_t>(size) : std::nullopt;
}

struct Blob {
  std::span<const IoRecord> outputs;
  std::span<const IoRecord> inputs;
  std::span<const uint8_t> binary;

  // Finds the parts of a blob. Returns std::nullopt if `code` ends too early, or if the header's
  // numbers don't fit each other.
  static std::optional<Blob> Read(std::span<const uint8_t> code) {
    if (code.size() < sizeof(BlobHeader)) return std::nullopt;
    const auto& header = reinterpret_cast<const BlobHeader&>(*code.data());
    const uint64_t ioCount = uint64_t{header.inputCount} + header.outputCount;
    const uint64_t binaryBegin = uint64_t{header.recordsEnd} + sizeof(uint32_t);
    if (header.recordsEnd != GetRecordsEnd(ioCount) || binaryBegin > code.size()) {
      return std::nullopt;
    }
    const auto binarySize = reinterpret_cast<const uint32_t&>(code[header.recordsEnd]);
    if (binarySize > code.size() - binaryBegin) return std::nullopt;

    const auto* records = reinterpret_cast<const IoRecord*>(&code[sizeof(BlobHeader)]);
    return Blob{{records, header.outputCount},
                {records + header.outputCount, header.inputCount},
                code.subspan(binaryBegin, binarySize)};
  }
};

}  // namespace quiren::img
