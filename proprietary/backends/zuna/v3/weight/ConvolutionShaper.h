#pragma once

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {

// How the sixteen lanes of the convolution engine share its work. Together, they compute a group of
// `groupOutputs` output channels at once, of which each lane computes `laneOutputs`. If
// `groupOutputs` is too small to occupy all lanes, the other lanes compute the same outputs for
// neighbouring pixels.
struct LaneScheme {
  // Returns how many lanes compute different outputs of the same pixel.
  uint32_t GetNumDifferentLanes() const { return groupOutputs / laneOutputs; }
  // A lane computes `laneOutputs` outputs of each group. Returns the position in the group of the
  // lane's output number `i`. If `laneOutputs` is 4, neighbouring lanes don't compute neighbouring
  // outputs: lane 0 computes outputs 0 to 3, lane 1 computes 16 to 19, and lane 4 computes 4 to 7.
  uint32_t GetOutput(uint32_t lane, uint32_t i) const {
    return laneOutputs == 4 ? lane % 4 * 16 + lane / 4 * 4 + i
                            : lane % GetNumDifferentLanes() + i * GetNumDifferentLanes();
  }

  uint32_t laneOutputs = 1;
  uint32_t groupOutputs = 16;
  NNSize pixels = {1, 1};  // that are computed at once
};

// What ConvolutionShaper must know to lay out a filter.
struct ConvolutionLayout {
  // The lanes compute `lanes.pixels` pixels at once. Returns how far the filter's window then moves
  // in the input. With 2 pixels side by side and a stride of 4, for example, this is 8 columns.
  NNSize GetStep() const {
    return {stride.width * lanes.pixels.width, stride.height * lanes.pixels.height};
  }
  uint32_t GetNumGroups() const;  // of outputs
  uint32_t GetUnitRows() const { return (unitBytes + kLaneRow - 1) / kLaneRow; }
  size_t GetBytesToNextUnit() const { return size_t{GetUnitRows()} * kLaneRow; }

  qir::Shape type;
  FilterExtents filter;
  LaneScheme lanes;
  NNSize stride = {1, 1};
  uint32_t leadingChannels = 0;  // channels in the first pack before those of the filter
  uint32_t phases = 1;           // filters of a transposed convolution
  uint32_t depth = 1;            // of a 3-D filter
  uint64_t unitBytes = 0;        // what a lane needs for a group of outputs in each phase
  bool isCompressible = true;
};

// Writes plain, fully connected, transposed and 3-D filters in units. A unit has the weights that a
// lane needs for a group of outputs. It consists of packs, which have `kPack` input channels each.
// The weights of a pack are ordered by their taps, which are the positions in the filter's window,
// and those of a tap by their outputs.
template <uint32_t kWeightSize, uint32_t kPack>
class ConvolutionShaper : public FilterShaperBase {
 public:
  explicit ConvolutionShaper(const ConvolutionLayout& layout) : layout_(layout) {}

  uint32_t GetNumRows() const override { return GetRowsPerGroup() * layout_.GetNumGroups(); }
  uint32_t GetRowsPerGroup() const override { return layout_.phases * layout_.GetUnitRows(); }
  void Write(const void* weights, uint8_t* destination) const override;
  std::optional<CompressedFilter> Compress(const void* weights,
                                           const FilterTiles& tiles) const override;

 private:
  class WeightWriter;
  void Write(WeightWriter& writer, uint8_t* destination) const;
  void FillUnusedBytes(WeightWriter& writer, uint16_t value, uint8_t* filter) const;
  void FillMissingOutputs(WeightWriter& writer, uint16_t value, uint8_t* filter) const;
  void FillGapsBehindUnits(uint16_t value, uint8_t* filter) const;

  const ConvolutionLayout layout_;
};

}  // namespace quiren::zuna::V3_0
