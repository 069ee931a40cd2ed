#pragma once

#include <cstdint>
#include <vector>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace quiren::zuna::V3_0 {

inline constexpr uint32_t kLanes = 16;
inline constexpr uint32_t kLaneRow = 16;  // bytes that a lane reads at a time

// The extents of a filter. Inputs and outputs are channels of the convolution's input and output.
struct FilterExtents {
  uint32_t outputs = 0;
  uint32_t height = 1;
  uint32_t width = 1;
  uint32_t inputs = 0;
};

// Returns the bytes of a weight on the accelerator: 1 or 2, since it can't compute with 32-bit
// numbers. Returns 0 for types that filters can't have.
uint32_t GetWeightSize(qir::DataType type);

// The weights of a filter in a type that the accelerator can compute with: 32-bit floats are
// converted to half precision, and 32-bit integers lose their upper 16 bits. Other weights aren't
// copied, so they must outlive this object.
class WeightBytes {
 public:
  WeightBytes(const void* weights, const qir::Shape& filter);
  const uint8_t* data() const { return data_; }

 private:
  std::vector<uint16_t> converted_;
  const uint8_t* data_;
};

// Returns the value that stands for a weight of 0. It fills places where the filter has no weight.
// For a quantized filter, this is the zero point of the channel `output`. The filter has `outputs`
// channels, but its layout can have room for more. Such extra channels get the first zero point.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs);

// A tap is a position in the window of a filter.
struct Tap {
  uint32_t x = 0, y = 0;
};
// Returns the taps of a filter's window in the order in which the convolution engine needs them.
// `step` is how far the window moves at a time. If it is 2 x 2, for example, and `first` is {0, 0},
// the taps in even columns of even rows come first. Then come odd columns of even rows, even
// columns of odd rows, and odd columns of odd rows. If the window is smaller than `step`, the
// result has a tap for each position in a step, and some of these taps lie outside of the filter.
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first = {});

}  // namespace quiren::zuna::V3_0
