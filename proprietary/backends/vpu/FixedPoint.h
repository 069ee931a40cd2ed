#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <utility>

#include "qir/Layer.h"

// Functions that convert real factors and the bounds of activations to the integers that the DSP
// computes with.

namespace quiren::vpu {

// A real factor as two integers: multiplier * 2^-31, shifted by `shift` bits. Some operations of
// the DSP shift to the left, others to the right. For a positive factor, the functions below choose
// a multiplier of at least 2^30, which keeps as many digits as possible.
struct FixedPoint {
  int32_t multiplier = 0;
  int32_t shift = 0;
  bool operator==(const FixedPoint&) const = default;
};

// Each of the following functions that return a FixedPoint returns std::nullopt, and logs an INFO
// line, if it can't represent the factor.

// Converts any finite factor. The result's `shift` is a shift to the left, so it is negative for
// small factors, e.g. -1 for 0.3.
std::optional<FixedPoint> QuantizeMultiplier(double factor);
// Converts a factor that is at least 0 and less than 1. The result's `shift` is a shift to the
// right.
std::optional<FixedPoint> QuantizeMultiplierSmallerThanOne(double factor);
// Converts a factor that is greater than 1. The result's `shift` is a shift to the left.
std::optional<FixedPoint> QuantizeMultiplierGreaterThanOne(double factor);
// Returns the factor by which the DSP multiplies 8-bit numbers to convert them from the scale
// `from` to the scale `to`. The DSP first shifts these numbers to the left by kRescaleShift bits,
// so the factor is from / to / 2^kRescaleShift. The result's `shift` is a shift to the right.
inline constexpr int32_t kRescaleShift = 20;
std::optional<FixedPoint> QuantizeRescaling(float from, float to);
// Returns the factor that converts the sums of products in a convolution to the scale of its
// output. The result's `shift` is a shift to the right, so it is negative for large factors, e.g.
// -2 for 3.
std::optional<FixedPoint> QuantizeConvolutionMultiplier(float filterScale, float inputScale,
                                                        float outputScale);

// The activation that a command applies to its result. Each value but kNone is the LayerKind of the
// layer that computes this activation.
enum class Activation : uint8_t { kReLU, kReLU1, kReLU6, kSigmoid, kTanh, kNone = 255 };
// Returns the activation that the layer computes, or Activation::kNone if the layer isn't a ReLU,
// ReLU1, ReLU6, sigmoid or tanh.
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
// Returns the bounds of an activation for a UInt8 result with this scale and zero point.
ActivationRange ComputeActivationRange(double scale, Activation activation, int32_t zeroPoint);

}  // namespace quiren::vpu
