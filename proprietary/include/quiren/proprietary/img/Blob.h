#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>

namespace quiren::img {

// The code of an IMG result, as it is stored:
//
//   BlobHeader | outputs: IoRecord... | inputs: IoRecord... | size of the binary: u32 | binary
struct BlobHeader {
  static constexpr uint64_t kVersion = 5880011;

  uint64_t version = kVersion;
  uint32_t recordsEnd = 0;  // where the size of the binary stands
  uint32_t unused = 0;
  uint32_t inputCount = 0;
  uint32_t outputCount = 0;
};
static_assert(sizeof(BlobHeader) == 24);

struct IoRecord {
  uint32_t size = 0;
  uint32_t unused = 0;
  uint64_t address = 0;  // in host memory, filled in by a relocation
};
static_assert(sizeof(IoRecord) == 16);

// Where a blob of so many inputs and outputs has its binary's size.
constexpr uint64_t GetRecordsEnd(uint64_t ioCount) {
  return sizeof(BlobHeader) + ioCount * sizeof(IoRecord);
}
// The place in the code that takes the address of record i.
constexpr uint32_t GetAddressOffset(uint32_t i) {
  return GetRecordsEnd(i) + offsetof(IoRecord, address);
}

// A multiple of 4. Nothing when the fields can't hold it.
constexpr std::optional<uint32_t> GetBlobSize(uint64_t ioCount, uint64_t binarySize) {
  const uint64_t size = GetRecordsEnd(ioCount) + ((binarySize + 7) & ~uint64_t{3});
  return std::in_range<uint32_t>(size) ? std::optional<uint32_t>(size) : std::nullopt;
}

struct Blob {
  std::span<const IoRecord> outputs;
  std::span<const IoRecord> inputs;
  std::span<const uint8_t> binary;

  // Nothing for a blob whose parts don't lie inside it.
  static std::optional<Blob> Read(std::span<const uint8_t> code) {
    if (code.size() < sizeof(BlobHeader)) return std::nullopt;
    const auto& header = reinterpret_cast<const BlobHeader&>(*code.data());
    const uint64_t ioCount = uint64_t{header.inputCount} + header.outputCount;
    const uint64_t begin = uint64_t{header.recordsEnd} + sizeof(uint32_t);
    if (header.recordsEnd != GetRecordsEnd(ioCount) || begin > code.size()) return std::nullopt;
    const auto size = reinterpret_cast<const uint32_t&>(code[header.recordsEnd]);
    if (size > code.size() - begin) return std::nullopt;
    const auto* records = reinterpret_cast<const IoRecord*>(&code[sizeof(BlobHeader)]);
    return Blob{{records, header.outputCount},
                {records + header.outputCount, header.inputCount},
                code.subspan(begin, size)};
  }
};

}  // namespace quiren::img
