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
    units = elementBytes == 2 ? inputs : offsetInUnit != 0 ? inputs / 2 + 1 : (inputs + 1) / 2;
  }

  uint64_t outputs, height, width, inputs;
  uint32_t elementBytes;
  // A unit holds two input channels of an 8-bit filter. This is 1 if the filter's first input
  // channel is the second one of its unit, because an odd number of leading channels comes before.
  uint32_t offsetInUnit;
  uint64_t units;  // of all input channels, for one output and one pixel of the filter
};

// The memory for a packed filter, and which units of it are used. The accelerator reads no others.
class UnitWriter {
 public:
  explicit UnitWriter(llvm::MutableArrayRef<uint8_t> bytes)
      : units(reinterpret_cast<uint16_t*>(bytes.data()), bytes.size() / 2),
        isUsed_(DivideCeil(bytes.size() / 2, 64)) {}

  // Marks up to 64 units.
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
// Each is a unit.
class WideSource {
 public:
  // Makes a copy of 32-bit weights that is converted to 16 bits. Others are read where they are.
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

// The weights of a filter with 8-bit elements. Two input channels make a unit. When the filter has
// only one of them, the other half of the unit is the zero point, which adds nothing to the result.
class NarrowSource {
 public:
  NarrowSource(const qir::Constant& filter, const Extents& extents)
      : extents_(extents),
        data_(static_cast<const uint8_t*>(filter.data)),
        zeroPoints_(filter.shape.quant.GetZeroPoints()) {}

