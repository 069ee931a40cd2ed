// Element-wise operations, activations, pools and resizes. All ZUNA versions compute them in the
// same way, but their commands differ. So these functions take parameters, not a command.
#pragma once

#include <cmath>
#include <optional>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// The accelerator scales integers by multiplying them, and shifting them to the right. Returns the
// factor multiplier / 2^shift.
inline double GetFactor(int64_t multiplier, int64_t shift) {
  return std::ldexp(static_cast<double>(multiplier), -static_cast<int>(shift));
}

// Returns the fixed shift: by how many bits the accelerator shifts integers when it scales them, in
// addition to the shift in the command. Don't use this function for products of two operands, which
// have a larger fixed shift.
inline int GetFixedShift(Type type) { return type.IsWide() ? 19 : 11; }

// Returns the factor for a multiplier and a shift from a command. `shift` doesn't include the fixed
// shift, so this function adds it.
inline double DecodeFactor(int64_t multiplier, int64_t shift, Type type) {
  return GetFactor(multiplier, shift + GetFixedShift(type));
}

// An element-wise operation on one operand a, or on two operands a and b.
struct OperationParameters {
  zuna1::Function function;
  float firstZero = 0, secondZero = 0;  // zero points of a and b
  // The factors by which the operation multiplies a, b, and their product. Functions such as
  // kLarger multiply their result by firstScale.
  double firstScale = 1, secondScale = 1, productScale = 1;
  bool isExchanged = false;          // a is the second tensor, and b the first one
  std::vector<double> addends = {};  // by channel, for functions that add a table
};

// Applies an element-wise operation to `input` and `second`. `second` is as large as `input`, or
// has one pixel that is used for all pixels of `input`, or is nullptr if the operation has one
// operand. The result has the type `result` and the zero point `zeroPoint`. Returns std::nullopt
// for an unknown function.
std::optional<Tensor> Combine(const OperationParameters& operation, const Tensor& input,
                              const Tensor* second, Type result, float zeroPoint);

// An activation that needs no lookup table. For integers, only clamps, ReLU and PReLU need none.
struct ActivationParameters {
  zuna1::Activation function;
  float zeroPoint = 0;  // of the input
  // A factor for the results. kClampReLU1 and kClampReLU6 multiply all results by `scale`, and so
  // does kReLU for integers. kPReLU only multiplies numbers above the zero point by `scale`. Other
  // functions ignore `scale`.
  double scale = 1;
  // The bounds of a clamp, or of kReLU for integers, as numbers of the input's type.
  float low = 0, high = 0;
  // The factors for numbers below the zero point: one for each channel, or a single one for kElu.
  std::vector<double> slopes = {};
};

// Applies an activation. The result has the type `result` and the zero point `zeroPoint`. Returns
// std::nullopt for an unknown function, and for one that needs half precision when `input` has
// integers.
std::optional<Tensor> Activate(const ActivationParameters& activation, const Tensor& input,
                               Type result, float zeroPoint);

inline constexpr uint32_t kLookupEntries = 256;

// Looks up each number of `input` in a table of kLookupEntries entries. They hold numbers as they
// are stored in the result, with its zero point. For 16-bit input, each entry also holds the
// difference to the next number, which is needed to interpolate.
Tensor LookUp(std::span<const uint32_t> table, const Tensor& input, Type resultType);

// The rows of an image from which a pool computes one row of its result: from `first` to `end` - 1.
// The same goes for columns.
struct WindowRange {
  int64_t first, end;
};

// Returns whether `function` pools windows, as kAverage does. Returns false if it resizes an image,
// or if it is a number from a command that stands for no function.
bool HasWindows(zuna1::PoolFunction function);

// Pools an image. `rows` and `columns` have an element for each row and column of the result, and
// say which part of the image its window covers. To compute a mean, the sum of a window is
// multiplied by `reciprocal`, or divided by the number of its pixels if `reciprocal` is 0.
Tensor PoolWindows(zuna1::PoolFunction function, const Tensor& input, float zeroPoint,
                   std::span<const WindowRange> rows, std::span<const WindowRange> columns,
                   double reciprocal);

// Where a row of a resized image lies in the source: `fraction` of the way from row `first` to row
// `second`. The same goes for columns.
struct SourcePosition {
  uint32_t first, second;
  double fraction;
};

// The number of fractional bits in the positions and scales of a resize, as commands hold them.
inline constexpr int kPositionFractionBits = 23;

// Returns where each of the `results` rows of a resized image lies in the source, which has
// `extent` rows. Row i lies at start + i * scale. Both numbers have kPositionFractionBits. A row
// that would lie outside the source is moved to its edge. Only kBilinear gives fractions, and those
// below `leastFraction` become 0.
std::vector<SourcePosition> GetSourcePositions(zuna1::PoolFunction function, int64_t start,
                                               int64_t scale, uint32_t extent, uint32_t results,
                                               double leastFraction = 0);

// Resizes an image: interpolates between the source rows and columns that the positions name.
Tensor Interpolate(const Tensor& input, float zeroPoint, std::span<const SourcePosition> rows,
                   std::span<const SourcePosition> columns);

}  // namespace quiren::host::zuna
