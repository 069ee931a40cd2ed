#pragma once

#include "proprietary/backends/zuna/v3/weight/FilterShaper.h"
#include "proprietary/backends/zuna/v3/weight/Weights.h"

namespace quiren::zuna::V3_0 {

struct DepthwiseLayout {
  qir::Shape type;
  FilterExtents filter;  // outputs and inputs are the same
  NNSize stride = {1, 1};
  bool readsWideData = false;  // of 16 bits
};

// Channels and taps are spread over the lanes: each step of four or eight taps takes a row in a
// quarter of them.
class DepthwiseShaper : public FilterShaperBase {
 public:
  explicit DepthwiseShaper(const DepthwiseLayout& layout) : layout_(layout) {}

  uint32_t GetNumRows() const override;
  uint32_t GetRowsPerGroup() const override { return GetNumRows(); }
  void Write(const void* weights, uint8_t* destination) const override;

 private:
  // Of four channels in a quarter, 16-bit data is read for two at a time.
  uint32_t GetNumPasses() const { return layout_.readsWideData ? 2 : 1; }
  uint32_t GetTapsPerStep() const;

  const DepthwiseLayout layout_;
};

}  // namespace quiren::zuna::V3_0
