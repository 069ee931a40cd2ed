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

// Returns the value for places where the layout of a filter needs a weight but the filter has none.
// It stands for 0: the zero point of the filter for this output, or 0 if the filter isn't
// quantized. If `output` isn't one of the filter's `outputs`, this is the first zero point.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs);

// A tap is a position in the window of a filter.
struct Tap {
  uint32_t x = 0, y = 0;
};
// Returns all taps in the order in which the convolution engine needs them. `step` is the distance
// from one window to the next. First come `first` and the taps that lie whole steps away from it.
// Then come the taps that lie whole steps away from the right neighbour of `first`, and so on. If
// the window is smaller than a step, it is filled up to that size, so that some taps lie outside of
// the filter.
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first = {});

}  // namespace quiren::zuna::V3_0
