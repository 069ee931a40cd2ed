#include "host/zuna/PackedFilter.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace quiren::host::zuna {
namespace {

using zuna1::Convolution;

constexpr uint64_t RoundUp(uint64_t value, uint64_t unit) {
  return (value + unit - 1) / unit * unit;
}

// Returns getOffset(i) for each i below `count`.
template <class GetOffset>
std::vector<uint64_t> ListOffsets(uint32_t count, GetOffset getOffset) {
  std::vector<uint64_t> offsets(count);
  for (uint64_t i = 0; i < count; ++i) offsets[i] = getOffset(i);
  return offsets;
}

// Returns whether the filter has the layout for up to 8 outputs.
bool HasFewOutputs(const FilterShape& shape) {
  return shape.blockShapes == kAllNines ||
         (shape.blockShapes == kAllTens && shape.convolution == Convolution::kPlain);
}

constexpr uint64_t kMaxSize = 1 << 30;  // of a filter, in weights and in bytes

// A compressed filter consists of blocks of so many units of 16 bits. The stored units of a block
// are moved together at the block's start.
constexpr uint64_t kUnitsPerBlock = 256;

}  // namespace

std::optional<PackedFilter> PackedFilter::Describe(const FilterShape& shape) {
  // This also keeps the products below within 64 bits.
  if (double{1} * shape.outputs * shape.height * shape.width * shape.inputs > kMaxSize ||
      shape.outputs == 0 || shape.inputs == 0 || shape.height == 0 || shape.width == 0) {
    return std::nullopt;
  }
  PackedFilter filter;
  filter.taps_ = shape.height * shape.width;
  filter.elementSize_ = shape.elementSize;
  const uint64_t block = shape.blockBytes, taps = filter.taps_;
  // Lists the offsets of the inputs. Filters consist of units of 16 bits, which hold the weight of
  // one 16-bit input or of two neighbouring 8-bit inputs.
  const auto listInputs = [&](auto getUnitOffset) {
    return ListOffsets(shape.inputs, [&](uint64_t i) {
      return shape.elementSize == 2 ? getUnitOffset(i) : getUnitOffset(i / 2) + i % 2;
    });
  };

  // The numbers below are the accelerator's layouts, in bytes: `o` is an output, `unit` a unit of
  // inputs.
  switch (shape.convolution) {
    case Convolution::kPlain:
    case Convolution::kDilated:
    case Convolution::kTransposed:
      if (HasFewOutputs(shape)) {
        if (shape.outputs > 8) return std::nullopt;
        // The units of 8 outputs lie side by side.
        filter.tapPitch_ = 16;
        filter.outputOffsets_ = ListOffsets(shape.outputs, [](uint64_t o) { return o * 2; });
        filter.inputOffsets_ = listInputs([&](uint64_t unit) { return unit * taps * 16; });
      } else {
        // The units of 16 outputs lie side by side. Each 16 outputs have two blocks: one for the
        // even units of their inputs, one for the odd units.
        filter.tapPitch_ = 32;
        filter.outputOffsets_ =
            ListOffsets(shape.outputs, [&](uint64_t o) { return o / 16 * 2 * block + o % 16 * 2; });
        filter.inputOffsets_ =
            listInputs([&](uint64_t unit) { return unit % 2 * block + unit / 2 * taps * 32; });
      }
      break;
    case Convolution::kFullyConnected:
      if (taps != 1) return std::nullopt;
      if (shape.blockShapes != 0) {
        // For several rows of input. Each 64 outputs have two blocks: one for the even units of
        // their inputs, one for the odd units.
        filter.outputOffsets_ =
            ListOffsets(shape.outputs, [&](uint64_t o) { return o / 64 * 2 * block + o % 64 * 2; });
        filter.inputOffsets_ = listInputs(
            [&](uint64_t unit) { return unit % 2 * block + unit / 8 * 512 + unit % 8 / 2 * 128; });
      } else {
        // For a single row of input. Of each 128 outputs, the second 64 lie in the second half of
        // the filter.
        const uint64_t halfSize = RoundUp(shape.outputs, 512) / 512 * block;
        filter.outputOffsets_ = ListOffsets(shape.outputs, [&](uint64_t o) {
          return o / 64 % 2 * halfSize + o / 512 * block + o % 512 / 128 * 128 + o % 64 * 2;
        });
        filter.inputOffsets_ = listInputs([](uint64_t unit) { return unit * 512; });
      }
      break;
    case Convolution::kDepthwise: {
      // The weights of a group of channels, 32 bytes, lie side by side.
      const uint64_t groupChannels = 32 / shape.elementSize;
      filter.tapPitch_ = 32;
      filter.outputOffsets_ = ListOffsets(shape.outputs, [&](uint64_t o) {
        const uint64_t channel = o + shape.skippedChannels;
        return channel / groupChannels * taps * 32 + channel % groupChannels * shape.elementSize;
      });
      filter.inputOffsets_ = {0};
      break;
    }
    case Convolution::kDepthMultiplied: {
      const uint64_t multiplier = shape.outputsPerChannel;
      if (multiplier == 0 || shape.outputs % multiplier != 0) return std::nullopt;
      // A row of the filter holds one 16-bit channel, or two 8-bit channels that share its units.
      // In a row, the units of 16 outputs lie side by side.
      const uint64_t rowChannels = 2 / shape.elementSize;
      const uint64_t channelSize = 2 * taps * multiplier;
      const uint64_t rowSize = RoundUp(rowChannels * channelSize, 256);
      // The weights of two rows would overlap.
      if (RoundUp(multiplier, 16) * taps * 2 > rowSize) return std::nullopt;
      filter.tapPitch_ = 32;
      filter.outputOffsets_ = ListOffsets(shape.outputs, [&](uint64_t o) {
        const uint64_t channel = o / multiplier, output = o % multiplier;
        return channel / rowChannels * rowSize + channel % rowChannels * (channelSize + 1) +
               output / 16 * taps * 32 + output % 16 * 2;
      });
      filter.inputOffsets_ = {0};
      break;
    }
    default:
      return std::nullopt;
  }
  filter.size_ = std::ranges::max(filter.outputOffsets_) + std::ranges::max(filter.inputOffsets_) +
                 (taps - 1) * filter.tapPitch_ + shape.elementSize;
  if (filter.size_ > kMaxSize) return std::nullopt;
  return filter;
}

