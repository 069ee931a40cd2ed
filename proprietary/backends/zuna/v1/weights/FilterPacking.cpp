#include "proprietary/backends/zuna/v1/weights/FilterPacking.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/weights/ByteCount.h"
#include "qir/Float16.h"

namespace quiren::zuna::V1_X {
namespace {

// A packed filter consists of units of 16 bits. A unit is one weight, or two 8-bit ones.
constexpr uint64_t kUnitBytes = 2;

// Compression divides a filter into pieces of this size, and moves units only within a piece.
constexpr uint32_t kCompressedPieceUnits = 256;

struct Extents {
  Extents(const qir::Shape& filter, const FilterForm& form)
      : elementBytes(filter.type == qir::DataType::Int32 ? 2 : GetElementByteSize(filter.type)) {
    const bool is2D = filter.GetRank() == 2;
    outputs = filter[0];
    height = is2D ? 1 : filter[1];
    width = is2D ? 1 : filter[2];
    inputs = is2D ? filter[1] : filter[3];
    offsetInUnit = elementBytes == 1 ? form.leadingChannels % 2 : 0;
    inputUnits = elementBytes == 2 ? inputs : offsetInUnit != 0 ? inputs / 2 + 1 : (inputs + 1) / 2;
  }

  uint64_t outputs, height, width, inputs;
  uint32_t elementBytes;
  // In an 8-bit filter, a unit normally holds the weights of two input channels. `offsetInUnit` is
  // 1 if the filter's first channel is the second one in its unit, because an odd number of leading
  // channels comes before it. Otherwise, `offsetInUnit` is 0.
  uint32_t offsetInUnit;
  uint64_t inputUnits;  // how many units an output has for each pixel of the window
};

// The memory for a packed filter, which consists of units of 16 bits. A unit is called used if the
// accelerator reads it. Only compression must know the used units, so they are only marked in
// layouts that can be compressed.
class PackedUnits {
 public:
  explicit PackedUnits(llvm::MutableArrayRef<uint8_t> bytes)
      : units(reinterpret_cast<uint16_t*>(bytes.data()), bytes.size() / 2),
        isUsed_(DivideCeil(bytes.size() / 2, 64)) {}

  // Marks `count` units as used, beginning with the unit `first`. `count` is at most 64.
  void MarkUsed(uint64_t first, uint32_t count) {
    if (count == 0) return;
    const uint64_t mask = ~uint64_t{0} >> (64 - count);
    const uint32_t shift = first % 64;
    isUsed_[first / 64] |= mask << shift;
    if (shift + count > 64) isUsed_[first / 64 + 1] |= mask >> (64 - shift);
  }

  bool IsUsed(size_t i) const { return isUsed_[i / 64] >> i % 64 & 1; }
  uint32_t CountUsed() const {
    uint32_t count = 0;
    for (const uint64_t bits : isUsed_) count += std::popcount(bits);
    return count;
  }

  llvm::MutableArrayRef<uint16_t> units;

 private:
  std::vector<uint64_t> isUsed_;  // a bit for each unit
};

// The weights of a filter with 16-bit elements, or with 32-bit ones that are converted to 16 bits.
// A packed filter consists of units of 16 bits, and each of these weights takes one unit.
class WideSource {
 public:
  // Makes a copy of 32-bit weights that is converted to 16 bits. 16-bit weights aren't copied.
  WideSource(const qir::Constant& filter, const Extents& extents) : extents_(extents) {
    const uint64_t count = extents_.outputs * extents_.height * extents_.width * extents_.inputs;
    isHalf_ = qir::IsFloat(filter.shape.type);
    data_ = static_cast<const uint16_t*>(filter.data);
    if (filter.shape.type == qir::DataType::Float32) {
      copy_.resize(count);
      Float16::FromFloats(static_cast<const float*>(filter.data), copy_.data(), count);
    } else if (qir::BaseType(filter.shape.type) == qir::DataType::Int32) {
      const auto* wide = static_cast<const int32_t*>(filter.data);
      copy_.assign(wide, wide + count);
    }
    if (!copy_.empty()) data_ = copy_.data();
  }

