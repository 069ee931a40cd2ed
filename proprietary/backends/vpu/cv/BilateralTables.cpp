#include "proprietary/backends/vpu/cv/BilateralTables.h"

#include <algorithm>
#include <cmath>

#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Returns e^exponent as a multiple of 1 / unit.
int16_t GetWeight(float exponent, float unit) {
  constexpr float kNegligible = -50;
  return exponent >= kNegligible ? static_cast<int32_t>(std::exp(exponent) * unit + 0.5f) : 0;
}

}  // namespace

std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma) {
  std::array<int16_t, 64> table = {};
  if (!(sigma > kSmallestSigma)) {
    LogError("The range sigma (range_sigma) must be greater than sqrt(FLT_MIN)");
    return table;
  }

  if (elementSize == 1) {
    constexpr int16_t kOne = 1024;
    table[0] = kOne;
    for (int32_t k = 1; k < 64; ++k) {
      // 16 * k * k is the square of the difference, 4 * k.
      table[k] = GetWeight(-0.5f * (16 * k * k) / (sigma * sigma), kOne);
    }
    return table;
  }

  // The scale leads to the last entry at a difference of 4.56 * sigma. There the factor has fallen
  // to 1 / 32768, and the entry stays 0.
  const float scale = std::min(63 / sigma / 4.560089f, 65535.0f / 65536);
  table[0] = static_cast<int16_t>(static_cast<uint32_t>(scale * 65536 + 0.5f));
  for (int32_t k = 1; k < 63; ++k) {
    const float distance = sigma * scale;
    table[k] = GetWeight(-0.5f * (k * k) / (distance * distance), 32768);
  }
  return table;
}

std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma) {
  std::array<uint16_t, 81> table = {};
  if (!(sigma > kSmallestSigma)) {
    LogError("The space sigma (space_sigma) must be greater than sqrt(FLT_MIN)");
    return table;
  }

  const int32_t radius = diameter == 9 ? 4 : 2;
  std::array<float, 81> weights = {};
  float sum = 0;
  uint32_t i = 0;
  for (int32_t y = -radius; y <= radius; ++y) {
    for (int32_t x = -radius; x <= radius; ++x) {
      const int32_t square = x * x + y * y;
      if (square <= radius * radius) weights[i] = std::exp(-0.5f * square / (sigma * sigma));
      sum += weights[i++];
    }
  }

  // Scale them so that they add up to 65535.
  for (i = 0; i < table.size(); ++i) {
    table[i] = static_cast<uint16_t>(double{weights[i] / sum} * 65535.0);
  }
  return table;
}

}  // namespace quiren::vpu
