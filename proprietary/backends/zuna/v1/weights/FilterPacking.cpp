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

constexpr uint32_t kUnitsPerBlock = 256;  // of compression

// The filter's extents, and how many units its input channels take.
struct Extents {
  Extents(const qir::Shape& filter, const FilterForm& form)
      : elementBytes(filter.type == qir::DataType::Int32 ? 2 : GetElementByteSize(filter.type)) {
    const bool is2D = filter.GetRank() == 2;
    o = filter[0];
    h = is2D ? 1 : filter[1];
    w = is2D ? 1 : filter[2];
    i = is2D ? filter[1] : filter[3];
    // A pair of 8-bit channels can't begin in the middle: an odd leading channel moves all others.
    lead = elementBytes == 1 ? form.leadingChannels % 2 : 0;
    units = elementBytes == 2 ? i : lead != 0 ? i / 2 + 1 : (i + 1) / 2;
  }

  uint64_t o, h, w, i;
  uint32_t elementBytes;
  uint32_t lead;
  uint64_t units;
};

// Writes units, and remembers which places hold one: the others are room that nobody reads.
class UnitWriter {
 public:
  explicit UnitWriter(llvm::MutableArrayRef<uint8_t> bytes)
      : units(reinterpret_cast<uint16_t*>(bytes.data()), bytes.size() / 2),
        isUsed_(DivideCeil(bytes.size() / 2, 64)) {}

  // Up to 64 from `first` on.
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
  std::vector<uint64_t> isUsed_;
};

// Elements of 16 bits: a unit each.
class WideSource {
 public:
  WideSource(const qir::Constant& filter, const Extents& extents) : e_(extents) {
    const uint64_t count = e_.o * e_.h * e_.w * e_.i;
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

  // The unit of one input channel for `count` outputs.
  void Gather(uint64_t o, uint32_t count, uint64_t y, uint64_t x, uint64_t u, uint16_t* to) const {
    const uint64_t step = e_.h * e_.w * e_.i;
    const uint16_t* from = data_ + o * step + (y * e_.w + x) * e_.i + u;
    for (uint32_t i = 0; i < count; ++i, from += step) to[i] = Clean(*from);
  }
  // Channels that follow each other.
  void Copy(uint64_t index, uint32_t count, uint16_t* to) const {
    for (uint32_t i = 0; i < count; ++i) to[i] = Clean(data_[index + i]);
  }

 private:
  // -0 would be a value of its own.
  uint16_t Clean(uint16_t bits) const { return isHalf_ && bits == 0x8000 ? 0 : bits; }

  const Extents& e_;
  bool isHalf_;
  const uint16_t* data_;
  std::vector<uint16_t> copy_;
};

// Pairs of 8-bit channels. Where one of the two is none of the filter's it adds nothing: it is the
// filter's zero point.
class NarrowSource {
 public:
  NarrowSource(const qir::Constant& filter, const Extents& extents)
      : e_(extents),
        data_(static_cast<const uint8_t*>(filter.data)),
        zeroPoints_(filter.shape.quant.GetZeroPoints()) {}

  void Gather(uint64_t o, uint32_t count, uint64_t y, uint64_t x, uint64_t u, uint16_t* to) const {
    const uint64_t step = e_.h * e_.w * e_.i;
    const uint8_t* row = data_ + o * step + (y * e_.w + x) * e_.i;
    const uint64_t low = 2 * u - e_.lead, high = low + 1;  // wraps for a leading channel
    if (low < e_.i && high < e_.i) {
      for (uint32_t i = 0; i < count; ++i, row += step) to[i] = row[low] | row[high] << 8;
      return;
    }
    for (uint32_t i = 0; i < count; ++i, row += step) {
      const uint8_t zero = GetZeroPoint(o + i);
      to[i] = (low < e_.i ? row[low] : zero) | (high < e_.i ? row[high] : zero) << 8;
    }
  }
  uint8_t GetZeroPoint(uint64_t output) const {
    return zeroPoints_[std::min<uint64_t>(output, zeroPoints_.size() - 1)];
  }
  uint8_t operator[](uint64_t index) const { return data_[index]; }