  // Copies unit `u` of pixel (y, x) for `count` outputs, from output `o` on.
  void Gather(uint64_t o, uint32_t count, uint64_t y, uint64_t x, uint64_t u, uint16_t* to) const {
    const uint64_t step = extents_.height * extents_.width * extents_.inputs;
    const uint16_t* from = data_ + o * step + (y * extents_.width + x) * extents_.inputs + u;
    for (uint32_t i = 0; i < count; ++i, from += step) to[i] = Clean(*from);
  }
  // Copies weights that follow one another in the filter.
  void Copy(uint64_t index, uint32_t count, uint16_t* to) const {
    for (uint32_t i = 0; i < count; ++i) to[i] = Clean(data_[index + i]);
  }

 private:
  // Replaces -0 by 0: compression would count them as different units.
  uint16_t Clean(uint16_t bits) const { return isHalf_ && bits == 0x8000 ? 0 : bits; }

  const Extents& extents_;
  bool isHalf_;
  const uint16_t* data_;
  std::vector<uint16_t> copy_;
};

// The weights of a filter with 8-bit elements.
class NarrowSource {
 public:
  NarrowSource(const qir::Constant& filter, const Extents& extents)
      : extents_(extents),
        data_(static_cast<const uint8_t*>(filter.data)),
        zeroPoints_(filter.shape.quant.GetZeroPoints()) {}

  // Copies unit `u` of pixel (y, x) for `count` outputs, from output `o` on. A unit holds the
  // weights of two input channels. If the filter only has weights for one of these channels, the
  // other half of the unit is the zero point, which adds nothing to the result.
  void Gather(uint64_t o, uint32_t count, uint64_t y, uint64_t x, uint64_t u, uint16_t* to) const {
    const uint64_t step = extents_.height * extents_.width * extents_.inputs;
    const uint8_t* row = data_ + o * step + (y * extents_.width + x) * extents_.inputs;
    // The unit holds the weights of the input channels `low` and `high`. If `u` is 0 and
    // `offsetInUnit` is 1, `low` isn't -1 but a very large number, since it is unsigned. Like a
    // channel behind the last one, it then gets the zero point below.
    const uint64_t low = 2 * u - extents_.offsetInUnit, high = low + 1;
    if (low < extents_.inputs && high < extents_.inputs) {
      for (uint32_t i = 0; i < count; ++i, row += step) to[i] = row[low] | row[high] << 8;
      return;
    }
    for (uint32_t i = 0; i < count; ++i, row += step) {
      const uint8_t zero = GetZeroPoint(o + i);
      to[i] = (low < extents_.inputs ? row[low] : zero) |
              (high < extents_.inputs ? row[high] : zero) << 8;
    }
  }
  uint8_t GetZeroPoint(uint64_t output) const {
    return zeroPoints_[std::min<uint64_t>(output, zeroPoints_.size() - 1)];
  }
  uint8_t operator[](uint64_t index) const { return data_[index]; }

 private:
  const Extents& extents_;
  const uint8_t* data_;
  llvm::ArrayRef<int32_t> zeroPoints_;
};

// Packs filters in all layouts but the depthwise ones. The weights of each output form units of 16
// bits: each is the weight of one input channel, or the 8-bit weights of two. The packed filter has
// the same unit of several outputs side by side: unit 0 of output 0, unit 0 of output 1, and so on.
template <class Source>
class OutputPacker {
 public:
  // `blockUnits` is the size of a block, see FilterSizes.
  OutputPacker(const Source& source, const Extents& extents, const FilterForm& form,
               uint64_t blockUnits, PackedUnits& packed)
      : source_(source), extents_(extents), form_(form), blockUnits_(blockUnits), packed_(packed) {}

  void Pack() {
    if (form_.layout == FilterLayout::kStripes) PackStripes();
    if (form_.layout == FilterLayout::kFewOutputs) PackFewOutputs();
    if (form_.layout == FilterLayout::kSeveralRows) PackSeveralRows();
    if (form_.layout == FilterLayout::kOneRow) PackOneRow();
  }

