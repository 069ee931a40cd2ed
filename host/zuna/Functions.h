// Element-wise operations, activations, pools and resizes, as numbers tell them. Each returns
// nothing for a function that it doesn't know.
#pragma once

#include <optional>

#include "host/zuna/Tensor.h"

namespace quiren::host::zuna {

// Of two tensors a and b.
struct OperationNumbers {
  zuna1::Function function;
  float firstZero = 0, secondZero = 0;
  // What a, b and their product are multiplied with.
  double firstScale = 1, secondScale = 1, productScale = 1;
  bool isExchanged = false;          // a is the second tensor
  std::vector<double> addends = {};  // for functions with a table of them, by channel
};

// Nothing for a function that there isn't. The second tensor, where there is one, is as large as
// the first, or is one pixel for all.
std::optional<Tensor> Combine(const OperationNumbers& operation, const Tensor& input,
                              const Tensor* second, Type result, float zeroPoint);

// Without a table. Only clamps and slopes work on integers.
struct ActivationNumbers {
  zuna1::Activation function;
  float zeroPoint = 0;  // of what comes in
  double scale = 1;     // of what is clamped, or lies above the zero point
  float low = 0, high = 0;
  std::vector<double> slopes = {};  // below it, by channel; kElu has one
};

// Nothing for a function that there isn't, or isn't for this type.
std::optional<Tensor> Activate(const ActivationNumbers& activation, const Tensor& input,
                               Type result, float zeroPoint);

// The table of 256 entries holds codes, zero point and all.
Tensor LookUp(std::span<const uint32_t> table, const Tensor& input, Type result);

// The part of the picture that the windows of one output row or column see.
struct Span {
  int64_t first, end;
};

// Whether a function sees windows. The others resize, or there is none.
bool HasWindows(zuna1::PoolFunction function);

// `reciprocal` is that of the number of pixels in a window; 0: each has its own.
Tensor PoolWindows(zuna1::PoolFunction function, const Tensor& input, float zeroPoint,
                   std::span<const Span> rows, std::span<const Span> columns, double reciprocal);

// Between which rows or columns of the source a result lies, and how far behind the first.
struct Place {
  uint32_t first, second;
  double fraction;
};

// Of a resize. Result i lies at start + i * scale, in 2^-23 of a row or column. Beyond the edges
// the outermost ones are read.
std::vector<Place> GetPlaces(zuna1::PoolFunction function, int64_t start, int64_t scale,
                             uint32_t extent, uint32_t results, double leastFraction = 0);

Tensor Interpolate(const Tensor& input, float zeroPoint, std::span<const Place> rows,
                   std::span<const Place> columns);

}  // namespace quiren::host::zuna
