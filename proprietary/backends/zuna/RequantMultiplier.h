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

// The factor for an integer input and an integer output.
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

// The factor for a float input and an integer output. CanScaleSums() also checks the scale of float
// outputs with it, but commands then hold a TwoStageRequantMultiplier.
class FloatRequantMultiplier : public RequantMultiplier {
 public:
  FloatRequantMultiplier(qir::DataType output, int32_t zeroPoint, float inputScale,
                         float filterScale, float outputScale);

  std::array<int32_t, 3> GetEncoding() const;
};

// The factor for a float output. The hardware multiplies in two steps: first by a power of two,
// then by a second factor. `middleScale` is the scale between them, for which callers pass the
// input scale again. `isFilterScaleLast` decides how the factors are computed:
//   false: input scale * filter scale / middle scale = mantissa * 2^exponent. Multiplies by
//     2^exponent, then by mantissa * middle scale.
//   true, for float inputs: input scale / 256 / middle scale = mantissa * 2^exponent. Multiplies by
//     2^exponent, then by mantissa * filter scale * 256.
class TwoStageRequantMultiplier : public RequantMultiplier {
 public:
  TwoStageRequantMultiplier(compiler::TargetId::Kind target, float inputScale, float filterScale,
                            float middleScale, bool isFilterScaleLast);

  // Returns the numbers by which a command describes the two factors. The first two stand for half
  // of the second factor: its multiplier, and 27 minus its shift. The third one is the exponent of
  // the first factor, a power of two, with the opposite sign.
  std::array<int32_t, 3> GetEncoding() const;

 private:
  int32_t firstExponent_ = 0;  // of the power of two in the first step
};

}  // namespace quiren::zuna