 private:
  static constexpr uint64_t kRowUnits = 256;  // a row of a block has 512 bytes

  // Packs the weights of up to `maxOutputs` outputs for pixel (y, x) of the window, from output
  // `first` on. The weights of each output form units of 16 bits. getPlace(u) returns the index
  // that unit `u` of output `first` gets in the packed filter. Unit `u` of output `first + 1` gets
  // the index getPlace(u) + 1, and so on.
  template <class GetPlace>
  void PackOutputs(uint64_t first, uint32_t maxOutputs, uint64_t y, uint64_t x, GetPlace getPlace) {
    const uint32_t count = std::min<uint64_t>(maxOutputs, extents_.outputs - first);
    const uint64_t sourceY = form_.isReversed ? extents_.height - 1 - y : y;
    const uint64_t sourceX = form_.isReversed ? extents_.width - 1 - x : x;
    for (uint64_t u = 0; u < extents_.inputUnits; ++u) {
      const uint64_t place = getPlace(u);
      source_.Gather(first, count, sourceY, sourceX, u, &packed_.units[place]);
      packed_.MarkUsed(place, count);
    }
  }

  // A unit has the weight of one input channel, or the 8-bit weights of two. Each 16 outputs have
  // two blocks, one with their even units, and one with the odd ones. For outputs 0 to 15, these
  // are:
  //
  //   block 0: unit 0 for all pixels of the window, then unit 2 for all pixels, and so on
  //   block 1: unit 1 for all pixels of the window, then unit 3 for all pixels, and so on
  void PackStripes() {
    for (uint64_t first = 0; first < extents_.outputs; first += 16) {
      for (uint64_t y = 0; y < extents_.height; ++y) {
        for (uint64_t x = 0; x < extents_.width; ++x) {
          PackOutputs(first, 16, y, x, [&](uint64_t u) {
            const uint64_t block = first / 16 * 2 + u % 2, unitInBlock = u / 2;
            const uint64_t pixel = (unitInBlock * extents_.height + y) * extents_.width + x;
            return block * blockUnits_ + pixel * 16;
          });
        }
      }
    }
  }

  // A unit has the weight of one input channel, or the 8-bit weights of two. The filter is a single
  // block: first unit 0 for all pixels of the window, then unit 1 for all pixels, and so on.
  void PackFewOutputs() {
    for (uint64_t y = 0; y < extents_.height; ++y) {
      for (uint64_t x = 0; x < extents_.width; ++x) {
        const auto getPlace = [&](uint64_t u) {
          return ((u * extents_.height + y) * extents_.width + x) * 8;
        };
        PackOutputs(/*first=*/0, 8, y, x, getPlace);
        // The accelerator always reads weights for 8 outputs. If the filter has fewer outputs, the
        // weights for the others are 0.
        for (uint64_t u = 0; u < extents_.inputUnits; ++u) packed_.MarkUsed(getPlace(u), 8);
      }
    }
  }

  // A unit has the weight of one input channel, or the 8-bit weights of two. Each 64 outputs have
  // two blocks, one with their even units, and one with the odd ones. A row of a block has 4 units
  // of each output. For outputs 0 to 63, the first rows are:
  //
  //   block 0: unit 0 of all 64 outputs, then unit 2 of all, unit 4 of all, and unit 6 of all
  //   block 1: unit 1 of all 64 outputs, then unit 3 of all, unit 5 of all, and unit 7 of all
  void PackSeveralRows() {
    for (uint64_t first = 0; first < extents_.outputs; first += 64) {
      PackOutputs(first, 64, /*y=*/0, /*x=*/0, [&](uint64_t u) {
        const uint64_t block = first / 64 * 2 + u % 2, unitInBlock = u / 2;
        return block * blockUnits_ + unitInBlock / 4 * kRowUnits + unitInBlock % 4 * 64;
      });
    }
  }

