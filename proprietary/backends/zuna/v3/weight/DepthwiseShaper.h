#pragma once

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {

struct DepthwiseLayout {
  qir::Shape type;
  FilterExtents filter;  // has as many outputs as inputs
  NNSize stride = {1, 1};
  bool reads16BitData = false;
};

// The engine computes a depthwise convolution in steps of four or eight taps for 16 channels. The
// weights of a step take a row of every fourth lane, so that four steps share a row.
class DepthwiseShaper : public FilterShaperBase {
 public:
  explicit DepthwiseShaper(const DepthwiseLayout& layout) : layout_(layout) {}

  uint32_t GetNumRows() const override;
  uint32_t GetRowsPerGroup() const override { return GetNumRows(); }
  void Write(const void* weights, uint8_t* destination) const override;

 private:
  // Each of the four lanes of a step has four channels. 16-bit data is read for two of them at a
  // time, hence in two passes.
  uint32_t GetNumPasses() const { return layout_.reads16BitData ? 2 : 1; }
  uint32_t GetTapsPerStep() const;

  const DepthwiseLayout layout_;
};

}  // namespace quiren::zuna::V3_0
