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

template <class Place>
std::vector<uint64_t> ForEach(uint32_t count, Place place) {
  std::vector<uint64_t> places(count);
  for (uint64_t i = 0; i < count; ++i) places[i] = place(i);
  return places;
}

bool HasFewOutputs(const FilterShape& shape) {
  return shape.blockShapes == kAllNines ||
         (shape.blockShapes == kAllTens && shape.convolution == Convolution::kPlain);
}

constexpr uint64_t kLargest = 1 << 30;  // weights, or bytes

constexpr uint64_t kUnitsOfBlock = 256;  // of 16 bits; a block of a compressed filter

}  // namespace

std::optional<PackedFilter> PackedFilter::Describe(const FilterShape& shape) {
  // Keeps the products below within 64 bits.
  if (double{1} * shape.outputs * shape.height * shape.width * shape.inputs > kLargest ||
      shape.outputs == 0 || shape.inputs == 0 || shape.height == 0 || shape.width == 0) {
    return std::nullopt;
  }
  PackedFilter filter;
  filter.taps_ = shape.height * shape.width;
  filter.elementSize_ = shape.elementSize;
  const uint64_t block = shape.blockBytes, taps = filter.taps_;
  // An 8-bit input is one byte of a unit that it shares with its neighbour.
  const auto inputs = [&](auto placeOfUnit) {
    return ForEach(shape.inputs, [&](uint64_t i) {
      return shape.elementSize == 2 ? placeOfUnit(i) : placeOfUnit(i / 2) + i % 2;
    });
  };

  switch (shape.convolution) {
    case Convolution::kPlain:
    case Convolution::kDilated:
    case Convolution::kTransposed:
      if (HasFewOutputs(shape)) {
        if (shape.outputs > 8) return std::nullopt;
        filter.tap_ = 16;
        filter.outputs_ = ForEach(shape.outputs, [](uint64_t o) { return o * 2; });
        filter.inputs_ = inputs([&](uint64_t unit) { return unit * taps * 16; });
      } else {
        filter.tap_ = 32;
        filter.outputs_ =
            ForEach(shape.outputs, [&](uint64_t o) { return o / 16 * 2 * block + o % 16 * 2; });
        filter.inputs_ =
            inputs([&](uint64_t unit) { return unit % 2 * block + unit / 2 * taps * 32; });
      }
      break;
    case Convolution::kFullyConnected:
      if (taps != 1) return std::nullopt;
      if (shape.blockShapes != 0) {  // several rows of input
        filter.outputs_ =
            ForEach(shape.outputs, [&](uint64_t o) { return o / 64 * 2 * block + o % 64 * 2; });
        filter.inputs_ = inputs(
            [&](uint64_t unit) { return unit % 2 * block + unit / 8 * 512 + unit % 8 / 2 * 128; });
      } else {
        const uint64_t half = RoundUp(shape.outputs, 512) / 512 * block;
        filter.outputs_ = ForEach(shape.outputs, [&](uint64_t o) {
          return o / 64 % 2 * half + o / 512 * block + o % 512 / 128 * 128 + o % 64 * 2;
        });
        filter.inputs_ = inputs([](uint64_t unit) { return unit * 512; });
      }
      break;
    case Convolution::kDepthwise: {
      const uint64_t group = 32 / shape.elementSize;
      filter.tap_ = 32;
      filter.outputs_ = ForEach(shape.outputs, [&](uint64_t o) {
        const uint64_t channel = o + shape.skippedChannels;
        return channel / group * taps * 32 + channel % group * shape.elementSize;
      });
      filter.inputs_ = {0};
      break;
    }
    case Convolution::kDepthMultiplied: {
      const uint64_t multiplier = shape.outputsPerChannel;
      if (multiplier == 0 || shape.outputs % multiplier != 0) return std::nullopt;
      // Two 8-bit channels share the units of one row.
      const uint64_t channels = 2 / shape.elementSize;
      const uint64_t each = 2 * taps * multiplier, row = RoundUp(channels * each, 256);
      if (RoundUp(multiplier, 16) * taps * 2 > row) return std::nullopt;
      filter.tap_ = 32;
      filter.outputs_ = ForEach(shape.outputs, [&](uint64_t o) {
        const uint64_t channel = o / multiplier, output = o % multiplier;
        return channel / channels * row + channel % channels * (each + 1) +
               output / 16 * taps * 32 + output % 16 * 2;
      });
      filter.inputs_ = {0};
      break;
    }
    default:
      return std::nullopt;
  }
  filter.size_ = std::ranges::max(filter.outputs_) + std::ranges::max(filter.inputs_) +
                 (taps - 1) * filter.tap_ + shape.elementSize;
  if (filter.size_ > kLargest) return std::nullopt;
  return filter;
}

std::vector<uint16_t> PackedFilter::Read(std::span<const uint8_t> bytes) const {
  std::vector<uint16_t> weights(outputs_.size() * taps_ * inputs_.size());
  uint16_t* weight = weights.data();
  for (const uint64_t output : outputs_) {
    for (uint32_t tap = 0; tap < taps_; ++tap) {
      const uint8_t* row = bytes.data() + output + tap * tap_;
      if (elementSize_ == 2) {
        for (const uint64_t input : inputs_) *weight++ = row[input] | row[input + 1] << 8;
      } else {
        for (const uint64_t input : inputs_) *weight++ = row[input];
      }
    }
  }
  return weights;
}

uint64_t CompressedFilter::GetSize() const {
  const uint64_t units = (size + 1) / 2;
  if (units == 0) return 0;
  const uint64_t lastBlock = (units - 1) / kUnitsOfBlock;
  // Of earlier blocks, too, which may end behind the last one's data.
  uint64_t end = 0;
  for (uint64_t block = 0; block <= lastBlock; ++block) {
    uint64_t count = 0;
    for (uint64_t unit = block * kUnitsOfBlock; unit < std::min(units, (block + 1) * kUnitsOfBlock);
         unit += 8) {
      const uint8_t kept = bitmap[unit / 8] & (units - unit < 8 ? (1 << (units - unit)) - 1 : 255);
      count += std::popcount(kept);
    }
    if (count > 0) end = (block * kUnitsOfBlock + count) * 2;
  }
  return end;
}

std::vector<uint8_t> CompressedFilter::Expand(std::span<const uint8_t> bytes,
                                              uint16_t commonUnit) const {
  const uint64_t units = (size + 1) / 2;
  std::vector<uint8_t> expanded(units * 2);
  uint64_t next = 0;
  for (uint64_t unit = 0; unit < units; ++unit) {
    if (unit % kUnitsOfBlock == 0) next = unit * 2;
    const bool isThere = bitmap[unit / 8] >> unit % 8 & 1;
    std::memcpy(&expanded[unit * 2],
                isThere ? &bytes[next] : reinterpret_cast<uint8_t*>(&commonUnit), 2);
    if (isThere) next += 2;
  }
  return expanded;
}

}  // namespace quiren::host::zuna
