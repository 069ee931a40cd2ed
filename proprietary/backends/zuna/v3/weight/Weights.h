#pragma once

#include <cstdint>
#include <vector>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace quiren::zuna::V3_0 {

inline constexpr uint32_t kLanes = 16;
inline constexpr uint32_t kLaneRow = 16;  // bytes that a lane reads at a time

// The extents of a filter: its outputs are those of the convolution.
struct FilterExtents {
  uint32_t outputs = 0;
  uint32_t height = 1;
  uint32_t width = 1;
  uint32_t inputs = 0;
};

// Returns the bytes of a weight on the accelerator, which knows neither 32-bit floats nor 32-bit
// integers. Returns 0 for types that filters can't have.
uint32_t GetWeightSize(qir::DataType type);

// The weights of a filter in a type that the accelerator knows: 32-bit floats become half
// precision, and 32-bit integers lose their upper half.
class WeightBytes {
 public:
  WeightBytes(const void* weights, const qir::Shape& filter);
  const uint8_t* data() const { return data_; }

 private:
  std::vector<uint16_t> converted_;
  const uint8_t* data_;
};

// Returns the value that fills the places of an output where there is no weight: the zero point of
// the filter for this output, or 0 if the filter isn't quantized. Outputs that the filter doesn't
// have get the first zero point.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs);

// A tap is a position in the window of a filter. OrderTaps returns all taps in the order in which
// the accelerator needs them: first all taps that lie whole steps apart from `first`, then those
// that lie whole steps apart from the next one, and so on. A window smaller than a step is filled
// up, so that some taps may lie outside the filter.
struct Tap {
  uint32_t x = 0, y = 0;
};
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first = {});

}  // namespace quiren::zuna::V3_0