std::vector<uint16_t> PackedFilter::Read(std::span<const uint8_t> bytes) const {
  std::vector<uint16_t> weights(outputOffsets_.size() * taps_ * inputOffsets_.size());
  uint16_t* weight = weights.data();
  for (const uint64_t output : outputOffsets_) {
    for (uint32_t tap = 0; tap < taps_; ++tap) {
      const uint8_t* inputs = bytes.data() + output + tap * tapPitch_;
      if (elementSize_ == 2) {
        for (const uint64_t i : inputOffsets_) *weight++ = inputs[i] | inputs[i + 1] << 8;
      } else {
        for (const uint64_t i : inputOffsets_) *weight++ = inputs[i];
      }
    }
  }
  return weights;
}

uint64_t CompressedFilter::GetSize() const {
  const uint64_t units = (size + 1) / 2;
  if (units == 0) return 0;
  const uint64_t lastBlock = (units - 1) / kUnitsPerBlock;
  // The end of the last block that has any stored units.
  uint64_t end = 0;
  for (uint64_t block = 0; block <= lastBlock; ++block) {
    uint64_t count = 0;
    for (uint64_t unit = block * kUnitsPerBlock;
         unit < std::min(units, (block + 1) * kUnitsPerBlock); unit += 8) {
      // The last byte of the bitmap may have bits for which there are no units.
      const uint8_t stored =
          bitmap[unit / 8] & (units - unit < 8 ? (1 << (units - unit)) - 1 : 255);
      count += std::popcount(stored);
    }
    if (count > 0) end = (block * kUnitsPerBlock + count) * 2;
  }
  return end;
}

std::vector<uint8_t> CompressedFilter::Expand(std::span<const uint8_t> bytes,
                                              uint16_t commonUnit) const {
  const uint64_t units = (size + 1) / 2;
  std::vector<uint8_t> expanded(units * 2);
  uint64_t next = 0;  // offset of the next stored unit in `bytes`
  for (uint64_t unit = 0; unit < units; ++unit) {
    if (unit % kUnitsPerBlock == 0) next = unit * 2;
    const bool isStored = bitmap[unit / 8] >> unit % 8 & 1;
    std::memcpy(&expanded[unit * 2],
                isStored ? &bytes[next] : reinterpret_cast<uint8_t*>(&commonUnit), 2);
    if (isStored) next += 2;
  }
  return expanded;
}

}  // namespace quiren::host::zuna