  // The outputs are divided into groups of 64, and a block has four groups. For 1024 outputs:
  //
  //   block 0: groups 0, 2, 4, 6    block 1: groups 8, 10, 12, 14
  //   block 2: groups 1, 3, 5, 7    block 3: groups 9, 11, 13, 15
  //
  // Row 0 of a block has unit 0 of each of its outputs, row 1 has unit 1 of each, and so on.
  void PackOneRow() {
    const uint64_t numFirstBlocks = DivideCeil(extents_.outputs, 512);
    for (uint64_t first = 0; first < extents_.outputs; first += 64) {
      const uint64_t group = first / 64;
      const uint64_t block = group % 2 * numFirstBlocks + group / 8;
      const uint64_t groupInBlock = group % 8 / 2;
      PackOutputs(first, 64, /*y=*/0, /*x=*/0, [&](uint64_t u) {
        return block * blockUnits_ + u * kRowUnits + groupInBlock * 64;
      });
    }
  }

  const Source& source_;
  const Extents& extents_;
  const FilterForm& form_;
  const uint64_t blockUnits_;
  PackedUnits& packed_;
};

// Returns the number of pixels in a filter's window.
uint64_t CountTaps(const Extents& extents) { return extents.height * extents.width; }

// Returns the index of a weight in a packed depthwise filter. It is the weight of `channel` for the
// pixel `tap` of the window. Channels are packed in groups. A group has the weights of its channels
// for the first pixel, then their weights for the next pixel, and so on.
uint64_t GetDepthwisePlace(const Extents& extents, uint64_t groupChannels, uint64_t channel,
                           uint64_t tap) {
  const uint64_t group = channel / groupChannels, channelInGroup = channel % groupChannels;
  return (group * CountTaps(extents) + tap) * groupChannels + channelInGroup;
}

// Packs the 16-bit weights of a depthwise filter in groups of 16 channels.
void PackDepthwise(const WideSource& source, const Extents& extents, const FilterForm& form,
                   PackedUnits& packed) {
  for (uint64_t i = 0; i < extents.inputs; ++i) {
    const uint64_t channel = i + form.leadingChannels;
    for (uint64_t tap = 0; tap < CountTaps(extents); ++tap) {
      const uint64_t place = GetDepthwisePlace(extents, /*groupChannels=*/16, channel, tap);
      source.Copy(tap * extents.inputs + i, /*count=*/1, &packed.units[place]);
    }
  }
}

constexpr uint64_t kNarrowGroupChannels = 32;  // in each group of an 8-bit depthwise filter

// In a packed 8-bit depthwise filter, the channels from `begin` to `end - 1` have the filter's own
// weights. Fills all channels before `begin` with the filter's zero point, which adds nothing to
// the result. If the filter has an odd number of channels, the channel `end` can get the zero
// point, too.
void FillChannelsAroundFilter(const NarrowSource& source, const Extents& extents, uint64_t begin,
                              uint64_t end, uint8_t* packed) {
  const auto fillChannel = [&](uint64_t channel) {
    for (uint64_t tap = 0; tap < CountTaps(extents); ++tap) {
      const uint64_t place = GetDepthwisePlace(extents, kNarrowGroupChannels, channel, tap);
      packed[place] = source.GetZeroPoint(0);
    }
  };
  for (uint64_t channel = 0; channel < begin; ++channel) fillChannel(channel);

  // If the filter has an odd number of channels, also fill the channel behind its last one, unless
  // that channel would begin a new group.
  const bool hasOddNumber = (end - begin) % 2 != 0;
  const bool isLastGroupFull = end % kNarrowGroupChannels == 0;
  if (hasOddNumber && !isLastGroupFull) fillChannel(end);
}

// Packs the 8-bit weights of a depthwise filter in groups of 32 channels.
void PackDepthwise(const NarrowSource& source, const Extents& extents, const FilterForm& form,
                   PackedUnits& packed) {
  auto* bytes = reinterpret_cast<uint8_t*>(packed.units.data());
  const uint64_t numChannels = extents.inputs, taps = CountTaps(extents);
  // The command may read `leadingChannels` input channels that lie in front of those that it needs.
  // The packed filter begins with weights for the leading channels. The filter's own weights follow
  // from channel `begin` on.
  const uint64_t begin = form.leadingChannels, end = begin + numChannels;
  FillChannelsAroundFilter(source, extents, begin, end, bytes);

  for (uint64_t i = 0; i < numChannels; ++i) {
    for (uint64_t tap = 0; tap < taps; ++tap) {
      const uint64_t place = GetDepthwisePlace(extents, kNarrowGroupChannels, begin + i, tap);
      bytes[place] = source[tap * numChannels + i];
    }
  }
}

// Returns how many input channels a depthwise filter has. In spite of its name, `extents.inputs` is
// the number of outputs of such a filter. Each input channel has `multiplier` outputs.
uint64_t CountInputChannels(const Extents& extents, uint32_t multiplier) {
  return extents.inputs / multiplier;
}

// Returns how many units of 16 bits a region of the packed filter has. A region holds the weights
// of one 16-bit input channel, or of two 8-bit ones. For each channel and each pixel of the window,
// a whole group of 16 outputs takes 32 bytes, since even an 8-bit weight takes a whole unit. The
// region is filled up to a multiple of 256 bytes.
uint64_t GetRegionUnits(const Extents& extents, uint32_t multiplier) {
  const uint64_t channels = 2 / extents.elementBytes;
  return AlignTo(32 * extents.height * extents.width * channels * (multiplier / 16), 256) / 2;
}

// Returns the first unit of an input channel in the packed filter. Each 16-bit channel has a region
// of its own. Two 8-bit channels share one:
//
//   | outputs of channel 0 | outputs of channel 1 | unused |
uint64_t GetStartOfChannel(const Extents& extents, uint32_t multiplier, uint64_t channel) {
  const uint64_t regionUnits = GetRegionUnits(extents, multiplier);
  if (extents.elementBytes == 2) return channel * regionUnits;
  const uint64_t packedOutputs = multiplier / 16 * 16;  // only whole groups of 16
  const uint64_t channelUnits = CountTaps(extents) * packedOutputs;
  return channel / 2 * regionUnits + channel % 2 * channelUnits;
}

// Copies the 16-bit weights of an input channel for 16 outputs, beginning with the weight at index
// `from`.
void CopySixteenOutputs(const WideSource& source, uint64_t from, uint64_t /*channel*/,
                        uint16_t* to) {
  source.Copy(from, 16, to);
}
// Copies the 8-bit weights of an input channel for 16 outputs, beginning with the weight at index
// `from`. Each weight takes a unit of 16 bits. It lies in the lower byte of its unit if `channel`
// is even, otherwise in the upper byte.
void CopySixteenOutputs(const NarrowSource& source, uint64_t from, uint64_t channel, uint16_t* to) {
  const uint32_t shift = channel % 2 == 0 ? 0 : 8;
  for (uint32_t i = 0; i < 16; ++i) to[i] = source[from + i] << shift;
}

// Packs the weights of an input channel in groups of 16 outputs. A group has the weights for all
// pixels of the window, one pixel after the other. Outputs behind the last whole group are left
// out.
template <class Source>
void PackInputChannel(const Source& source, const Extents& extents, uint32_t multiplier,
                      uint64_t channel, PackedUnits& packed) {
  const uint64_t taps = CountTaps(extents);  // the pixels of the window
  // The source has the weights of all outputs for the first tap, then those for the next one, and
  // so on. `extents.inputs` is the last extent of the filter, which counts outputs here.
  const uint64_t outputsPerTap = extents.inputs;
  const uint64_t firstOutput = channel * multiplier;  // of this input channel

  uint64_t to = GetStartOfChannel(extents, multiplier, channel);
  for (uint64_t group = 0; group < multiplier / 16; ++group) {
    const uint64_t firstOfGroup = firstOutput + group * 16;
    for (uint64_t tap = 0; tap < taps; ++tap) {
      const uint64_t from = tap * outputsPerTap + firstOfGroup;
      CopySixteenOutputs(source, from, channel, &packed.units[to]);
      packed.MarkUsed(to, 16);
      to += 16;
    }
  }
}

// Packs the weights of a depthwise filter that computes `multiplier` outputs from each input
// channel.
template <class Source>
void PackDepthMultiplied(const Source& source, const Extents& extents, uint32_t multiplier,
                         PackedUnits& packed) {
  const uint64_t inputChannels = CountInputChannels(extents, multiplier);
  for (uint64_t channel = 0; channel < inputChannels; ++channel) {
    PackInputChannel(source, extents, multiplier, channel, packed);
  }
}

// Writes the weights of a filter to `bytes`, in the order in which the accelerator reads them:
// `form` names one of several such layouts. Returns the packed filter as units of 16 bits.
template <class Source>
PackedUnits Pack(const Source& source, const Extents& extents, const FilterForm& form,
                 const FilterSizes& sizes, llvm::MutableArrayRef<uint8_t> bytes) {
  PackedUnits packed(bytes);
  if (form.layout == FilterLayout::kDepthwise) {
    PackDepthwise(source, extents, form, packed);
  } else if (form.layout == FilterLayout::kDepthMultiplied) {
    PackDepthMultiplied(source, extents, form.depthMultiplier, packed);
  } else {
    const uint64_t blockUnits = sizes.blockBytes / kUnitBytes;
    OutputPacker(source, extents, form, blockUnits, packed).Pack();
  }
  return packed;
}

// How often a value occurs among the units of a packed filter. A unit has 16 bits: one weight, or
// two 8-bit ones.
struct CountedUnit {
  uint16_t unit = 0;
  uint32_t count = 0;
};
// Returns the most frequent unit among those that the accelerator reads. If several are equally
// frequent, returns the one whose last occurrence comes first: 7 for the units 5, 7, 7, 5.
CountedUnit FindMostFrequentUnit(const PackedUnits& packed) {
  CountedUnit best;
  std::vector<uint32_t> counts(1 << 16);  // by unit
  for (size_t i = 0; i < packed.units.size(); ++i) {
    if (!packed.IsUsed(i)) continue;
    const uint16_t unit = packed.units[i];
    const uint32_t count = ++counts[unit];
    if (count > best.count) best = {unit, count};
  }
  return best;
}

// A packed filter consists of units of 16 bits. Removes the units that are equal to `commonUnit`,
// and those that the accelerator doesn't read. In each piece of the filter, the kept units move to
// the start. Returns a bitmap with a bit for each unit before the removal: 1 if the unit was kept.
std::vector<uint8_t> RemoveCommonUnit(PackedUnits& packed, uint16_t commonUnit) {
  const size_t size = packed.units.size();
  std::vector<uint8_t> bitmap(size / 8);
  for (size_t begin = 0; begin < size; begin += kCompressedPieceUnits) {
    const auto piece = packed.units.slice(begin, kCompressedPieceUnits);
    size_t numKept = 0;
    for (size_t i = 0; i < kCompressedPieceUnits; ++i) {
      if (piece[i] == commonUnit || !packed.IsUsed(begin + i)) continue;
      bitmap[(begin + i) / 8] |= 1 << i % 8;
      piece[numKept] = piece[i];
      ++numKept;
    }
    std::fill(piece.begin() + numKept, piece.end(), 0);
  }
  return bitmap;
}

// A packed filter has `units` units of 16 bits, of which the accelerator reads `usedUnits`.
// Compression leaves out `removed` of these and all that aren't read, but adds a bitmap with a bit
// for each unit. Returns whether that makes the filter smaller.
bool IsWorthCompressing(size_t units, uint32_t usedUnits, uint32_t removed) {
  const uint32_t stored = usedUnits - removed;
  const size_t savedBits = (units - stored) * 16, bitmapBits = units;
  return savedBits > bitmapBits;
}

// Leaves out the most frequent unit of a filter. A unit has 16 bits: one weight, or two 8-bit ones.
// Returns false, and leaves the filter as it is, if that isn't worth it.
bool Compress(PackedUnits& packed, PackedFilter& result) {
  const size_t size = packed.units.size();
  const uint32_t used = packed.CountUsed();

  // Counting units is slow, so first count only their lower bytes. Equal units have equal lower
  // bytes, so no unit is more frequent than the most frequent lower byte. The units that aren't
  // used are 0, and must not be counted.
  const uint32_t upperBound =
      CountMostFrequentLowByte(packed.units.data(), size, /*paddingZeros=*/size - used);
  if (!IsWorthCompressing(size, used, upperBound)) return false;

  const CountedUnit common = FindMostFrequentUnit(packed);
  if (!IsWorthCompressing(size, used, common.count)) return false;
  result.commonUnit = common.unit;
  result.bitmap = RemoveCommonUnit(packed, common.unit);
  return true;
}

// Moves the blocks of a filter together. They begin `distance` bytes apart, but only have
// `sizes.blockBytes` bytes each.
void CloseGaps(llvm::MutableArrayRef<uint8_t> data, uint64_t distance, const FilterSizes& sizes) {
  if (distance == sizes.blockBytes) return;  // there are no gaps
  const uint64_t numBlocks = sizes.totalBytes / sizes.blockBytes;
  for (uint64_t i = 1; i < numBlocks; ++i) {
    std::memmove(&data[i * sizes.blockBytes], &data[i * distance], sizes.blockBytes);
  }
}

// Compression works on pieces of 512 bytes, so each block of a compressible filter is filled up to
// whole pieces. Removes this filling from a filter that stays uncompressed: moves its blocks closer
// together in `data`, and returns the part of `data` that they take then.
llvm::MutableArrayRef<uint8_t> RemoveFilling(llvm::MutableArrayRef<uint8_t> data,
                                             const qir::Shape& filter, const FilterForm& form) {
  const FilterSizes filledUp = GetFilterSizes(filter, form, /*isCompressible=*/true);
  const FilterSizes sizes = GetFilterSizes(filter, form, /*isCompressible=*/false);
  CloseGaps(data, /*distance=*/filledUp.blockBytes, sizes);
  return data.take_front(sizes.totalBytes);
}

// Writes the weights of a filter to `memory`, in the order in which the accelerator reads them.
// Then compresses them there, if that is allowed and worth it.
template <class Source>
PackedFilter PackAs(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                    llvm::MutableArrayRef<uint8_t> memory) {
  const FilterSizes sizes = GetFilterSizes(filter.shape, form, /*isCompressible=*/mayCompress);
  const Extents extents(filter.shape, form);
  PackedUnits packed = Pack(Source(filter, extents), extents, form, sizes, memory);

  PackedFilter result;
  result.data = memory;
  if (!mayCompress) return result;

  // `packed` refers to the bytes in `memory`, so this compresses them in place.
  const bool isCompressed = Compress(packed, result);
  if (!isCompressed) result.data = RemoveFilling(memory, filter.shape, form);
  return result;
}

}  // namespace

// Returns the number of blocks in a packed filter. Some layouts have two blocks for each 16, 64 or
// 512 outputs.
static uint64_t CountBlocks(const Extents& extents, FilterLayout layout) {
  if (layout == FilterLayout::kStripes) return DivideCeil(extents.outputs, 16) * 2;
  if (layout == FilterLayout::kSeveralRows) return DivideCeil(extents.outputs, 64) * 2;
  if (layout == FilterLayout::kOneRow) return DivideCeil(extents.outputs, 512) * 2;
  return 1;
}

// Returns how many bytes a packed depthwise filter takes. It consists of groups of channels, which
// take 32 bytes for each tap.
static uint64_t GetDepthwiseBytes(const Extents& extents, uint64_t leadingChannels) {
  constexpr uint64_t kGroupBytes = 32;
  const uint64_t channelBytes = (extents.inputs + leadingChannels) * extents.elementBytes;
  return DivideCeil(channelBytes, kGroupBytes) * CountTaps(extents) * kGroupBytes;
}

// Returns how many bytes a packed depthwise filter takes that has `multiplier` outputs for each
// input channel. The filter has a region for each 16-bit input channel, or for each pair of 8-bit
// ones.
static uint64_t GetDepthMultipliedBytes(const Extents& extents, uint32_t multiplier) {
  const uint64_t channels = CountInputChannels(extents, multiplier);
  const uint64_t regions = DivideCeil(channels * extents.elementBytes, 2);
  return regions * GetRegionUnits(extents, multiplier) * kUnitBytes;
}

// Returns how many bytes the weights in a block of a packed filter take. They are packed in units
// of 16 bits: normally the weight of one input channel, or the 8-bit weights of two.
static uint64_t GetBytesOfBlock(const Extents& extents, const FilterForm& form) {
  const uint64_t taps = CountTaps(extents);
  const uint64_t units = extents.inputUnits;        // for one output and one tap
  const uint64_t evenUnits = DivideCeil(units, 2);  // units 0, 2, 4 and so on
  switch (form.layout) {
    // There is only one block, with room for all weights of 8 outputs.
    case FilterLayout::kFewOutputs:
      return /*outputs=*/8 * taps * units * kUnitBytes;
    // Each 16 outputs have two blocks of the same size: one with their units 0, 2, 4 and so on, and
    // one with their units 1, 3, 5 and so on.
    case FilterLayout::kStripes:
      return /*outputs=*/16 * taps * evenUnits * kUnitBytes;

    // The next two layouts are for fully connected layers, whose filters have a single tap.

    // Each 64 outputs have two blocks of the same size: one with their units 0, 2, 4 and so on, and
    // one with their units 1, 3, 5 and so on. A block consists of whole rows, and a row has room
    // for 4 units of each output.
    case FilterLayout::kSeveralRows:
      return /*outputs=*/64 * AlignTo(evenUnits, 4) * kUnitBytes;
    // Each block has room for all weights of 256 outputs.
    case FilterLayout::kOneRow:
      return /*outputs=*/256 * units * kUnitBytes;

    // A depthwise filter is a single block.
    case FilterLayout::kDepthwise:
      return GetDepthwiseBytes(extents, form.leadingChannels);
    case FilterLayout::kDepthMultiplied:
      return GetDepthMultipliedBytes(extents, form.depthMultiplier);
  }
  return 0;
}

// Returns how many bytes a packed filter takes, and how many each of its blocks takes.
FilterSizes GetFilterSizes(const qir::Shape& filter, const FilterForm& form, bool isCompressible) {
  const Extents extents(filter, form);
  const uint64_t blockBytes = AlignTo(GetBytesOfBlock(extents, form), isCompressible ? 512 : 256);
  return {static_cast<uint32_t>(blockBytes), CountBlocks(extents, form.layout) * blockBytes};
}

// Returns whether a filter can be brought into the layout that `form` names. If not, logs an error.
bool CanPackFilter(const qir::Shape& filter, const FilterForm& form) {
  switch (qir::BaseType(filter.type)) {
    case qir::DataType::Int8:
    case qir::DataType::Int16:
    case qir::DataType::Int32:
    case qir::DataType::UInt8:
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      break;
    default:
      LogError("Unsupported data type: {}", filter.type);
      return false;
  }

  // Only one layout limits the number of outputs.
  if (form.layout != FilterLayout::kFewOutputs) return true;
  constexpr uint32_t kMaxOutputs = 8;
  const uint32_t outputs = filter[0];
  if (outputs <= kMaxOutputs) return true;
  LogError("A filter of {} outputs doesn't fit the layout for a few", outputs);
  return false;
}

PackedFilter PackFilter(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                        llvm::MutableArrayRef<uint8_t> memory) {
  const bool isNarrow = qir::GetDataTypeSize(filter.shape.type) == 1;
  return isNarrow ? PackAs<NarrowSource>(filter, form, mayCompress, memory)
                  : PackAs<WideSource>(filter, form, mayCompress, memory);
}

}  // namespace quiren::zuna::V1_X
