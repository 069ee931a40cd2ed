#include "proprietary/backends/vpu/cv/BilateralTables.h"

#include <algorithm>
#include <cmath>

#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Returns e^exponent as a fixed-point number, in which `one` stands for 1.
int16_t GetWeight(float exponent, float one) {
  constexpr float kNegligible = -50;
  return exponent >= kNegligible ? static_cast<int32_t>(std::exp(exponent) * one + 0.5f) : 0;
}

}  // namespace

// Returns the factors of a bilateral filter that depend on the difference between two pixels. They
// follow a bell curve, e^(-difference^2 / (2 * sigma^2)), so that very different pixels have little
// weight.
std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma) {
  std::array<int16_t, 64> table = {};
  if (!(sigma > kSmallestSigma)) {
    LogError("The range sigma (range_sigma) must be greater than sqrt(FLT_MIN)");
    return table;
  }

  // For 8-bit pixels, the table has a factor for every fourth difference.
  if (elementSize == 1) {
    constexpr int16_t kOne = 1024;
    table[0] = kOne;
    for (int32_t k = 1; k < 64; ++k) {
      // 16 * k * k is the square of the difference, 4 * k.
      table[k] = GetWeight(-0.5f * (16 * k * k) / (sigma * sigma), kOne);
    }
    return table;
  }

  // For 16-bit pixels, entry 0 has a scale, by which the DSP multiplies a difference to get the
  // index of its factor. Unless `sigma` is small, the scale leads to the last entry at a difference
  // of 4.56 * sigma. The factor of this difference is only 1 / 32768, so the last entry is 0.
  constexpr float kLastEntry = 63, kLastDifference = 4.560089f;  // the latter in multiples of sigma
  const float scale = std::min(kLastEntry / sigma / kLastDifference, 65535.0f / 65536);
  table[0] = static_cast<int16_t>(static_cast<uint32_t>(scale * 65536 + 0.5f));
  for (int32_t k = 1; k < 63; ++k) {
    const float scaledSigma = sigma * scale;
    table[k] = GetWeight(-0.5f * (k * k) / (scaledSigma * scaledSigma), /*one=*/32768);
  }
  return table;
}

// Returns the factors of a bilateral filter that depend on where in the window a pixel lies. They
// follow a bell curve, so that pixels far from the middle have little weight. Pixels outside of the
// circle with the given diameter have none.
std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma) {
  std::array<uint16_t, 81> table = {};
  if (!(sigma > kSmallestSigma)) {
    LogError("The space sigma (space_sigma) must be greater than sqrt(FLT_MIN)");
    return table;
  }

  // Compute the factor of each pixel of the window, and the sum of all factors.
  const int32_t radius = diameter == 9 ? 4 : 2;
  std::array<float, 81> weights = {};
  float sum = 0;
  uint32_t place = 0;  // in the window, row by row
  for (int32_t y = -radius; y <= radius; ++y) {
    for (int32_t x = -radius; x <= radius; ++x) {
      const int32_t square = x * x + y * y;
      if (square <= radius * radius) weights[place] = std::exp(-0.5f * square / (sigma * sigma));
      sum += weights[place];
      ++place;
    }
  }

  // Scales the factors so that they add up to about 65535.
  for (uint32_t i = 0; i < table.size(); ++i) {
    table[i] = static_cast<uint16_t>(double{weights[i] / sum} * 65535.0);
  }
  return table;
}

}  // namespace quiren::vpu
