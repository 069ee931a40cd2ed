// Element-wise operations, activations, pools and resizes. All ZUNA versions compute them in the
// same way, but have other commands for them. So these functions take parameters, not a command.
#pragma once

#include <optional>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// An element-wise operation on one operand a, or on two operands a and b.
struct OperationParameters {
  zuna1::Function function;
  float firstZero = 0, secondZero = 0;  // zero points of a and b
  // The factors by which the operation multiplies a, b, and their product.
  double firstScale = 1, secondScale = 1, productScale = 1;
  bool isExchanged = false;          // a is the second tensor, and b the first one
  std::vector<double> addends = {};  // by channel, for functions that add a table
};

// Applies an element-wise operation to `input` and `second`, which is as large as `input`, has one
// pixel that is used for all, or is nullptr for a single operand. The result has the type `result`
// and the zero point `zeroPoint`. Returns std::nullopt for an unknown function.
std::optional<Tensor> Combine(const OperationParameters& operation, const Tensor& input,
                              const Tensor* second, Type result, float zeroPoint);

// An activation that needs no lookup table. With integers these are the clamps and PReLU.
struct ActivationParameters {
  zuna1::Activation function;
  float zeroPoint = 0;  // of the input
  // The factor of the result. PReLU uses it for numbers above the zero point only.
  double scale = 1;
  float low = 0, high = 0;          // the bounds of a clamp, as numbers of the input's type
  std::vector<double> slopes = {};  // for numbers below the zero point: by channel, one for kElu
};

// Applies an activation. The result has the type `result` and the zero point `zeroPoint`. Returns
// std::nullopt for an unknown function, and for one that needs half precision when `input` has
// integers.
std::optional<Tensor> Activate(const ActivationParameters& activation, const Tensor& input,
                               Type result, float zeroPoint);

inline constexpr uint32_t kLookupEntries = 256;

// Looks up each number of `input` in a table of kLookupEntries entries. They hold numbers as they
// are stored in the result, with its zero point.
Tensor LookUp(std::span<const uint32_t> table, const Tensor& input, Type result);

// The rows of an image that the windows for one row of the result see, or the same for columns.
struct WindowRange {
  int64_t first, end;
};

// Returns whether `function` pools windows, such as an average. Other functions resize, or are
// unknown.
bool HasWindows(zuna1::PoolFunction function);

// Pools the windows that `rows` and `columns` describe, one for each row and column of the result.
// For means, `reciprocal` is 1 / (number of pixels in a window). If it is 0, each window's own
// number of pixels is used.
Tensor PoolWindows(zuna1::PoolFunction function, const Tensor& input, float zeroPoint,
                   std::span<const WindowRange> rows, std::span<const WindowRange> columns,
                   double reciprocal);

// Where a row of a resized image lies in the source: `fraction` of the way from row `first` to row
// `second`. The same goes for columns.
struct SourcePosition {
  uint32_t first, second;
  double fraction;
};

// Commands hold the positions and the scales of resizes as numbers with so many fractional bits.
inline constexpr int kPositionFractionBits = 23;

// Returns the source positions of the `results` rows of a resized image, from a source of `extent`
// rows. Row i lies at start + i * scale, which both have kPositionFractionBits. Positions beyond
// the edges become the outermost row. Fractions below `leastFraction` become 0.
std::vector<SourcePosition> GetSourcePositions(zuna1::PoolFunction function, int64_t start,
                                               int64_t scale, uint32_t extent, uint32_t results,
                                               double leastFraction = 0);

// Resizes an image: interpolates between the source rows and columns that the positions name.
Tensor Interpolate(const Tensor& input, float zeroPoint, std::span<const SourcePosition> rows,
                   std::span<const SourcePosition> columns);

}  // namespace quiren::host::zuna