  // Copies unit `u` of pixel (y, x) for `count` outputs, from output `o` on.
  void Gather(uint64_t o, uint32_t count, uint64_t y, uint64_t x, uint64_t u, uint16_t* to) const {
    const uint64_t step = extents_.height * extents_.width * extents_.inputs;
    const uint8_t* row = data_ + o * step + (y * extents_.width + x) * extents_.inputs;
    // The input channels in the unit. Before the first one, `low` wraps around to a very large
    // number.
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

// Packs the layouts in which the same unit of several outputs lies side by side: all but the
// depthwise ones. `blockUnits` is the size of a block, see FilterSizes.
template <class Source>
void PackByOutputs(const Source& source, const Extents& extents, const FilterForm& form,
                   uint64_t blockUnits, UnitWriter& writer) {
  // Packs pixel (y, x) for up to `maxOutputs` outputs, from output `o` on. getPlace(u) returns
  // where their unit `u` goes.
  const auto packOutputs = [&](uint64_t o, uint32_t maxOutputs, uint64_t y, uint64_t x,
                               auto getPlace) {
    const uint32_t count = std::min<uint64_t>(maxOutputs, extents.outputs - o);
    if (form.isReversed) y = extents.height - 1 - y, x = extents.width - 1 - x;
    for (uint64_t u = 0; u < extents.units; ++u) {
      const uint64_t place = getPlace(u);
      source.Gather(o, count, y, x, u, &writer.units[place]);
      writer.MarkUsed(place, count);
    }
  };
  constexpr uint64_t kRowUnits = 256;  // a row has 512 bytes
  switch (form.layout) {
    case FilterLayout::kStripes:
      // Each 16 outputs have two blocks: one for even units, and one for odd units.
      for (uint64_t o = 0; o < extents.outputs; o += 16) {
        for (uint64_t y = 0; y < extents.height; ++y) {
          for (uint64_t x = 0; x < extents.width; ++x) {
            packOutputs(o, 16, y, x, [&](uint64_t u) {
              const uint64_t block = o / 16 * 2 + u % 2;
              return block * blockUnits + ((u / 2 * extents.height + y) * extents.width + x) * 16;
            });
          }
        }
      }
      break;
    case FilterLayout::kFewOutputs:
      for (uint64_t y = 0; y < extents.height; ++y) {
        for (uint64_t x = 0; x < extents.width; ++x) {
          const auto getPlace = [&](uint64_t u) {
            return ((u * extents.height + y) * extents.width + x) * 8;
          };
          packOutputs(0, 8, y, x, getPlace);
          // The accelerator always reads 8 outputs. Those that the filter doesn't have are 0.
          for (uint64_t u = 0; u < extents.units; ++u) writer.MarkUsed(getPlace(u), 8);
        }
      }
      break;
    case FilterLayout::kSeveralRows:
      // Each 64 outputs have two blocks: one for even units, and one for odd units. A row of a
      // block has room for four units of 64 outputs.
      for (uint64_t o = 0; o < extents.outputs; o += 64) {
        packOutputs(o, 64, 0, 0, [&](uint64_t u) {
          const uint64_t block = o / 64 * 2 + u % 2;
          return block * blockUnits + u / 8 * kRowUnits + u % 8 / 2 * 64;
        });
      }
      break;
    case FilterLayout::kOneRow:
      // Outputs have groups of 64. Of 8 such groups, the first, third, fifth and seventh share a
      // block, and so do the others. A row of a block holds the same unit of its four groups. The
      // blocks with the first group lie before all blocks with the second one.
      for (uint64_t o = 0; o < extents.outputs; o += 64) {
        const uint64_t block = o / 64 % 2 * DivideCeil(extents.outputs, 512) + o / 512;
        packOutputs(o, 64, 0, 0, [&](uint64_t u) {
          return block * blockUnits + u * kRowUnits + o % 512 / 128 * 64;
        });
      }
      break;
    default:
      break;
  }
}

// Returns the index of the first channel of pixel (y, x) in a filter of one output.
uint64_t GetPixelIndex(const Extents& extents, uint64_t y, uint64_t x) {
  return (y * extents.width + x) * extents.inputs;
}

// Brings the 16-bit weights of a depthwise filter into the order in which the accelerator reads
// them. Channels form groups of 16, which lie one behind the other. A group has the rows and
// columns of the window, each with the weights of the 16 channels side by side.
void PackDepthwise(const WideSource& source, const Extents& extents, const FilterForm& form,
                   UnitWriter& writer) {
  constexpr uint64_t kGroupChannels = 16;
  for (uint64_t i = 0; i < extents.inputs; ++i) {
    // The command may read some channels before the first one that has weights. It counts from
    // there.
    const uint64_t channel = i + form.leadingChannels;
    const uint64_t group = channel / kGroupChannels, channelInGroup = channel % kGroupChannels;
    for (uint64_t y = 0; y < extents.height; ++y) {
      for (uint64_t x = 0; x < extents.width; ++x) {
        const uint64_t pixel = (group * extents.height + y) * extents.width + x;
        source.Copy(GetPixelIndex(extents, y, x) + i, /*count=*/1,
                    &writer.units[pixel * kGroupChannels + channelInGroup]);
      }
    }
  }
}

// Brings the 8-bit weights of a depthwise filter into the order in which the accelerator reads
// them. Channels form groups of 32, which lie one behind the other. A group has the rows and
// columns of the window, each with the weights of the 32 channels side by side. Channels that the
// filter doesn't have get its zero point as their weight, which adds nothing to the result.
void PackDepthwise(const NarrowSource& source, const Extents& extents, const FilterForm& form,
                   UnitWriter& writer) {
  constexpr uint64_t kGroupChannels = 32;
  auto* bytes = reinterpret_cast<uint8_t*>(writer.units.data());
  // How many channels the command reads before the first one that has weights.
  const uint64_t leading = form.leadingChannels;
  // An odd number of channels is rounded up, unless the added channel would begin a new group.
  const uint64_t end = std::min(AlignTo(extents.inputs, 2) + leading,
                                AlignTo(extents.inputs + leading, kGroupChannels));

  for (uint64_t channel = 0; channel < end; ++channel) {
    const bool hasWeights = channel >= leading && channel < extents.inputs + leading;
    const uint64_t group = channel / kGroupChannels, channelInGroup = channel % kGroupChannels;
    for (uint64_t y = 0; y < extents.height; ++y) {
      for (uint64_t x = 0; x < extents.width; ++x) {
        const uint64_t pixel = (group * extents.height + y) * extents.width + x;
        bytes[pixel * kGroupChannels + channelInGroup] =
            hasWeights ? source[GetPixelIndex(extents, y, x) + channel - leading]
                       : source.GetZeroPoint(0);
      }
    }
  }
}

// Calls put(place, index) for each 16 outputs of an input channel: `place` is where they begin in
// the packed filter, `index` where they begin in the original one. The channel's region begins at
// `begin`.
template <class Put>
void ForEachSixteen(const Extents& extents, uint32_t multiplier, uint64_t channel, uint64_t begin,
                    Put put) {
  for (uint64_t block = 0; block < multiplier / 16; ++block) {
    for (uint64_t y = 0; y < extents.height; ++y) {
      for (uint64_t x = 0; x < extents.width; ++x) {
        put(begin + ((block * extents.height + y) * extents.width + x) * 16,
            GetPixelIndex(extents, y, x) + channel * multiplier + block * 16);
      }
    }
  }
}

// Returns the size of a region, which holds all outputs of one 16-bit input channel, or of two
// 8-bit ones.
uint64_t GetRegionUnits(const Extents& extents, uint32_t multiplier) {
  const uint64_t channels = 2 / extents.elementBytes;
  return AlignTo(32 * extents.height * extents.width * channels * (multiplier / 16), 256) / 2;
}

// Brings 16-bit weights of a depthwise filter with several outputs for each input channel into the
// order in which the accelerator reads them. Each input channel has a region for all of its
// outputs.
void PackDepthMultiplied(const WideSource& source, const Extents& extents, uint32_t multiplier,
                         UnitWriter& writer) {
  const uint64_t region = GetRegionUnits(extents, multiplier);
  for (uint64_t channel = 0; channel < extents.inputs / multiplier; ++channel) {
    ForEachSixteen(extents, multiplier, channel, channel * region,
                   [&](uint64_t place, uint64_t index) {
                     source.Copy(index, 16, &writer.units[place]);
                     writer.MarkUsed(place, 16);
                   });
  }
}

// Brings 8-bit weights of a depthwise filter with several outputs for each input channel into the
// order in which the accelerator reads them. `multiplier` is the number of these outputs. Two input
// channels share a region of memory, one behind the other. Each weight takes 16 bits there: those
// of the first channel use only the lower byte, and those of the second one only the upper byte.
void PackDepthMultiplied(const NarrowSource& source, const Extents& extents, uint32_t multiplier,
                         UnitWriter& writer) {
  const uint64_t region = GetRegionUnits(extents, multiplier);
  const uint64_t channelUnits =  // with all outputs of one input channel
      extents.height * extents.width * (multiplier / 16) * 16;
  for (uint64_t channel = 0; channel < extents.inputs / multiplier; ++channel) {
    const uint64_t pair = channel / 2;
    const bool isSecond = channel % 2 == 1;
    const uint64_t begin = pair * region + (isSecond ? channelUnits : 0);

    // Copy the weights of 16 outputs at a time: from `index` in the filter to `place`.
    ForEachSixteen(extents, multiplier, channel, begin, [&](uint64_t place, uint64_t index) {
      for (uint32_t j = 0; j < 16; ++j) {
        writer.units[place + j] = source[index + j] << (isSecond ? 8 : 0);
      }
      writer.MarkUsed(place, 16);
    });
  }
}

// Writes the weights of a filter to `bytes`, in the order in which the accelerator reads them.
// There are several such layouts, and `form` says which one the command needs. Source is a class
// that reads weights of 8 or of 16 bits. If the layout can be compressed, the result also knows
// which units of 16 bits the accelerator reads.
template <class Source>
UnitWriter Pack(const Source& source, const Extents& extents, const FilterForm& form,
                const FilterSizes& sizes, llvm::MutableArrayRef<uint8_t> bytes) {
  UnitWriter writer(bytes);
  if (form.layout == FilterLayout::kDepthwise) {
    PackDepthwise(source, extents, form, writer);
  } else if (form.layout == FilterLayout::kDepthMultiplied) {
    PackDepthMultiplied(source, extents, form.depthMultiplier, writer);
  } else {
    PackByOutputs(source, extents, form, sizes.blockBytes / 2, writer);
  }
  return writer;
}

// A unit of 16 bits, and how often a filter has it.
struct CountedUnit {
  uint16_t unit = 0;
  uint32_t count = 0;
};
// Returns the most frequent of the units that are used. If several are equally frequent, returns
// the one whose last occurrence comes first.
CountedUnit FindMostFrequentUnit(const UnitWriter& packed) {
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

// Compresses a filter, which consists of units of 16 bits: leaves out the most frequent unit, and
// makes a bitmap that says where the other ones belong. Returns false, and leaves the filter as it
// is, if the bitmap would take at least as much memory as is saved. `packed` also knows which units
// the accelerator reads: it reads no others, so they can be left out, too.
bool Compress(const UnitWriter& packed, PackedFilter& result) {
  const size_t size = packed.units.size();
  const uint32_t used = packed.CountUsed();
  // Each unit that isn't stored saves 16 bits, and the bitmap takes a bit for every unit.
  const auto isWorthIt = [&](uint32_t leftOut) { return (size - (used - leftOut)) * 16 > size; };

  // The most frequent unit can't be more frequent than the most frequent lower byte. That is faster
  // to count, and can show already that compression isn't worth it.
  if (!isWorthIt(CountMostFrequentLowByte(packed.units.data(), size, size - used))) return false;

  const CountedUnit common = FindMostFrequentUnit(packed);
  if (!isWorthIt(common.count)) return false;
  result.commonUnit = common.unit;

  // The filter is divided into pieces. In each of them, move the units that stay to the start, and
  // set their bits in the bitmap.
  result.bitmap.resize(packed.units.size() / 8);
  for (size_t begin = 0; begin < packed.units.size(); begin += kCompressedPieceUnits) {
    const auto units = packed.units.slice(begin, kCompressedPieceUnits);
    size_t kept = 0;
    for (size_t i = 0; i < kCompressedPieceUnits; ++i) {
      if (units[i] == result.commonUnit || !packed.IsUsed(begin + i)) continue;
      result.bitmap[(begin + i) / 8] |= 1 << i % 8;
      units[kept++] = units[i];
    }
    std::fill(units.begin() + kept, units.end(), 0);
  }
  return true;
}

// Packs a filter, that is, brings its weights into the order in which the accelerator reads them,
// and compresses it if that is allowed and saves memory. Source reads its weights: WideSource those
// of 16 bits, NarrowSource those of 8 bits. `memory` takes the packed filter.
template <class Source>
PackedFilter PackAs(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                    llvm::MutableArrayRef<uint8_t> memory) {
  const Extents extents(filter.shape, form);
  const FilterSizes sizes = GetFilterSizes(filter.shape, form, mayCompress);

  PackedFilter result;
  result.data = memory;
  const UnitWriter packed = Pack(Source(filter, extents), extents, form, sizes, result.data);
  if (mayCompress && Compress(packed, result)) return result;

  // The filter stays uncompressed. Its blocks were placed with room for compression, which can
  // leave gaps between them. Close these.
  result.commonUnit = 0;
  const FilterSizes plain = GetFilterSizes(filter.shape, form, /*isCompressible=*/false);
  if (plain.blockBytes != sizes.blockBytes) {
    for (uint64_t i = 1; i < plain.totalBytes / plain.blockBytes; ++i) {
      std::memmove(&result.data[i * plain.blockBytes], &result.data[i * sizes.blockBytes],
                   plain.blockBytes);
    }
  }
  result.data = memory.take_front(plain.totalBytes);
  return result;
}

}  // namespace

// Returns how many bytes a filter takes in the layout in which the accelerator reads it, and how
// many each of its blocks takes, since some layouts divide a filter into several. A filter consists
// of units of 16 bits: the weight of one input channel, or the 8-bit weights of two. `units` is
// their number for one output and one tap, that is, one pixel of the window.
FilterSizes GetFilterSizes(const qir::Shape& filter, const FilterForm& form, bool isCompressible) {
  const Extents extents(filter, form);
  const uint64_t taps = extents.height * extents.width;
  const uint32_t alignment = isCompressible ? 512 : 256;
  uint64_t block = 0, total = 0;  // bytes

  // The layouts differ in how many outputs lie side by side, and in how many share the same blocks.
  switch (form.layout) {
    case FilterLayout::kStripes:  // 32 bytes hold a unit of 16 outputs
      block = AlignTo(DivideCeil(extents.units, 2) * taps * 32, alignment);
      total = DivideCeil(extents.outputs, 16) * block * 2;
      break;
    case FilterLayout::kFewOutputs:  // 16 bytes hold a unit of 8 outputs
      block = total = AlignTo(extents.units * taps * 16, alignment);
      break;
    case FilterLayout::kSeveralRows:  // of 8 units, each of the two blocks has 4 in a row
      block = DivideCeil(extents.units, 8) * 512;
      total = DivideCeil(extents.outputs, 64) * block * 2;
      break;
    case FilterLayout::kOneRow:  // a row has the same unit of 256 outputs
      block = extents.units * 512;
      total = DivideCeil(extents.outputs, 512) * block * 2;
      break;
    case FilterLayout::kDepthwise: {  // groups of channels that take 32 bytes for each tap
      const uint64_t channels = extents.inputs + form.leadingChannels;
      const uint64_t groups = DivideCeil(channels * extents.elementBytes, 32);
      block = total = AlignTo(groups * taps * 32, alignment);
      break;
    }
    case FilterLayout::kDepthMultiplied: {  // regions of one or two input channels
      const uint64_t channels = extents.inputs / form.depthMultiplier;
      total = GetRegionUnits(extents, form.depthMultiplier) * 2 *
              DivideCeil(channels * extents.elementBytes, 2);
      if (isCompressible) total = AlignTo(total, 512);
      block = total;
      break;
    }
  }
  return {static_cast<uint32_t>(block), total};
}

// Returns whether a filter can be brought into the layout that `form` names, in which the
// accelerator reads it. That depends on the type of its elements and on its number of outputs. If
// it can't, logs an error.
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

  // One layout only has room for a few outputs, which are the filter's first axis.
  constexpr uint32_t kFewOutputs = 8;
  if (form.layout != FilterLayout::kFewOutputs || filter[0] <= kFewOutputs) return true;
  LogError("A filter of {} outputs doesn't fit the layout for a few", filter[0]);
  return false;
}

PackedFilter PackFilter(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                        llvm::MutableArrayRef<uint8_t> memory) {
  const bool isNarrow = qir::GetDataTypeSize(filter.shape.type) == 1;
  return isNarrow ? PackAs<NarrowSource>(filter, form, mayCompress, memory)
                  : PackAs<WideSource>(filter, form, mayCompress, memory);
}

}  // namespace quiren::zuna::V1_X
