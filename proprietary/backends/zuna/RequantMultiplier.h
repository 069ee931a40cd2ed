#pragma once

#include <array>
#include <cstdint>

#include "common/TargetId.h"
#include "qir/DataType.h"

namespace quiren::zuna {

// The fixed-point factor by which the accelerator's output stage multiplies results, to bring them
// to the scale of the output: multiplier * 2^(-31 - shift).
//
// It is made from the scales of a convolution, normally as input scale * filter scale / output
// scale. TwoStageRequantMultiplier, which has two factors, explains its own formulas. A factor that
// is negative or not finite isn't valid, and its multiplier is 0.
class RequantMultiplier {
 public:
  // Returns whether the target supports the factor and the output's zero point.
  bool IsValid() const { return isValid_; }
  int32_t GetMultiplier() const { return multiplier_; }
  int32_t GetShift() const { return shift_; }

 protected:
  bool isValid_ = false;
  int32_t multiplier_ = 0;
  int32_t shift_ = 0;
  int32_t zeroPoint_ = 0;
};

// The factor for the sums of a convolution with an integer input and an integer output.
class IntRequantMultiplier : public RequantMultiplier {
 public:
  // `perChannel` says that each channel has a factor of its own. The shift of such a factor isn't
  // checked, while that of a factor for all channels has limits.
  IntRequantMultiplier(compiler::TargetId::Kind target, qir::DataType output, int32_t zeroPoint,
                       bool perChannel, float inputScale, float filterScale, float outputScale);

  // Returns the multiplier, the shift and the zero point. FloatRequantMultiplier and
  // TwoStageRequantMultiplier encode their factors differently.
  std::array<int32_t, 3> GetEncoding() const { return {multiplier_, shift_, zeroPoint_}; }
};

// The factor for the sums of a convolution with a float input and an integer output.
//
// For a float output, commands hold a TwoStageRequantMultiplier instead. CanScaleSums() uses this
// class even then, but only calls IsValid().
class FloatRequantMultiplier : public RequantMultiplier {
 public:
  FloatRequantMultiplier(qir::DataType output, int32_t zeroPoint, float inputScale,
                         float filterScale, float outputScale);

  std::array<int32_t, 3> GetEncoding() const;
};

// The two factors for the sums of a convolution with a float output. The accelerator multiplies
// each sum first by a power of two, and then by a second factor.
//
// The constructor begins with two other factors, which depend on `isFilterScaleLast`:
//   false, for integer inputs: inputScale * filterScale / middleScale, and middleScale
//   true, for float inputs:    inputScale / 256 / middleScale, and filterScale * 256
// Callers pass the input scale as `middleScale`, too. For an integer input with the scale 0.5 and a
// filter with the scale 3, for example, the factors are 3 and 0.5.
//
// The first factor must become a power of two, so the constructor moves its mantissa to the second
// one. In the example, 3 is 0.75 * 2^2, so the factors become 2^2 and 0.75 * 0.5 = 0.375.
class TwoStageRequantMultiplier : public RequantMultiplier {
 public:
  TwoStageRequantMultiplier(compiler::TargetId::Kind target, float inputScale, float filterScale,
                            float middleScale, bool isFilterScaleLast);

  // Returns the three numbers that a command holds: GetMultiplier(), 27 - GetShift() and
  // -firstExponent_. The first factor is 2^firstExponent_. The second factor is
  // GetMultiplier() * 2^(-30 - GetShift()).
  std::array<int32_t, 3> GetEncoding() const;

 private:
  int32_t firstExponent_ = 0;  // the first factor is 2^firstExponent_
};

}  // namespace quiren::zuna
