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

uint16_t GetPadding(const qir::Shape& filter, uint32_t output, uint32_t outputs) {
  if (!filter.IsQuantized()) return 0;
  const auto zeroPoints = filter.quant.GetZeroPoints();
  return zeroPoints[output < outputs ? output % zeroPoints.size() : 0];
}

std::vector<Tap> OrderTaps(const FilterExtents& filter, NNSize step, Tap first) {
  const uint32_t width = std::max(filter.width, step.width);
  const uint32_t height = std::max(filter.height, step.height);
  std::vector<Tap> taps;
  taps.reserve(size_t{width} * height);
  for (uint32_t i = 0; i < step.height; ++i) {
    for (uint32_t j = 0; j < step.width; ++j) {
      for (uint32_t y = (first.y + i) % step.height; y < height; y += step.height) {
        for (uint32_t x = (first.x + j) % step.width; x < width; x += step.width) {
          taps.push_back({x, y});
        }
      }
    }
  }
  return taps;
}

}  // namespace quiren::zuna::V3_0
