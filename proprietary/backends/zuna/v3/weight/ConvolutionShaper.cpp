#include "proprietary/backends/zuna/v3/weight/ConvolutionShaper.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"

namespace quiren::zuna::V3_0 {

uint32_t ConvolutionLayout::GetNumGroups() const {
  return DivideCeil(filter.outputs, lanes.groupOutputs);
}

// Writes the weights of a filter in units. A unit has the weights that a lane of the convolution
// engine needs for a group of output channels.
template <uint32_t kWeightSize, uint32_t kPack>
class ConvolutionShaper<kWeightSize, kPack>::WeightWriter {
 public:
  struct Unit {
    uint32_t lane, group;
    uint32_t phase = 0;  // only transposed convolutions have several
  };

  WeightWriter(const ConvolutionLayout& layout, const void* weights)
      : layout_(layout), weights_(weights, layout.type) {
    // A tap is a position in the filter's window. If the lanes compute several neighbouring pixels
    // at once, each pixel has its own order of taps. The order for the first pixel begins in column
    // 0 of the window, for example, and that for the pixel to its right in column `stride.width`.
    const NNSize pixels = layout.lanes.pixels;
    for (uint32_t i = 0; i < pixels.width * pixels.height; ++i) {
      taps_.push_back(OrderTaps(
          layout.filter, layout.GetStep(),
          {i / pixels.height * layout.stride.width, i % pixels.height * layout.stride.height}));
    }
  }

  // Writes the weights of a unit to `destination`, and returns their end. The unit can be for
  // output channels that the filter lacks: with 20 channels in groups of 16, for example, the last
  // group lacks 12. The weights of such channels get the value `absent` or, if `absent` is
  // std::nullopt, the value that stands for a weight of 0.
  uint8_t* Write(const Unit& unit, uint8_t* destination, std::optional<uint16_t> absent = {}) {
    for (uint32_t layer = 0; layer < layout_.depth; ++layer) {
      FindOutputs(unit, layer, absent);
      ListSources(unit.lane);
      destination = WriteChannels(destination);
    }
    return destination;
  }

 private:
  using Pack = std::array<uint8_t, kPack * kWeightSize>;

  // The weights of one tap and one output, for all input channels. If the filter has no such
  // weights, `isPadding` is true. `channels` then only has padding for `kPack` input channels,
  // which is written again and again.
  struct Source {
    const uint8_t* channels;
    bool isPadding;
  };

  // Sets `outputs_` and `paddings_` for the output channels that a lane computes in a group.
  // `outputs_` points to the weights of each channel, or is nullptr if the filter lacks the
  // channel. `paddings_` has the value that fills gaps in these weights. Normally, this value
  // stands for a weight of 0. But if the filter lacks the channel, and `absent` isn't std::nullopt,
  // the value is `absent`. `layer` is the position along the depth of a 3-D filter.
  void FindOutputs(const Unit& unit, uint32_t layer, std::optional<uint16_t> absent) {
    const FilterExtents& filter = layout_.filter;
    const LaneScheme& lanes = layout_.lanes;
    const size_t windowBytes = size_t{filter.height} * filter.width * filter.inputs * kWeightSize;
    for (uint32_t i = 0; i < lanes.laneOutputs; ++i) {
      const uint32_t output = unit.group * lanes.groupOutputs + lanes.GetOutput(unit.lane, i);
      const bool isThere = output < filter.outputs;  // the last group can lack some
      const size_t window = (size_t{unit.phase} * filter.outputs + output) * layout_.depth + layer;
      outputs_[i] = isThere ? weights_.data() + window * windowBytes : nullptr;

      const uint16_t padding =
          !isThere && absent ? *absent : GetPadding(layout_.type, output, filter.outputs);
      FillItems(paddings_[i].begin(), paddings_[i].end(), padding, kWeightSize);
    }
  }

  // Lists the weights of a lane's outputs in the order in which the lane reads them: tap by tap,
  // and for each tap output by output. A tap is a position in the filter's window.
  void ListSources(uint32_t lane) {
    const FilterExtents& filter = layout_.filter;
    sources_.clear();
    for (const Tap tap : taps_[lane / layout_.lanes.GetNumDifferentLanes()]) {
      const bool isInside = tap.x < filter.width && tap.y < filter.height;
      const size_t position = size_t{tap.y} * filter.width + tap.x;
      for (uint32_t i = 0; i < layout_.lanes.laneOutputs; ++i) {
        if (isInside && outputs_[i]) {
          const uint8_t* const channels = outputs_[i] + position * filter.inputs * kWeightSize;
          sources_.push_back({channels, /*isPadding=*/false});
        } else {
          sources_.push_back({paddings_[i].data(), /*isPadding=*/true});
        }
      }
    }
  }

