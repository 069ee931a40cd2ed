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

// Converts 32-bit weights to 16 bits, which the accelerator needs. Uses all other weights as they
// are.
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

// Returns the value that stands for a weight of 0. It fills places where the filter has no weight.
// For a quantized filter, this is the zero point of the channel `output`. The filter has `outputs`
// channels, but its layout can have room for more. Such extra channels get the first zero point.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs) {
  if (!filter.IsQuantized()) return 0;
  const auto zeroPoints = filter.quant.GetZeroPoints();
  return zeroPoints[output < outputs ? output % zeroPoints.size() : 0];
}

// Goes through the window from the tap `first` on, in steps of `step`, and appends the taps that it
// reaches. If `first` is {1, 0}, `step` is 2 x 2 and `window` is 4 x 4, for example, these are
// {1, 0}, {3, 0}, {1, 2} and {3, 2}.
static void AppendTapsInSteps(Tap first, NNSize step, NNSize window, std::vector<Tap>& taps) {
  for (uint32_t y = first.y; y < window.height; y += step.height) {
    for (uint32_t x = first.x; x < window.width; x += step.width) taps.push_back({x, y});
  }
}

// Returns the taps of a filter, which are the positions in its window, in the order in which the
// convolution engine needs them. `step` is how far the window moves at a time. If it is 2 x 2, for
// example, and `first` is {0, 0}, the taps in even columns of even rows come first. Then come odd
// columns of even rows, even columns of odd rows, and odd columns of odd rows.
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first) {
  // If the window is smaller than `step`, the result must have a tap for each position in a step.
  // Some of these taps then lie outside of the filter.
  const NNSize window{std::max(filter.width, step.width), std::max(filter.height, step.height)};
  std::vector<Tap> taps;
  taps.reserve(size_t{window.width} * window.height);
  // Taps whose distances are whole steps form a set, for example all taps in even columns of even
  // rows. Append the taps set by set, beginning with the set of `first`.
  for (uint32_t i = 0; i < step.height; ++i) {
    const uint32_t y = (first.y + i) % step.height;
    for (uint32_t j = 0; j < step.width; ++j) {
      const uint32_t x = (first.x + j) % step.width;
      AppendTapsInSteps({x, y}, step, window, taps);
    }
  }
  return taps;
}

}  // namespace quiren::zuna::V3_0
