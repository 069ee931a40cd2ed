#pragma once

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {

// How the lanes share the outputs of a filter.
struct LaneScheme {
  uint32_t GetNumDifferent() const { return groupOutputs / laneOutputs; }
  // Output `i` of a lane, in the first group.
  uint32_t GetOutput(uint32_t lane, uint32_t i) const {
    return laneOutputs == 4 ? lane % 4 * 16 + lane / 4 * 4 + i
                            : lane % GetNumDifferent() + i * GetNumDifferent();
  }

  uint32_t laneOutputs = 1;
  uint32_t groupOutputs = 16;  // of all lanes
  NNSize pixels = {1, 1};      // computed at once, each by lanes of its own
};

struct ConvolutionLayout {
  NNSize GetStep() const {
    return {stride.width * lanes.pixels.width, stride.height * lanes.pixels.height};
  }
  uint32_t GetNumGroups() const;
  uint32_t GetUnitRows() const { return (unitBytes + kLaneRow - 1) / kLaneRow; }

  qir::Shape type;
  FilterExtents filter;
  LaneScheme lanes;
  NNSize stride = {1, 1};
  uint32_t leadingChannels = 0;  // in the first pack
  uint32_t phases = 1;           // filters, one behind the other, of a transposed convolution
  uint32_t depth = 1;            // layers of a 3-D filter
  uint64_t unitBytes = 0;        // of a lane, for a group of outputs and a phase
  bool isCompressible = true;
};

// Each lane has, for each group of outputs, packs of so many input channels: of a pack tap after
// tap, and of a tap one output after the other.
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
  class UnitWriter;
  void Write(UnitWriter& writer, uint8_t* destination) const;

  const ConvolutionLayout layout_;
};

}  // namespace quiren::zuna::V3_0
