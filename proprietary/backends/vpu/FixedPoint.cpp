#include "proprietary/backends/vpu/FixedPoint.h"

#include <algorithm>
#include <cmath>

#include "common/Log.h"

namespace quiren::vpu {

// Converts a factor to two integers, with which the DSP can multiply: a fraction with 31 bits, and
// the number of bits by which the product is shifted to the left. Returns std::nullopt if the
// factor isn't finite.
std::optional<FixedPoint> QuantizeMultiplier(double factor) {
  if (!std::isfinite(factor)) {
    LogInfo("A factor should be finite, value = {}", factor);
    return std::nullopt;
  }
  if (factor == 0) return FixedPoint();

  // factor = fraction * 2^exponent, and |fraction| is at least 0.5 and less than 1.
  int exponent;
  const double fraction = std::frexp(factor, &exponent);
  const int64_t multiplier = std::llround(std::ldexp(fraction, 31));

  // Rounding can result in 2^31, which is too large for an int32_t. Half of it, shifted by one more
  // bit, is the same factor.
  if (multiplier == int64_t{1} << 31) return FixedPoint{1 << 30, exponent + 1};
  return FixedPoint{static_cast<int32_t>(multiplier), exponent};
}

// Converts a factor to two integers like QuantizeMultiplier(), but with a shift to the right.
// The factor must be at least 0 and less than 1. Returns std::nullopt and logs the reason if it
// isn't, or if it is so close to 1 that it is rounded up to 1.
std::optional<FixedPoint> QuantizeMultiplierSmallerThanOne(double factor) {
  if (!(factor >= 0 && factor < 1)) {
    LogInfo("doubleMultiplier should be within [0,1), value = {}", factor);
    return std::nullopt;
  }
  auto result = QuantizeMultiplier(factor);
  result->shift = -result->shift;  // now to the right
  if (result->shift >= 0) return result;
  LogInfo("rightShift should be larger or equal to 0, value = {}", result->shift);
  return std::nullopt;
}

std::optional<FixedPoint> QuantizeMultiplierGreaterThanOne(double factor) {
  if (factor > 1) return QuantizeMultiplier(factor);
  LogInfo("doubleMultiplier should be larger than 1, value = {}", factor);
  return std::nullopt;
}

std::optional<FixedPoint> QuantizeRescaling(float from, float to) {
  return QuantizeMultiplierSmallerThanOne(from / (double{to} * (1 << kRescaleShift)));
}

std::optional<FixedPoint> QuantizeConvolutionMultiplier(float filterScale, float inputScale,
                                                        float outputScale) {
  const float product = filterScale * inputScale;
  auto result = QuantizeMultiplier(static_cast<double>(product) / outputScale);
  if (result) result->shift = -result->shift;  // now to the right
  return result;
}

Activation GetActivation(const qir::Layer& layer) {
  const auto kind = static_cast<uint16_t>(layer.GetKind());
  static_assert(static_cast<uint8_t>(Activation::kTanh) ==
                static_cast<uint16_t>(qir::LayerKind::TanhLayer));
  return kind <= static_cast<uint8_t>(Activation::kTanh) ? static_cast<Activation>(kind)
                                                         : Activation::kNone;
}

// Returns the range to which the DSP limits a UInt8 result, so that it also applies the activation.
// Only the ReLUs limit the range.
ActivationRange ComputeActivationRange(double scale, Activation activation, int32_t zeroPoint) {
  // Returns the stored number that stands for `value`.
  const auto quantize = [&](double value) {
    const double stored = zeroPoint + std::round(value / scale);
    return static_cast<uint8_t>(std::fmin(std::fmax(stored, 0), 255));
  };
  switch (activation) {
    case Activation::kReLU:
      return {quantize(0), 255};
    case Activation::kReLU1:
      return {quantize(-1), quantize(1)};
    case Activation::kReLU6:
      return {quantize(0), quantize(6)};
    default:
      return {};
  }
}

}  // namespace quiren::vpu
