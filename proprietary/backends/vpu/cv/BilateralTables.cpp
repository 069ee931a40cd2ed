#include "proprietary/backends/vpu/cv/BilateralTables.h"

#include <algorithm>
#include <cmath>

#include "common/Log.h"

namespace quiren::vpu {
namespace {

// Returns the height of a bell curve at this distance from its middle:
//
//   e^(-distance^2 / (2 * sigma^2))
//
// The result is a fixed-point number, in which `one` stands for 1.
int16_t GetBellCurve(int32_t distance, float sigma, float one) {
  constexpr float kNegligible = -50;
  const float exponent = -0.5f * (distance * distance) / (sigma * sigma);
  return exponent >= kNegligible ? static_cast<int32_t>(std::exp(exponent) * one + 0.5f) : 0;
}

// Makes the range table for 8-bit pixels. Entry i is the factor for a difference of 4 * i, as a
// fixed-point number in which 1024 stands for 1.
std::array<int16_t, 64> MakeRangeTableOf8Bit(float sigma) {
  std::array<int16_t, 64> table;
  for (int32_t i = 0; i < 64; ++i) {
    table[i] = GetBellCurve(/*distance=*/4 * i, sigma, /*one=*/1024);
  }
  return table;
}

// Returns the scale that converts the difference between two 16-bit pixels to an index in the range
// table: index = difference * scale. Normally, the last index stands for a difference of
// 4.56 * sigma, where the curve has fallen to 1 / 32768.
float GetIndexScale(float sigma) {
  constexpr int32_t kLastIndex = 63;
  constexpr float kSigmasAtLastIndex = 4.560089f;
  // Entry 0 of the range table holds the scale as an unsigned 16-bit number, in units of 1/65536.
  // So the scale must be below 1.
  constexpr float kLargestScale = 65535.0f / 65536;
  return std::min(kLastIndex / sigma / kSigmasAtLastIndex, kLargestScale);
}

// Makes the range table for 16-bit pixels. The more a pixel differs from the one that is computed,
// the smaller is its factor. The DSP finds the factor at the index `difference * scale`.
std::array<int16_t, 64> MakeRangeTableOf16Bit(float sigma) {
  const float scale = GetIndexScale(sigma);
  std::array<int16_t, 64> table = {};

  // The DSP reads the scale from entry 0, in units of 1/65536.
  table[0] = static_cast<int16_t>(static_cast<uint32_t>(scale * 65536 + 0.5f));

  // Entry i is the factor, in units of 1/32768, for two pixels that differ by i / scale. Sigma is
  // multiplied by `scale`, so that GetBellCurve() can take `i` as the distance. The last entry
  // stays 0.
  const float scaledSigma = sigma * scale;
  for (int32_t i = 1; i < 63; ++i) {
    table[i] = GetBellCurve(/*distance=*/i, scaledSigma, /*one=*/32768);
  }
  return table;
}

}  // namespace

// Returns the factors of a bilateral filter that depend on the difference between two pixels. They
// follow a bell curve, e^(-difference^2 / (2 * sigma^2)), so that very different pixels have little
// weight.
std::array<int16_t, 64> MakeRangeTable(uint32_t elementSize, float sigma) {
  if (!(sigma > kSmallestSigma)) {
    LogError("The range sigma (range_sigma) must be greater than sqrt(FLT_MIN)");
    return {};
  }
  return elementSize == 1 ? MakeRangeTableOf8Bit(sigma) : MakeRangeTableOf16Bit(sigma);
}

// Returns the factors of a bilateral filter that depend on where in the window a pixel lies. They
// follow a bell curve, so that pixels far from the middle have little weight. With a diameter
// of 5, pixels that are more than 2 pixels away from the middle have none; with 9, more than 4.
std::array<uint16_t, 81> MakeSpaceTable(int32_t diameter, float sigma) {
  std::array<uint16_t, 81> table = {};
  if (!(sigma > kSmallestSigma)) {
    LogError("The space sigma (space_sigma) must be greater than sqrt(FLT_MIN)");
    return table;
  }

  // Compute the factor of each pixel of the window, and the sum of all factors. The DSP supports
  // windows with a diameter of 5 or 9 pixels.
  const int32_t radius = diameter == 9 ? 4 : 2;
  std::array<float, 81> weights = {};
  float sum = 0;
  uint32_t i = 0;  // counts the pixels of the window, row by row
  for (int32_t y = -radius; y <= radius; ++y) {
    for (int32_t x = -radius; x <= radius; ++x) {
      const int32_t squaredDistance = x * x + y * y;  // to the middle of the window
      if (squaredDistance <= radius * radius) {
        weights[i] = std::exp(-0.5f * squaredDistance / (sigma * sigma));
      }
      sum += weights[i];
      ++i;
    }
  }

  // Scale the factors so that they add up to about 65535.
  for (uint32_t pixel = 0; pixel < table.size(); ++pixel) {
    table[pixel] = static_cast<uint16_t>(double{weights[pixel] / sum} * 65535.0);
  }
  return table;
}

}  // namespace quiren::vpu