  // Writes the weights of all input channels, in packs of `kPack` channels. Returns their end.
  uint8_t* WriteChannels(uint8_t* destination) const {
    const int64_t inputs = layout_.filter.inputs;
    // The first pack can begin with leading channels, for which the filter has no weights.
    int64_t channel = -int64_t{layout_.leadingChannels};
    if (channel < 0) {
      destination = WriteEdge(channel, destination);
      channel += kPack;
    }

    // Copy the packs whose `kPack` channels all belong to the filter.
    const int64_t wholePacks = std::max<int64_t>(inputs - channel, 0) / kPack;
    destination = WritePacks(channel, wholePacks, destination);
    channel += wholePacks * kPack;

    const bool isRestLeft = channel < inputs;
    return isRestLeft ? WriteEdge(channel, destination) : destination;
  }

  // Writes `count` packs of channels, and returns their end. The filter must have all of these
  // channels.
  uint8_t* WritePacks(size_t firstChannel, size_t count, uint8_t* destination) const {
    const size_t stride = sources_.size() * sizeof(Pack);
    if (sources_.size() == 1 && !sources_[0].isPadding) {  // the weights already have this order
      std::memcpy(destination, sources_[0].channels + firstChannel * kWeightSize, count * stride);
      return destination + count * stride;
    }

    // Each source has the weights of one tap and one output. `destination` gets the first pack of
    // each source, then the second pack of each source, and so on.
    for (size_t i = 0; i < sources_.size(); ++i) {
      const Source& source = sources_[i];
      const uint8_t* from = source.channels + (source.isPadding ? 0 : firstChannel * kWeightSize);
      const size_t step = source.isPadding ? 0 : sizeof(Pack);
      uint8_t* to = destination + i * sizeof(Pack);
      for (size_t j = 0; j < count; ++j, from += step, to += stride) {
        std::memcpy(to, from, sizeof(Pack));
      }
    }
    return destination + count * stride;
  }

  // Writes the first or the last pack if it has too few channels: it begins before the first
  // channel of the filter or ends behind the last one. Padding fills the gap. Returns the end of
  // the pack.
  uint8_t* WriteEdge(int64_t firstChannel, uint8_t* destination) const {
    for (size_t i = 0; i < sources_.size(); ++i) {
      const uint8_t* padding = paddings_[i % layout_.lanes.laneOutputs].data();
      for (int64_t channel = firstChannel; channel < firstChannel + kPack; ++channel) {
        const bool isThere =
            !sources_[i].isPadding && channel >= 0 && channel < layout_.filter.inputs;
        std::memcpy(destination, isThere ? sources_[i].channels + channel * kWeightSize : padding,
                    kWeightSize);
        destination += kWeightSize;
      }
    }
    return destination;
  }

  const ConvolutionLayout& layout_;
  const WeightBytes weights_;
  std::vector<std::vector<Tap>> taps_;          // for each of the pixels that are computed at once
  std::array<const uint8_t*, 4> outputs_ = {};  // weights of each output of a lane, or nullptr
  std::array<Pack, 4> paddings_ = {};           // for each output of a lane
  std::vector<Source> sources_;                 // in the order in which a pack needs them
};

template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::Write(const void* weights, uint8_t* destination) const {
  WeightWriter writer(layout_, weights);
  Write(writer, destination);
}

// Writes a filter in the order in which the convolution engine reads it. The engine has 16 lanes,
// which compute output channels in groups. A unit has the weights that a lane needs for a group,
// and begins in a new row of memory. First come the units of lane 0, then those of lane 1, and so
// on.
template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::Write(WeightWriter& writer,
                                                  uint8_t* destination) const {
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    // A transposed convolution can have several filters, called phases. Others have one phase.
    for (uint32_t phase = 0; phase < layout_.phases; ++phase) {
      for (uint32_t group = 0; group < layout_.GetNumGroups(); ++group) {
        uint8_t* const endOfUnit =
            writer.Write({.lane = lane, .group = group, .phase = phase}, destination);
        // Fill the rest of the unit's last row with zeros.
        uint8_t* const nextUnit = destination + layout_.GetBytesToNextUnit();
        std::memset(endOfUnit, 0, nextUnit - endOfUnit);
        destination = nextUnit;
      }
    }
  }
}

// Returns a weight whose items all have the value `item`. Compression goes through the weights item
// by item: a 16-bit integer consists of two items, its bytes, and any other weight is one item.
template <uint32_t kWeightSize>
static uint16_t RepeatItem(uint16_t item, uint32_t itemSize) {
  const bool hasTwoItems = itemSize < kWeightSize;
  return hasTwoItems ? item << 8 | item : item;
}

