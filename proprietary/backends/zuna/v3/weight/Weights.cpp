#include "proprietary/backends/zuna/v3/weight/Weights.h"

#include <algorithm>
#include <cstring>

#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "qir/Float16.h"

namespace quiren::zuna::V3_0 {

uint32_t GetWeightSize(qir::DataType type) {
  if (!GetDataClass(type)) return 0;
  return Is8Bit(type) ? 1 : 2;
}

// Converts 32-bit weights to 16 bits, which the accelerator needs. Uses all others as they are.
WeightBytes::WeightBytes(const void* weights, const qir::Shape& filter)
    : data_(static_cast<const uint8_t*>(weights)) {
  if (qir::GetDataTypeSize(filter.type) != 4) return;
  converted_.resize(filter.GetNumElements());
  if (qir::IsFloat(filter.type)) {
    Float16::FromFloats(static_cast<const float*>(weights), converted_.data(), converted_.size());
  } else {
    std::copy_n(static_cast<const uint32_t*>(weights), converted_.size(), converted_.begin());
  }
  data_ = reinterpret_cast<const uint8_t*>(converted_.data());
}

// Returns the value that stands for a weight of 0, to fill places where the filter has no weight.
// For a quantized filter, this is the zero point of the output channel.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs) {
  if (!filter.IsQuantized()) return 0;
  const auto zeroPoints = filter.quant.GetZeroPoints();
  return zeroPoints[output < outputs ? output % zeroPoints.size() : 0];
}

// Returns the positions in the window of a filter (taps) in the order in which the convolution
// engine needs them: all that lie whole steps apart follow each other. With steps of 2, for
// example, and `first` in row 0 and column 0, the positions in even rows and even columns come
// first, then those in even rows and odd columns.
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first) {
  // If the window is smaller than a step, it is filled up to that size, so that some positions lie
  // outside of the filter.
  const uint32_t width = std::max(filter.width, step.width);
  const uint32_t height = std::max(filter.height, step.height);
  std::vector<Tap> taps;
  taps.reserve(size_t{width} * height);

  // `rowInStep` and `columnInStep` are a position within a step, counted from `first`. The inner
  // loops go from there in whole steps.
  for (uint32_t rowInStep = 0; rowInStep < step.height; ++rowInStep) {
    for (uint32_t columnInStep = 0; columnInStep < step.width; ++columnInStep) {
      for (uint32_t y = (first.y + rowInStep) % step.height; y < height; y += step.height) {
        for (uint32_t x = (first.x + columnInStep) % step.width; x < width; x += step.width) {
          taps.push_back({x, y});
        }
      }
    }
  }
  return taps;
}

}  // namespace quiren::zuna::V3_0
