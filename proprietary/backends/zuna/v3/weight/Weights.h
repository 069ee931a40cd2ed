#pragma once

#include <cstdint>
#include <vector>

#include "qir/Parameters.h"
#include "qir/Shape.h"

namespace quiren::zuna::V3_0 {

inline constexpr uint32_t kLanes = 16;
inline constexpr uint32_t kLaneRow = 16;  // bytes that a lane reads at a time

// A filter as shapers see it: its outputs are those of the convolution.
struct FilterExtents {
  uint32_t outputs = 0;
  uint32_t height = 1;
  uint32_t width = 1;
  uint32_t inputs = 0;
};

// The bytes that a weight takes in the accelerator, which knows neither floats nor 32 bits. 0 for
// types that no filter has.
uint32_t GetWeightSize(qir::DataType type);

// The bytes of a filter as the accelerator wants them: floats become halves, and integers of 32
// bits lose their upper half.
class WeightBytes {
 public:
  WeightBytes(const void* weights, const qir::Shape& filter);
  const uint8_t* data() const { return data_; }

 private:
  std::vector<uint16_t> converted_;
  const uint8_t* data_;
};

// What stands where an output has no weight: its zero point, or the first one for outputs that the
// filter doesn't have.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs);

// The taps of a window in the order in which the accelerator meets them: those that lie whole steps
// apart come one behind the other. Windows smaller than a step are filled up, so some may lie
// outside.
struct Tap {
  uint32_t x = 0, y = 0;
};
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first = {});

}  // namespace quiren::zuna::V3_0
