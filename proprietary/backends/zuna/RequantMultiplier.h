#pragma once

#include <array>
#include <cstdint>

#include "common/TargetId.h"
#include "qir/DataType.h"

namespace quiren::zuna {

// The fixed-point factor by which the accelerator's output stage rescales results:
// multiplier * 2^(-31 - shift). It is made of three scales, most often those of input, filter and
// output; a factor below 0 or beyond all numbers becomes 0 and isn't valid.
class RequantMultiplier {
 public:
  // Whether the target can hold the factor and the output's zero point.
  bool IsValid() const { return isValid_; }
  int32_t GetMultiplier() const { return multiplier_; }
  int32_t GetShift() const { return shift_; }

 protected:
  bool isValid_ = false;
  int32_t multiplier_ = 0;
  int32_t shift_ = 0;
  int32_t zeroPoint_ = 0;
};

// a * b / c, from integers to integers.
class IntRequantMultiplier : public RequantMultiplier {
 public:
  // The hardware takes any shift when it has one for each channel.
  IntRequantMultiplier(compiler::TargetId::Kind target, qir::DataType output, int32_t zeroPoint,
                       bool perChannel, float a, float b, float c);

  // The words of a command.
  std::array<int32_t, 3> GetEncoding() const { return {multiplier_, shift_, zeroPoint_}; }
};

// a * b / c, where input or output are no integers.
class FloatRequantMultiplier : public RequantMultiplier {
 public:
  FloatRequantMultiplier(qir::DataType output, int32_t zeroPoint, float a, float b, float c);

  std::array<int32_t, 3> GetEncoding() const;
};

// From integers to floats in two steps: only the exponent of a * b / c, then its mantissa times c.
// When `scaled`, the steps begin with a / c / 256 and b * 256.
class TwoStageRequantMultiplier : public RequantMultiplier {
 public:
  TwoStageRequantMultiplier(compiler::TargetId::Kind target, float a, float b, float c,
                            bool scaled);

  std::array<int32_t, 3> GetEncoding() const;

 private:
  int32_t firstExponent_ = 0;
};

}  // namespace quiren::zuna
