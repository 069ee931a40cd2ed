#include "proprietary/backends/zuna/v3/weight/ConvolutionShaper.h"

#include <array>
#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/v3/weight/Compression.h"

namespace quiren::zuna::V3_0 {

uint32_t ConvolutionLayout::GetNumGroups() const {
  return DivideCeil(filter.outputs, lanes.groupOutputs);
}

// Writes units. A unit has the weights that a lane of the convolution engine needs for a group of
// output channels.
template <uint32_t kWeightSize, uint32_t kPack>
class ConvolutionShaper<kWeightSize, kPack>::UnitWriter {
 public:
  UnitWriter(const ConvolutionLayout& layout, const void* weights)
      : layout_(layout), weights_(weights, layout.type) {
    // Lanes can compute the same outputs for different pixels. The windows of these pixels begin
    // with different taps, so each pixel needs an order of its own.
    const NNSize pixels = layout.lanes.pixels;
    for (uint32_t i = 0; i < pixels.width * pixels.height; ++i) {
      taps_.push_back(OrderTaps(
          layout.filter, layout.GetStep(),
          {i / pixels.height * layout.stride.width, i % pixels.height * layout.stride.height}));
    }
  }

  // Writes the unit of a lane for a group of outputs, and returns its end. The last group can have
  // fewer outputs than others. The weights of the missing ones get the value `absent`, or padding
  // if `absent` is std::nullopt.
  uint8_t* Write(uint32_t phase, uint32_t lane, uint32_t group, uint8_t* destination,
                 std::optional<uint16_t> absent = {}) {
    // The first pack and the last one may have fewer channels than the others. Only packs with all
    // their channels can be copied at once.
    const int64_t leading = layout_.leadingChannels, channels = leading + layout_.filter.inputs;
    const int64_t firstWhole = leading == 0 ? 0 : 1;
    const int64_t endOfWhole = std::max(firstWhole, channels / kPack);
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

  // The weights of one tap and one output, for all input channels.
  struct Source {
    const uint8_t* channels;
    bool isPadding;  // there are no weights: `channels` is a pack of padding, which is repeated
  };

  // Sets `sources_` to the weights that a lane needs for a group of outputs. `layer` is the
  // position along the depth of a 3-D filter.
  void FindSources(uint32_t phase, uint32_t lane, uint32_t group, uint32_t layer,
                   std::optional<uint16_t> absent) {
    const FilterExtents& filter = layout_.filter;
    const LaneScheme& lanes = layout_.lanes;
    const size_t tapBytes = size_t{filter.inputs} * kWeightSize;

    // Find the weights of each output that the lane computes. The last group can lack some outputs.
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

    // List these weights in the order in which the lane reads them: tap by tap, and for each tap
    // output by output. A tap is a position in the filter's window.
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

  // Writes `count` packs that have all their channels, and returns their end.
  uint8_t* WritePacks(size_t firstChannel, size_t count, uint8_t* destination) const {
    const size_t stride = sources_.size() * sizeof(Pack);
    if (sources_.size() == 1 && !sources_[0].isPadding) {  // the weights already have this order
      std::memcpy(destination, sources_[0].channels + firstChannel * kWeightSize, count * stride);
      return destination + count * stride;
    }

    // Each source has the weights of one tap and one output. Its packs don't follow each other,
    // since those of the other sources lie between them.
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
  std::vector<std::vector<Tap>> taps_;  // for each of the pixels that are computed at once
  std::array<Pack, 4> paddings_ = {};   // for each output of a lane
  std::vector<Source> sources_;         // in the order in which a pack needs them
};

template <uint32_t kWeightSize, uint32_t kPack>
void ConvolutionShaper<kWeightSize, kPack>::Write(const void* weights, uint8_t* destination) const {
  UnitWriter writer(layout_, weights);
  Write(writer, destination);
}

// Writes all units, each filled up to whole rows with zeros.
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

// Writes a filter as the convolution engine reads it, then compresses it by leaving out its most
// frequent value. The engine computes groups of outputs, one after the other. It consists of 16
// lanes, and each lane reads a unit of weights for each group.
template <uint32_t kWeightSize, uint32_t kPack>
std::optional<CompressedFilter> ConvolutionShaper<kWeightSize, kPack>::Compress(
    const void* weights, const FilterTiles& tiles) const {
  if (!layout_.isCompressible) return std::nullopt;

  // Bring the filter into the order in which the engine reads it, and choose the value to leave
  // out.
  UnitWriter writer(layout_, weights);
  std::vector<uint8_t> bytes(GetSizeInBytes());
  Write(writer, bytes.data());
  const uint32_t itemSize = GetItemSize(layout_.type.type);
  const uint16_t leftOut = tiles.pruned ? 0 : FindMostFrequentItem(bytes, itemSize).value;

  // A weight that compression leaves out. An integer with 16 bits consists of two items.
  const uint16_t absentWeight = itemSize < kWeightSize ? leftOut * 0x101 : leftOut;

  // If the last group has too few outputs, the weights of the missing ones don't affect any result.
  // Neither do the bytes that fill up the last row of a unit. Set all of these to the value that is
  // left out, so that they take no room. Other padding must stay as it is, since the engine
  // multiplies it with pixels of the input.
  const uint32_t groupOutputs = layout_.lanes.groupOutputs, groups = layout_.GetNumGroups();
  const size_t unitBytes = size_t{layout_.GetUnitRows()} * kLaneRow;
  uint8_t* unit = bytes.data();
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    for (uint32_t group = 0; group < groups; ++group, unit += unitBytes) {
      const bool lacksOutputs = (group + 1) * groupOutputs > layout_.filter.outputs;
      if (lacksOutputs) writer.Write(/*phase=*/0, lane, group, unit, absentWeight);
      FillItems(unit + layout_.unitBytes, unit + unitBytes, leftOut, itemSize);
    }
  }
  return CompressLanes({bytes, unitBytes, groupOutputs, layout_.filter.outputs}, tiles, leftOut,
                       itemSize);
}

template class ConvolutionShaper<1, 4>;
template class ConvolutionShaper<1, 2>;  // with data of 16 bits
template class ConvolutionShaper<2, 2>;

}  // namespace quiren::zuna::V3_0
