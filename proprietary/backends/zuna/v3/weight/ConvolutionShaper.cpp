#include "proprietary/backends/zuna/v3/weight/ConvolutionShaper.h"

#include <array>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"

namespace quiren::zuna::V3_0 {

uint32_t ConvolutionLayout::GetNumGroups() const {
  return DivideCeil(filter.outputs, lanes.groupOutputs);
}

// Writes units, see ConvolutionShaper.
template <uint32_t kWeightSize, uint32_t kPack>
class ConvolutionShaper<kWeightSize, kPack>::UnitWriter {
 public:
  UnitWriter(const ConvolutionLayout& layout, const void* weights)
      : layout_(layout), weights_(weights, layout.type) {
    // Lanes that compute the same outputs do so for different pixels, whose windows begin with
    // different taps.
    const NNSize pixels = layout.lanes.pixels;
    for (uint32_t i = 0; i < pixels.width * pixels.height; ++i) {
      taps_.push_back(OrderTaps(
          layout.filter, layout.GetStep(),
          {i / pixels.height * layout.stride.width, i % pixels.height * layout.stride.height}));
    }
  }

  // Writes the unit of a lane for a group of outputs, and returns its end. The weights of outputs
  // that the filter doesn't have are `absent`, or padding if there is no such value.
  uint8_t* Write(uint32_t phase, uint32_t lane, uint32_t group, uint8_t* destination,
                 std::optional<uint16_t> absent = {}) {
    // Only whole packs can be copied at once. The first one and the last one may have fewer
    // channels.
    const int64_t leading = layout_.leadingChannels, channels = leading + layout_.filter.inputs;
    const int64_t firstWhole = leading != 0, endOfWhole = std::max(firstWhole, channels / kPack);
    for (uint32_t layer = 0; layer < layout_.depth; ++layer) {
      FindSources(phase, lane, group, layer, absent);
      if (firstWhole != 0) destination = WriteEdge(-leading, destination);
      destination = WritePacks(firstWhole * kPack - leading, endOfWhole - firstWhole, destination);
      if (endOfWhole * kPack < channels) {
        destination = WriteEdge(endOfWhole * kPack - leading, destination);
      }
    }
    return destination;
  }

 private:
  using Pack = std::array<uint8_t, kPack * kWeightSize>;

  // Where the weights of a tap and an output come from, for all input channels.
  struct Source {
    const uint8_t* channels;
    bool isPadding;  // `channels` is a single pack, which is repeated
  };

  // Fills `sources_` for one layer of the filter's depth.
  void FindSources(uint32_t phase, uint32_t lane, uint32_t group, uint32_t layer,
                   std::optional<uint16_t> absent) {
    const FilterExtents& filter = layout_.filter;
    const LaneScheme& lanes = layout_.lanes;
    const size_t tapBytes = size_t{filter.inputs} * kWeightSize;
    std::array<const uint8_t*, 4> outputs = {};  // weights of each output, or nullptr
    for (uint32_t i = 0; i < lanes.laneOutputs; ++i) {
      const uint32_t output = group * lanes.groupOutputs + lanes.GetOutput(lane, i);
      const bool isThere = output < filter.outputs;
      const uint16_t padding =
          !isThere && absent ? *absent : GetPadding(layout_.type, output, filter.outputs);
      FillItems(paddings_[i].begin(), paddings_[i].end(), padding, kWeightSize);
      if (!isThere) continue;
      const size_t window = (size_t{phase} * filter.outputs + output) * layout_.depth + layer;
      outputs[i] = weights_.data() + window * filter.height * filter.width * tapBytes;
    }

    sources_.clear();
    for (const Tap tap : taps_[lane / lanes.GetNumDifferentLanes()]) {
      const bool isInside = tap.x < filter.width && tap.y < filter.height;
      for (uint32_t i = 0; i < lanes.laneOutputs; ++i) {
        if (isInside && outputs[i]) {
          const size_t position = size_t{tap.y} * filter.width + tap.x;
          sources_.push_back({outputs[i] + position * tapBytes, /*isPadding=*/false});
        } else {
          sources_.push_back({paddings_[i].data(), /*isPadding=*/true});
        }
      }
    }
  }

  // Writes packs that have all their channels, and returns their end.
  uint8_t* WritePacks(size_t firstChannel, size_t count, uint8_t* destination) const {
    const size_t stride = sources_.size() * sizeof(Pack);
    if (sources_.size() == 1 && !sources_[0].isPadding) {  // the order is that of the graph
      std::memcpy(destination, sources_[0].channels + firstChannel * kWeightSize, count * stride);
      return destination + count * stride;
    }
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

  // Writes a pack that begins before the filter's first channel or ends behind its last one, and
  // returns its end.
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
  std::vector<std::vector<Tap>> taps_;  // for each of the pixels that are computed at once
  std::array<Pack, 4> paddings_ = {};   // for each output of a lane
  std::vector<Source> sources_;         // in the order in which a pack needs them
};

template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::Write(const void* weights, uint8_t* destination) const {
  UnitWriter writer(layout_, weights);
  Write(writer, destination);
}

template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::Write(UnitWriter& writer, uint8_t* destination) const {
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    for (uint32_t phase = 0; phase < layout_.phases; ++phase) {
      for (uint32_t group = 0; group < layout_.GetNumGroups(); ++group) {
        uint8_t* end = writer.Write(phase, lane, group, destination);
        destination += size_t{layout_.GetUnitRows()} * kLaneRow;
        std::memset(end, 0, destination - end);
      }
    }
  }
}

template <uint32_t kWeightSize, uint32_t kPack>
std::optional<CompressedFilter> ConvolutionShaper<kWeightSize, kPack>::Compress(
    const void* weights, const FilterTiles& tiles) const {
  if (!layout_.isCompressible) return std::nullopt;
  UnitWriter writer(layout_, weights);
  std::vector<uint8_t> bytes(GetSizeInBytes());
  Write(writer, bytes.data());
  const uint32_t itemSize = GetItemSize(layout_.type.type);
  const uint16_t leftOut = tiles.pruned ? 0 : FindMostFrequentItem(bytes, itemSize).value;

  // Weights that no result depends on become the value that is left out, so that they take no room:
  // those of outputs that the filter doesn't have, and the ends of rows. Other padding must stay as
  // it is, since it meets pixels of the input.
  const uint16_t absent = itemSize < kWeightSize ? leftOut * 0x101 : leftOut;  // in both bytes
  const uint32_t groupOutputs = layout_.lanes.groupOutputs, groups = layout_.GetNumGroups();
  const size_t unit = size_t{layout_.GetUnitRows()} * kLaneRow;
  uint8_t* begin = bytes.data();
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    for (uint32_t group = 0; group < groups; ++group, begin += unit) {
      if ((group + 1) * groupOutputs > layout_.filter.outputs) {
        writer.Write(/*phase=*/0, lane, group, begin, absent);
      }
      FillItems(begin + layout_.unitBytes, begin + unit, leftOut, itemSize);
    }
  }
  return CompressLanes({bytes, unit, groupOutputs, layout_.filter.outputs}, tiles, leftOut,
                       itemSize);
}

template class ConvolutionShaper<1, 4>;
template class ConvolutionShaper<1, 2>;  // with data of 16 bits
template class ConvolutionShaper<2, 2>;

}  // namespace quiren::zuna::V3_0