 private:
  const Extents& e_;
  const uint8_t* data_;
  llvm::ArrayRef<int32_t> zeroPoints_;
};

// All layouts in which a unit belongs to an output: the outputs of a run lie side by side.
template <class Source>
void PackByOutputs(const Source& source, const Extents& e, const FilterForm& form,
                   uint64_t blockUnits, UnitWriter& writer) {
  // Up to 64 outputs at one tap. getPlace(u) is where they have that input unit.
  const auto put = [&](uint64_t o, uint32_t most, uint64_t y, uint64_t x, auto getPlace) {
    const uint32_t count = std::min<uint64_t>(most, e.o - o);
    if (form.isReversed) y = e.h - 1 - y, x = e.w - 1 - x;
    for (uint64_t u = 0; u < e.units; ++u) {
      const uint64_t place = getPlace(u);
      source.Gather(o, count, y, x, u, &writer.units[place]);
      writer.MarkUsed(place, count);
    }
  };
  switch (form.layout) {
    case FilterLayout::kStripes:
      for (uint64_t o = 0; o < e.o; o += 16) {
        for (uint64_t y = 0; y < e.h; ++y) {
          for (uint64_t x = 0; x < e.w; ++x) {
            put(o, 16, y, x, [&](uint64_t u) {
              return (o / 16 * 2 + u % 2) * blockUnits + ((u / 2 * e.h + y) * e.w + x) * 16;
            });
          }
        }
      }
      break;
    case FilterLayout::kFewOutputs:
      for (uint64_t y = 0; y < e.h; ++y) {
        for (uint64_t x = 0; x < e.w; ++x) {
          const auto getPlace = [&](uint64_t u) { return ((u * e.h + y) * e.w + x) * 8; };
          put(0, 8, y, x, getPlace);
          // The rest is read, too, as zeros.
          for (uint64_t u = 0; u < e.units; ++u) writer.MarkUsed(getPlace(u), 8);
        }
      }
      break;
    case FilterLayout::kSeveralRows:
      for (uint64_t o = 0; o < e.o; o += 64) {
        put(o, 64, 0, 0, [&](uint64_t u) {
          return (o / 64 * 2 + u % 2) * blockUnits + u / 8 * 256 + u % 8 / 2 * 64;
        });
      }
      break;
    case FilterLayout::kOneRow:
      for (uint64_t o = 0; o < e.o; o += 64) {
        const uint64_t block = o / 64 % 2 * DivideCeil(e.o, 512) + o / 512;
        put(o, 64, 0, 0,
            [&](uint64_t u) { return block * blockUnits + u * 256 + o % 512 / 128 * 64; });
      }
      break;
    default:
      break;
  }
}

// `index` is that of the first channel in the pixel (y, x).
uint64_t PixelOf(const Extents& e, uint64_t y, uint64_t x) { return (y * e.w + x) * e.i; }

void PackDepthwise(const WideSource& source, const Extents& e, const FilterForm& form,
                   UnitWriter& writer) {
  for (uint64_t i = 0; i < e.i; ++i) {
    const uint64_t p = i + form.leadingChannels;
    for (uint64_t y = 0; y < e.h; ++y) {
      for (uint64_t x = 0; x < e.w; ++x) {
        source.Copy(PixelOf(e, y, x) + i, 1,
                    &writer.units[((p / 16 * e.h + y) * e.w + x) * 16 + p % 16]);
      }
    }
  }
}

void PackDepthwise(const NarrowSource& source, const Extents& e, const FilterForm& form,
                   UnitWriter& writer) {
  auto* bytes = reinterpret_cast<uint8_t*>(writer.units.data());
  const uint64_t lead = form.leadingChannels;
  // An odd last channel has its pair filled up, where that lies in the same group.
  const uint64_t end = std::min(AlignTo(e.i, 2) + lead, AlignTo(e.i + lead, 32));
  for (uint64_t p = 0; p < end; ++p) {
    for (uint64_t y = 0; y < e.h; ++y) {
      for (uint64_t x = 0; x < e.w; ++x) {
        bytes[((p / 32 * e.h + y) * e.w + x) * 32 + p % 32] =
            p < lead || p >= e.i + lead ? source.GetZeroPoint(0)
                                        : source[PixelOf(e, y, x) + p - lead];
      }
    }
  }
}

// Where the outputs of a channel begin, for 16 of them at a time: calls put(place, first channel).
template <class Put>
void ForEachSixteen(const Extents& e, uint32_t multiplier, uint64_t channel, uint64_t begin,
                    Put put) {
  for (uint64_t block = 0; block < multiplier / 16; ++block) {
    for (uint64_t y = 0; y < e.h; ++y) {
      for (uint64_t x = 0; x < e.w; ++x) {
        put(begin + ((block * e.h + y) * e.w + x) * 16,
            PixelOf(e, y, x) + channel * multiplier + block * 16);
      }
    }
  }
}

uint64_t GetRegionUnits(const Extents& e, uint32_t multiplier) {
  const uint64_t channels = 2 / e.elementBytes;
  return AlignTo(32 * e.h * e.w * channels * (multiplier / 16), 256) / 2;
}

void PackDepthMultiplied(const WideSource& source, const Extents& e, uint32_t multiplier,
                         UnitWriter& writer) {
  const uint64_t region = GetRegionUnits(e, multiplier);
  for (uint64_t channel = 0; channel < e.i / multiplier; ++channel) {
    ForEachSixteen(e, multiplier, channel, channel * region, [&](uint64_t place, uint64_t index) {
      source.Copy(index, 16, &writer.units[place]);
      writer.MarkUsed(place, 16);
    });
  }
}

// Two channels share a region, one behind the other. Each keeps the byte that it has in a pixel.
void PackDepthMultiplied(const NarrowSource& source, const Extents& e, uint32_t multiplier,
                         UnitWriter& writer) {
  const uint64_t region = GetRegionUnits(e, multiplier);
  const uint64_t channelUnits = e.h * e.w * (multiplier / 16) * 16;
  for (uint64_t channel = 0; channel < e.i / multiplier; ++channel) {
    const uint64_t begin = channel / 2 * region + channel % 2 * channelUnits;
    ForEachSixteen(e, multiplier, channel, begin, [&](uint64_t place, uint64_t index) {
      for (uint32_t j = 0; j < 16; ++j) {
        writer.units[place + j] = source[index + j] << (channel % 2 * 8);
      }
      writer.MarkUsed(place, 16);
    });
  }
}

template <class Source>
UnitWriter Pack(const Source& source, const Extents& e, const FilterForm& form,
                const FilterSizes& sizes, llvm::MutableArrayRef<uint8_t> bytes) {
  UnitWriter writer(bytes);
  if (form.layout == FilterLayout::kDepthwise) {
    PackDepthwise(source, e, form, writer);
  } else if (form.layout == FilterLayout::kDepthMultiplied) {
    PackDepthMultiplied(source, e, form.depthMultiplier, writer);
  } else {
    PackByOutputs(source, e, form, sizes.blockBytes / 2, writer);
  }
  return writer;
}

// Leaves out the most frequent unit; of equals the one that got so far first. False, and nothing is
// done, when the bitmap would take as much as that saves.
bool Compress(const UnitWriter& packed, PackedFilter& result) {
  const size_t size = packed.units.size();
  const uint32_t used = packed.CountUsed();
  const auto isWorthIt = [&](uint32_t leftOut) { return (size - (used - leftOut)) * 16 > size; };
  if (!isWorthIt(CountMostFrequentLowByte(packed.units.data(), size, size - used))) return false;
  std::vector<uint32_t> counts(1 << 16);
  uint32_t most = 0;
  for (size_t i = 0; i < size; ++i) {
    if (!packed.IsUsed(i)) continue;
    const uint32_t count = ++counts[packed.units[i]];
    if (count > most) {
      most = count;
      result.commonUnit = packed.units[i];
    }
  }
  if (!isWorthIt(most)) return false;

  result.bitmap.resize(packed.units.size() / 8);
  for (size_t block = 0; block < packed.units.size(); block += kUnitsPerBlock) {
    const auto units = packed.units.slice(block, kUnitsPerBlock);
    size_t kept = 0;
    for (size_t i = 0; i < kUnitsPerBlock; ++i) {
      if (units[i] == result.commonUnit || !packed.IsUsed(block + i)) continue;
      result.bitmap[(block + i) / 8] |= 1 << i % 8;
      units[kept++] = units[i];
    }
    std::fill(units.begin() + kept, units.end(), 0);
  }
  return true;
}

template <class Source>
PackedFilter PackAs(const qir::Constant& filter, const FilterForm& form, bool mayCompress,
                    llvm::MutableArrayRef<uint8_t> memory) {
  const Extents extents(filter.shape, form);
  const FilterSizes sizes = GetFilterSizes(filter.shape, form, mayCompress);
  PackedFilter result;
  result.data = memory;
  const UnitWriter packed = Pack(Source(filter, extents), extents, form, sizes, result.data);
  if (mayCompress && Compress(packed, result)) return result;
  result.commonUnit = 0;
  // Blocks that can be compressed have more room at their end.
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

FilterSizes GetFilterSizes(const qir::Shape& filter, const FilterForm& form, bool isCompressible) {
  const Extents e(filter, form);
  const uint32_t step = isCompressible ? 512 : 256;
  uint64_t block = 0, total = 0;
  switch (form.layout) {
    case FilterLayout::kStripes:
      block = AlignTo(DivideCeil(e.units, 2) * e.h * e.w * 32, step);
      total = DivideCeil(e.o, 16) * block * 2;
      break;
    case FilterLayout::kFewOutputs:
      block = total = AlignTo(e.units * e.h * e.w * 16, step);
      break;
    case FilterLayout::kSeveralRows:
      block = DivideCeil(e.units, 8) * 512;
      total = DivideCeil(e.o, 64) * block * 2;
      break;
    case FilterLayout::kOneRow:
      block = e.units * 512;
      total = DivideCeil(e.o, 512) * block * 2;
      break;
    case FilterLayout::kDepthwise:
      block = total = AlignTo(
          32 * e.h * e.w * DivideCeil((e.i + form.leadingChannels) * e.elementBytes, 32), step);
      break;
    case FilterLayout::kDepthMultiplied: {
      const uint64_t channels = e.i / form.depthMultiplier;
      total =
          GetRegionUnits(e, form.depthMultiplier) * 2 * DivideCeil(channels * e.elementBytes, 2);
      if (isCompressible) total = AlignTo(total, 512);
      block = total;
      break;
    }
  }
  return {static_cast<uint32_t>(block), total};
}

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
  if (form.layout != FilterLayout::kFewOutputs || filter[0] <= 8) return true;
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