// Returns the place in `filter` where the weights of a lane for a group of output channels begin.
// The weights of lane 0 come first, group after group, then those of lane 1, and so on. Don't call
// this for a transposed convolution with several filters, which are called phases.
static uint8_t* FindWeights(const ConvolutionLayout& layout, uint32_t lane, uint32_t group,
                            uint8_t* filter) {
  const size_t position = size_t{lane} * layout.GetNumGroups() + group;
  return filter + position * layout.GetBytesToNextUnit();
}

// The convolution engine computes output channels in groups. If the filter has too few channels for
// the last group, sets each byte, or each half-precision number, of the missing weights to `value`.
template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::FillMissingOutputs(WeightWriter& writer, uint16_t value,
                                                               uint8_t* filter) const {
  const bool isLastGroupFull = layout_.filter.outputs % layout_.lanes.groupOutputs == 0;
  if (isLastGroupFull) return;

  // A missing weight gets the value `value`. But for 16-bit integers, `value` is only a byte, and
  // both bytes of a missing weight get it.
  const uint16_t missingWeight = RepeatItem<kWeightSize>(value, GetItemSize(layout_.type.type));
  // The last group was written before, but its missing channels must now get `missingWeight`.
  // `writer` can't write these channels alone, so write the whole group again, for each of the
  // engine's 16 lanes. The channels that the filter has get the same weights as before.
  const uint32_t lastGroup = layout_.GetNumGroups() - 1;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    uint8_t* const weights = FindWeights(layout_, lane, lastGroup, filter);
    writer.Write({.lane = lane, .group = lastGroup}, weights, /*absent=*/missingWeight);
  }
}

// Each unit, that is, the weights that a lane needs for a group of outputs, begins in a new row.
// Sets the bytes between the end of a unit and the next row to `value`.
template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::FillGapsBehindUnits(uint16_t value,
                                                                uint8_t* filter) const {
  const uint32_t itemSize = GetItemSize(layout_.type.type);
  const uint8_t* const end = filter + GetSizeInBytes();
  for (uint8_t* unit = filter; unit != end;) {
    uint8_t* const nextUnit = unit + layout_.GetBytesToNextUnit();
    FillItems(unit + layout_.unitBytes, nextUnit, value, itemSize);
    unit = nextUnit;
  }
}

// Some bytes only fill up the layout of a filter, and affect no result. Sets them to `value`, which
// is a byte or a half-precision number.
template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::FillUnusedBytes(WeightWriter& writer, uint16_t value,
                                                            uint8_t* filter) const {
  FillMissingOutputs(writer, value, filter);
  FillGapsBehindUnits(value, filter);
}

// Returns what CompressLanes must know about a filter: its weights and how they are grouped.
// `bytes` has the weights in the order in which the engine reads them.
static LaneGroups DescribeLanes(const ConvolutionLayout& layout, llvm::ArrayRef<uint8_t> bytes) {
  return {.bytes = bytes,
          .groupBytes = layout.GetBytesToNextUnit(),
          .groupOutputs = layout.lanes.groupOutputs,
          .outputs = layout.filter.outputs};
}

// Compresses a filter by leaving out its most frequent value, or 0 if `tiles.leavesOutZeros` is
// set. The weights for each tile of output channels are compressed by themselves. Returns
// std::nullopt if filters of this kind can't be compressed.
template <uint32_t kWeightSize, uint32_t kPack>
std::optional<CompressedFilter> ConvolutionShaper<kWeightSize, kPack>::Compress(
    const void* weights, const FilterTiles& tiles) const {
  if (!layout_.isCompressible) return std::nullopt;

  // Copy the weights to `bytes`, in the order in which the engine's 16 lanes read them. `writer`
  // has the weights, and knows this order.
  WeightWriter writer(layout_, weights);
  std::vector<uint8_t> bytes(GetSizeInBytes());
  Write(writer, /*destination=*/bytes.data());

  // Choose the value that compression leaves out of the filter. It is a byte, or a half-precision
  // number of two bytes.
  const uint32_t valueSize = GetItemSize(layout_.type.type);
  const uint16_t leftOut = tiles.leavesOutZeros ? 0 : FindMostFrequentItem(bytes, valueSize).value;

  // Some of the bytes only fill gaps, and affect no result. Set them to the value `leftOut`, so
  // that the compression leaves them out, too.
  FillUnusedBytes(writer, /*value=*/leftOut, /*filter=*/bytes.data());
  return CompressLanes(DescribeLanes(layout_, bytes), tiles, leftOut, valueSize);
}

template class ConvolutionShaper<1, 4>;
template class ConvolutionShaper<1, 2>;  // with data of 16 bits
template class ConvolutionShaper<2, 2>;

}  // namespace quiren::zuna::V3_0
