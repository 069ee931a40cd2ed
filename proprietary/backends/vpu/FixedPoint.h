#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <utility>

#include "qir/Layer.h"

// How the DSP holds real factors, and the bounds of an activation.

namespace quiren::vpu {

// A factor as multiplier * 2^-31, moved by `shift` bits: to which side is up to the operation. The
// multiplier has all 31 bits.
struct FixedPoint {
  int32_t multiplier = 0;
  int32_t shift = 0;
  bool operator==(const FixedPoint&) const = default;
};

// These answer nothing, and write an INFO line, for a factor that they can't hold.

// Any finite factor. The shift goes to the left, and is negative for small factors.
std::optional<FixedPoint> QuantizeMultiplier(double factor);
// Below 1; the shift goes to the right.
std::optional<FixedPoint> QuantizeMultiplierSmallerThanOne(double factor);
// Above 1; the shift goes to the left.
std::optional<FixedPoint> QuantizeMultiplierGreaterThanOne(double factor);
// From one scale to another, for numbers that were moved to the left by kRescaleShift; the shift
// goes to the right.
inline constexpr int32_t kRescaleShift = 20;
std::optional<FixedPoint> QuantizeRescaling(float from, float to);
// From sums of products to the result of a convolution; the shift goes to the right.
std::optional<FixedPoint> QuantizeConvolutionMultiplier(float filterScale, float inputScale,
                                                        float outputScale);

// The activation that an operation applies to its result, by the kind of the layer that it stands
// for.
enum class Activation : uint8_t { kReLU, kReLU1, kReLU6, kSigmoid, kTanh, kNone = 255 };
Activation GetActivation(const qir::Layer& layer);

// What an activation lets through, of numbers that aren't quantised.
template <typename T>
std::pair<T, T> GetBounds(Activation activation) {
  constexpr T kMax = std::numeric_limits<T>::max();
  switch (activation) {
    case Activation::kReLU:
      return {0, kMax};
    case Activation::kReLU1:
      return {-1, 1};
    case Activation::kReLU6:
      return {0, 6};
    default:
      return {std::numeric_limits<T>::lowest(), kMax};
  }
}

// What numbers of this scale and zero point are cut to, as stored.
struct ActivationRange {
  uint8_t min = 0;
  uint8_t max = 255;
  bool operator==(const ActivationRange&) const = default;
};
ActivationRange ComputeActivationRange(double scale, Activation activation, int32_t zeroPoint);

}  // namespace quiren::vpu
