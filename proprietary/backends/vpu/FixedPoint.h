#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <utility>

#include "qir/Layer.h"

// Real factors and the bounds of activations, in the integers that the DSP computes with.

namespace quiren::vpu {

// A real factor: multiplier * 2^-31, shifted by `shift` bits. Some operations of the DSP shift to
// the left, others to the right. The multiplier of a positive factor is at least 2^30, which keeps
// as many digits as possible.
struct FixedPoint {
  int32_t multiplier = 0;
  int32_t shift = 0;
  bool operator==(const FixedPoint&) const = default;
};

// Each of the functions below returns std::nullopt, and logs an INFO line, if it can't represent
// the factor.

// Takes any finite factor. The shift goes to the left; small factors have a negative one.
std::optional<FixedPoint> QuantizeMultiplier(double factor);
// Takes factors from 0 to below 1. The shift goes to the right.
std::optional<FixedPoint> QuantizeMultiplierSmallerThanOne(double factor);
// Takes factors above 1. The shift goes to the left.
std::optional<FixedPoint> QuantizeMultiplierGreaterThanOne(double factor);
// Returns the factor that converts numbers of the scale `from` to the scale `to`. To lose less by
// rounding, the operation first shifts these numbers to the left by kRescaleShift bits; the factor
// makes up for that. The shift goes to the right.
inline constexpr int32_t kRescaleShift = 20;
std::optional<FixedPoint> QuantizeRescaling(float from, float to);
// Returns the factor that converts the sums of products in a convolution to its result. The shift
// goes to the right.
std::optional<FixedPoint> QuantizeConvolutionMultiplier(float filterScale, float inputScale,
                                                        float outputScale);

// The activation that a command applies to its result. The values are the LayerKinds of the layers
// that compute the same.
enum class Activation : uint8_t { kReLU, kReLU1, kReLU6, kSigmoid, kTanh, kNone = 255 };
// Returns Activation::kNone if the layer isn't an activation.
Activation GetActivation(const qir::Layer& layer);

// Returns the lowest and the highest result of a ReLU activation, unquantised. For other
// activations returns the limits of T.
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

// The bounds to which a command clamps its quantised result.
struct ActivationRange {
  uint8_t min = 0;
  uint8_t max = 255;
  bool operator==(const ActivationRange&) const = default;
};
// Returns the bounds of an activation for a result with this scale and zero point.
ActivationRange ComputeActivationRange(double scale, Activation activation, int32_t zeroPoint);

}  // namespace quiren::vpu
