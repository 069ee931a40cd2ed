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

// Returns whether a plain, dilated or transposed filter has the layout for at most 8 outputs. That
// follows from the block shapes in the command: see kBlocksOf16x8.
bool HasFewOutputs(const FilterShape& shape) {
  return shape.blockShapes == kBlocksOf16x8 ||
         (shape.blockShapes == kBlocksOf32x16 && shape.convolution == Convolution::kPlain);
}

constexpr uint64_t kMaxSize = 1 << 30;  // of a filter, in weights and in bytes

// A compressed filter consists of blocks of this many units of 16 bits. Each block begins where it
// would without compression. Its stored units lie side by side there, so any gap is at the
// block's end.
constexpr uint64_t kUnitsPerBlock = 256;

}  // namespace

// Finds out where the weights of each output, input and tap lie. That depends on the kind of
// convolution.
std::optional<PackedFilter> PackedFilter::Describe(const FilterShape& shape) {
  // Refuse filters that are empty or too large. This limit also keeps the offsets that are computed
  // below small enough for 64 bits.
  if (double{1} * shape.outputs * shape.height * shape.width * shape.inputs > kMaxSize ||
      shape.outputs == 0 || shape.inputs == 0 || shape.height == 0 || shape.width == 0) {
    return std::nullopt;
  }
  PackedFilter filter;
  filter.taps_ = shape.height * shape.width;
  filter.elementSize_ = shape.elementSize;
  const uint64_t block = shape.blockBytes, taps = filter.taps_;
  // Returns the offset of each input channel's weights. The channels form units. For 16-bit
  // weights, a unit is a single channel. For 8-bit weights, a unit is two channels, whose weights
  // lie in neighbouring bytes: unit 0 has the channels 0 and 1. getUnitOffset(i) returns the offset
  // of unit i.
  const auto listInputs = [&](auto getUnitOffset) {
    return ListOffsets(shape.inputs, [&](uint64_t i) {
      return shape.elementSize == 2 ? getUnitOffset(i) : getUnitOffset(i / 2) + i % 2;
    });
  };

  // The offsets below are what the accelerator expects, in bytes. `o` is an output channel. `unit`
  // stands for one 16-bit input channel, or for two neighbouring 8-bit ones.
  switch (shape.convolution) {
    case Convolution::kPlain:
    case Convolution::kDilated:
    case Convolution::kTransposed:
      if (HasFewOutputs(shape)) {
        if (shape.outputs > 8) return std::nullopt;
        // For each tap and unit of input channels, there are 16 bytes: 2 for each of 8 outputs.
        filter.tapPitch_ = 16;
        filter.outputOffsets_ = ListOffsets(shape.outputs, [](uint64_t o) { return o * 2; });
        filter.inputOffsets_ = listInputs([&](uint64_t unit) { return unit * taps * 16; });
      } else {
        // Every 16 outputs have two blocks of the filter. The first block has the weights for the
        // units 0, 2, 4 and so on, and the second block those for the units 1, 3, 5 and so on. A
        // unit is one 16-bit input channel, or two 8-bit ones. The order in a block is
        // [unit][tap][output], with 2 bytes for each output.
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
        // This layout is for several input vectors. Every 64 outputs have two blocks: the first one
        // for the units 0, 2, 4 and so on, the second one for the units 1, 3, 5 and so on. A unit
        // is one 16-bit input channel, or two 8-bit ones.
        filter.outputOffsets_ =
            ListOffsets(shape.outputs, [&](uint64_t o) { return o / 64 * 2 * block + o % 64 * 2; });
        filter.inputOffsets_ = listInputs(
            [&](uint64_t unit) { return unit % 2 * block + unit / 8 * 512 + unit % 8 / 2 * 128; });
      } else {
        // This layout is for a single input vector. The first half of the filter has the weights
        // for the outputs 0 to 63, 128 to 191 and so on. The second half has those for the outputs
        // 64 to 127, 192 to 255 and so on.
        const uint64_t halfSize = RoundUp(shape.outputs, 512) / 512 * block;
        filter.outputOffsets_ = ListOffsets(shape.outputs, [&](uint64_t o) {
          return o / 64 % 2 * halfSize + o / 512 * block + o % 512 / 128 * 128 + o % 64 * 2;
        });
        filter.inputOffsets_ = listInputs([](uint64_t unit) { return unit * 512; });
      }
      break;
    case Convolution::kDepthwise: {
      // For each tap, the weights of a group of channels lie side by side and take 32 bytes.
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
      // The filter consists of rows. A row holds the weights of one 16-bit channel, or of two 8-bit
      // channels. Each weight has a slot of two bytes, and the slots of a channel have the order
      // [output / 16][tap][output % 16]. An 8-bit weight fills only one byte of its slot: the first
      // byte in a row's first channel, and the second byte in its second channel. The slots of the
      // second channel begin `channelSize` bytes behind those of the first one, and the two
      // channels can share slots.
      const uint64_t rowChannels = 2 / shape.elementSize;
      const uint64_t channelSize = 2 * taps * multiplier;
      const uint64_t rowSize = RoundUp(rowChannels * channelSize, 256);
      // Refuse a filter in which the weights of two rows would overlap.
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

// Returns the bits of all weights, in the order output, tap, input. A tap is a position in the
// filter's window.
std::vector<uint16_t> PackedFilter::Read(std::span<const uint8_t> bytes) const {
  std::vector<uint16_t> weights(outputOffsets_.size() * taps_ * inputOffsets_.size());
  uint16_t* next = weights.data();
  const bool has16Bits = elementSize_ == 2;
  for (const uint64_t outputOffset : outputOffsets_) {
    for (uint32_t tap = 0; tap < taps_; ++tap) {
      const uint64_t tapOffset = tap * tapPitch_;
      for (const uint64_t inputOffset : inputOffsets_) {
        const uint8_t* weight = bytes.data() + outputOffset + tapOffset + inputOffset;
        *next++ = has16Bits ? weight[0] | weight[1] << 8 : weight[0];
      }
    }
  }
  return weights;
}

namespace {

// Returns how many of the units from `first` to `end` - 1 are stored. The bitmap has a bit for each
// unit, and that of `first` must be the lowest one of a byte.
uint64_t CountStoredUnits(std::span<const uint8_t> bitmap, uint64_t first, uint64_t end) {
  uint64_t count = 0;
  for (uint64_t unit = first; unit < end; unit += 8) {
    // The last byte of the bitmap may have bits for which there are no units.
    const uint64_t unitsOfByte = std::min<uint64_t>(end - unit, 8);
    const uint32_t usedBits = (1u << unitsOfByte) - 1;
    count += std::popcount(bitmap[unit / 8] & usedBits);
  }
  return count;
}

}  // namespace

// Returns the number of bytes from the start of the compressed filter to the end of its last stored
// unit of 16 bits. Each block of the filter begins where it would without compression. Its stored
// units lie side by side there, and a gap can follow them.
uint64_t CompressedFilter::GetSize() const {
  const uint64_t units = (size + 1) / 2;
  uint64_t end = 0;  // in units
  for (uint64_t block = 0; block < units; block += kUnitsPerBlock) {
    const uint64_t blockEnd = std::min(units, block + kUnitsPerBlock);
    const uint64_t storedUnits = CountStoredUnits(bitmap, block, blockEnd);
    if (storedUnits > 0) end = block + storedUnits;  // they lie side by side
  }
  return end * 2;
}

// Decompresses the filter, and returns it. The filter consists of units of 16 bits, and the bitmap
// has a bit for each unit: 1 if the unit is stored in `bytes`, and 0 if it has the value
// `commonUnit`.
std::vector<uint8_t> CompressedFilter::Expand(std::span<const uint8_t> bytes,
                                              uint16_t commonUnit) const {
  constexpr uint64_t kUnitBytes = 2;
  const uint64_t units = (size + 1) / kUnitBytes;
  std::vector<uint8_t> expanded(units * kUnitBytes);
  uint64_t nextStored = 0;  // offset of the next stored unit in `bytes`
  for (uint64_t unit = 0; unit < units; ++unit) {
    // Each block begins where it would without compression.
    if (unit % kUnitsPerBlock == 0) nextStored = unit * kUnitBytes;

    uint8_t* target = &expanded[unit * kUnitBytes];
    const bool isStored = (bitmap[unit / 8] >> (unit % 8)) & 1;
    if (isStored) {
      std::memcpy(target, &bytes[nextStored], kUnitBytes);
      nextStored += kUnitBytes;
    } else {
      std::memcpy(target, &commonUnit, kUnitBytes);
    }
  }
  return expanded;
}

}  // namespace quiren::host::zuna
