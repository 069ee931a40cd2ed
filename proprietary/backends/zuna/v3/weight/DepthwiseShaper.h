#pragma once

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {

// What DepthwiseShaper must know to lay out a filter.
struct DepthwiseLayout {
  qir::Shape type;
  FilterExtents filter;  // has as many outputs as inputs
  NNSize stride = {1, 1};
  bool reads16BitData = false;
};

// Writes the filters of depthwise convolutions. The engine computes them in steps. Each step needs
// the weights of four or eight taps, which are positions in the filter's window, for 8 or 16
// channels.
//
// The engine has 16 lanes, and each lane reads its own part of the weights. Four lanes share the
// weights of a step, and read 16 bytes each. Step 0 uses the lanes 0, 4, 8 and 12, step 1 the lanes
// 1, 5, 9 and 13, and so on. Step 4 uses the same lanes as step 0.
class DepthwiseShaper : public FilterShaperBase {
 public:
  explicit DepthwiseShaper(const DepthwiseLayout& layout) : layout_(layout) {}

  uint32_t GetNumRows() const override;
  uint32_t GetRowsPerGroup() const override { return GetNumRows(); }
  void Write(const void* weights, uint8_t* destination) const override;

 private:
  // Returns how often the engine goes through the taps for 16 channels. Four lanes share these
  // channels. With 16-bit data, a lane computes only two of its four channels at a time, so the
  // engine needs two passes.
  uint32_t GetNumPasses() const { return layout_.reads16BitData ? 2 : 1; }
  uint32_t GetTapsPerStep() const;

  const DepthwiseLayout layout_;
};

}  // namespace quiren::zuna::V3_0
