// Reads the weights of filters that the compiler has packed for ZUNA 1.5 to 2.1.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::host::zuna {

// Two values of a command's field blockShapes, which holds the numbers of eight block shapes in 4
// bits each. Shape 9 is a block of 16 x 8 pixels, and shape 10 is one of 32 x 16 pixels. A plain
// convolution with either value has at most 8 outputs, and its weights lie in an order that is only
// used for so few outputs.
//
// The value also changes what the command's fields for the strides hold. With kBlocksOf16x8, stepX
// holds twice the stride along x. With kBlocksOf32x16, stepX holds 4 times the stride along x, and
// stepY holds twice the stride along y.
inline constexpr uint32_t kBlocksOf16x8 = 0x99999999, kBlocksOf32x16 = 0xAAAAAAAA;

// What a command says about its filter. That determines in which order the weights lie in memory.
struct FilterShape {
  zuna1::Convolution convolution = zuna1::Convolution::kPlain;
  uint32_t blockShapes = 0;  // as in the command
  uint32_t blockBytes = 0;   // size of a block, into which some layouts divide the filter
  uint32_t outputs = 1;      // for kDepthMultiplied, channels times outputsPerChannel
  uint32_t height = 1;
  uint32_t width = 1;
  uint32_t inputs = 1;  // channels for which each output has weights: 1 for a depthwise filter
  uint32_t outputsPerChannel = 1;
  uint32_t skippedChannels = 0;  // for kDepthwise, unused channels before the first output's
  uint32_t elementSize = 1;      // bytes of a weight: 1 or 2
};

// Tells where each weight of a packed filter lies in memory. The compiler packs filters: it brings
// their weights into the order in which the accelerator reads them.
class PackedFilter {
 public:
  // Returns the filter's layout, or std::nullopt if the shape is impossible or too large.
  static std::optional<PackedFilter> Describe(const FilterShape& shape);

  // Returns the size of the packed filter: the number of bytes from its start to the end of its
  // last weight. For a compressed filter, this is the size after it has been decompressed.
  uint64_t GetSize() const { return size_; }

  // Returns the bits of all weights, in the order output, row, column, input. `bytes` must hold at
  // least GetSize() bytes.
  std::vector<uint16_t> Read(std::span<const uint8_t> bytes) const;

 private:
  // The offset of a weight is outputOffsets_[output] + tap * tapPitch_ + inputOffsets_[input], in
  // bytes. A tap is a position in the filter's window, counted row by row.
  std::vector<uint64_t> outputOffsets_, inputOffsets_;
  uint64_t tapPitch_ = 0;
  uint32_t taps_ = 1;
  uint32_t elementSize_ = 1;
  uint64_t size_ = 0;
};

// A packed filter that is compressed. The filter consists of units of 16 bits, and a bitmap tells
// which units are stored. All other units have the same value, the common unit.
struct CompressedFilter {
  std::span<const uint8_t> bitmap;  // a bit for each unit: 1 if it is stored, 0 if it is left out
  uint64_t size = 0;                // of the filter without compression, in bytes

  // Returns the size of the bitmap for a packed filter of `size` bytes.
  static uint64_t GetBitmapSize(uint64_t size) { return (size + 15) / 16; }

  // Returns the number of bytes from the start of the compressed filter to the end of its last
  // stored unit, including gaps between stored units.
  uint64_t GetSize() const;
  // Decompresses the filter, and returns the bytes that PackedFilter::Read takes. `bytes` has the
  // compressed filter, at least GetSize() bytes. `commonUnit` is the value of the units that aren't
  // stored.
  std::vector<uint8_t> Expand(std::span<const uint8_t> bytes, uint16_t commonUnit) const;
};

}  // namespace quiren::host::zuna
