// Reads filters back that are packed for ZUNA 1.5 to 2.1.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::host::zuna {

// Block shapes that widen the strides, and let filters with a few outputs have a layout of their
// own.
inline constexpr uint32_t kAllNines = 0x99999999, kAllTens = 0xAAAAAAAA;

// What a command says about its filter.
struct FilterShape {
  zuna1::Convolution convolution = zuna1::Convolution::kPlain;
  uint32_t blockShapes = 0;
  uint32_t blockBytes = 0;
  uint32_t outputs = 1;  // kDepthMultiplied: channels times outputs a channel
  uint32_t height = 1;
  uint32_t width = 1;
  uint32_t inputs = 1;  // 1 for depthwise ones
  uint32_t outputsPerChannel = 1;
  uint32_t skippedChannels = 0;  // kDepthwise: unused ones before the first
  uint32_t elementSize = 1;      // 1 or 2
};

// Where the weights lie.
class PackedFilter {
 public:
  // Nothing when two weights would share a byte, or when there is no such filter.
  static std::optional<PackedFilter> Describe(const FilterShape& shape);

  // Bytes from the first weight to the end of the last one, uncompressed.
  uint64_t GetSize() const { return size_; }

  // The weights as they are stored, in the order output, row, column, input. `bytes` has at least
  // GetSize().
  std::vector<uint16_t> Read(std::span<const uint8_t> bytes) const;

 private:
  // A weight lies at the sum of what its output, its place in the window and its input add.
  std::vector<uint64_t> outputs_, inputs_;
  uint64_t tap_ = 0;
  uint32_t taps_ = 1;
  uint32_t elementSize_ = 1;
  uint64_t size_ = 0;
};

// A compressed filter leaves out its most frequent 16 bits.
struct CompressedFilter {
  std::span<const uint8_t>
      bitmap;         // a bit for each 16 bits of the packed filter: whether they are there
  uint64_t size = 0;  // of the packed filter

  static uint64_t GetBitmapSize(uint64_t size) { return (size + 15) / 16; }

  // Bytes that are there, with the gaps between them.
  uint64_t GetSize() const;
  // `bytes` has at least GetSize().
  std::vector<uint8_t> Expand(std::span<const uint8_t> bytes, uint16_t commonUnit) const;
};

}  // namespace quiren::host::zuna
