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

// Returns the value that stands for a weight of 0, to fill places where the filter has no weight.
// For a quantized filter, this is the zero point of the output channel, or the first zero point if
// the filter lacks this channel.
uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs) {
  if (!filter.IsQuantized()) return 0;
  const auto zeroPoints = filter.quant.GetZeroPoints();
  return zeroPoints[output < outputs ? output % zeroPoints.size() : 0];
}

// Appends `first` and the taps of the window that lie whole steps to the right of it, below it, or
// both.
static void AppendTapsInSteps(Tap first, NNSize step, NNSize window, std::vector<Tap>& taps) {
  for (uint32_t y = first.y; y < window.height; y += step.height) {
    for (uint32_t x = first.x; x < window.width; x += step.width) taps.push_back({x, y});
  }
}

// Returns the taps of a filter, which are the positions in its window, in the order in which the
// convolution engine needs them. `step` is how far the window moves at a time. Taps whose distance
// is a multiple of `step` form a set, and follow each other. With a window of 3 x 3 and a step of
// 2 x 2, for example, the order is this one if `first` is the tap at the top left:
//   1 5 2
//   7 9 8
//   3 6 4
// The sets are the four corners (1 to 4), then 5 and 6, then 7 and 8, and then 9.
std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first) {
  // If the window is smaller than a step, the engine needs taps for the whole step.
  const NNSize window{std::max(filter.width, step.width), std::max(filter.height, step.height)};
  std::vector<Tap> taps;
  taps.reserve(size_t{window.width} * window.height);
  // Taps that lie whole steps apart form a set, and follow each other in the result. Each set
  // begins with a tap in the first `step.height` rows and `step.width` columns of the window. Go
  // through the sets, beginning with the one of `first`.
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
