// The formulas of element-wise operations, activations, pools and resizes, for all versions of
// ZUNA.

#include "host/zuna/Functions.h"

#include <cmath>

namespace quiren::host::zuna {
namespace {

// Returns a tensor of type `type` with the extents of `input`. For each pixel, calls
// compute(channels of the pixel, index of the pixel, results), which writes a result for each
// channel, without the zero point.
template <class F>
Tensor ForEachPixel(const Tensor& input, Type type, float zeroPoint, F compute) {
  Tensor result(type, input.extents);
  const Rounding round(type, zeroPoint);
  std::vector<double> numbers(input.extents.channels);
  for (uint64_t i = 0; i < input.extents.CountPixels(); ++i) {
    compute(input.GetPixel(i), i, numbers.data());
    round(numbers, result.GetPixel(i));
  }
  return result;
}

}  // namespace

std::optional<Tensor> Combine(const OperationParameters& operation, const Tensor& input,
                              const Tensor* second, Type result, float zeroPoint) {
  using zuna1::Function;
  const uint32_t channels = input.extents.channels;
  const auto [function, firstZero, secondZero, scale, secondScale, productScale, isExchanged,
              addends] = operation;
  // Computes f(a, b, channel) for all elements, where a and b are the operands less their zero
  // points. A second operand of one pixel is used for all pixels.
  const auto apply = [&, firstZero, secondZero, isExchanged](auto f) {
    return ForEachPixel(input, result, zeroPoint,
                        [&](const float* a, uint64_t pixel, double* results) {
                          const float* b = a;
                          if (second) {
                            const bool hasOnePixel = second->extents.CountPixels() == 1;
                            b = second->GetPixel(hasOnePixel ? 0 : pixel);
                          }
                          if (isExchanged) std::swap(a, b);
                          for (uint32_t i = 0; i < channels; ++i) {
                            results[i] = f(double{a[i] - firstZero}, double{b[i] - secondZero}, i);
                          }
                        });
  };
  switch (function) {
    case Function::kAddTable:
      return apply([&, scale](double a, double, uint32_t i) { return a * scale + addends[i]; });
    case Function::kMultiplyTable:
    case Function::kMultiply:
      return apply([=](double a, double b, uint32_t) { return a * b * productScale; });
    case Function::kMultiplyAddTable:
      return apply([&, productScale](double a, double b, uint32_t i) {
        return a * b * productScale + addends[i];
      });
    case Function::kNone:
      return apply([=](double a, double, uint32_t) { return a * scale; });
    case Function::kAbs:
      return apply([=](double a, double, uint32_t) { return std::abs(a) * scale; });
    case Function::kAdd:
      return apply([=](double a, double b, uint32_t) { return a * scale + b * secondScale; });
    case Function::kSubtract:
      return apply([=](double a, double b, uint32_t) { return a * scale - b * secondScale; });
    case Function::kSubtractFrom:
      return apply([=](double a, double b, uint32_t) { return b * secondScale - a * scale; });
    case Function::kLarger:
      return apply([=](double a, double b, uint32_t) { return std::max(a, b) * scale; });
    case Function::kSmaller:
      return apply([=](double a, double b, uint32_t) { return std::min(a, b) * scale; });
    case Function::kNegate:
      return apply([=](double a, double, uint32_t) { return -a * scale; });
    case Function::kSquare:
      return apply([=](double a, double, uint32_t) { return a * a * productScale; });
    default:
      return std::nullopt;
  }
}

std::optional<Tensor> Activate(const ActivationParameters& activation, const Tensor& input,
                               Type result, float zeroPoint) {
  const auto& [function, inputZero, scale, low, high, slopes] = activation;
  const uint32_t channels = input.extents.channels;
  // Computes f(x, channel) for all elements.
  const auto apply = [&](auto f) {
    return ForEachPixel(input, result, zeroPoint, [&](const float* x, uint64_t, double* results) {
      for (uint32_t i = 0; i < channels; ++i) results[i] = f(x[i], i);
    });
  };
  // Computes f(x) for all elements, for functions that need half precision.
  const auto applyToHalfPrecision = [&](auto f) -> std::optional<Tensor> {
    if (!input.type.IsHalf()) return std::nullopt;
    return apply([f](float x, uint32_t) { return f(x); });
  };
  switch (function) {
    case zuna1::Activation::kSigmoid:
      return applyToHalfPrecision([](float x) { return 1 / (1 + std::exp(-x)); });
    case zuna1::Activation::kTanh:
      return applyToHalfPrecision([](float x) { return std::tanh(x); });
    case zuna1::Activation::kExp:
      return applyToHalfPrecision([](float x) { return std::exp(x); });
    case zuna1::Activation::kReciprocal:
      return applyToHalfPrecision([](float x) { return 1 / x; });
    case zuna1::Activation::kSquareRoot:
      return applyToHalfPrecision([](float x) { return std::sqrt(x); });
    case zuna1::Activation::kElu: {
      const float slope = slopes.front();
      return applyToHalfPrecision([=](float x) { return x < 0 ? slope * std::expm1(x) : x; });
    }
    case zuna1::Activation::kReLU:
      if (input.type.IsHalf()) return applyToHalfPrecision([](float x) { return x < 0 ? 0 : x; });
      [[fallthrough]];
    case zuna1::Activation::kClampReLU1:
    case zuna1::Activation::kClampReLU6:
      return apply(
          [low = low, high = high, scale = scale, inputZero = inputZero](float x, uint32_t) {
            return (std::clamp(x, low, high) - inputZero) * scale;
          });
    case zuna1::Activation::kPReLU:
      return apply([&, scale = scale, inputZero = inputZero](float x, uint32_t i) {
        const double distance = x - inputZero;
        return distance * (distance < 0 ? slopes[i] : scale);
      });
    default:
      return std::nullopt;
  }
}

namespace {

// Returns the result of a function for a 16-bit number. The table doesn't have an entry for each of
// them. The upper 8 bits of number + 32768 choose the entry, and the lower 8 bits interpolate to
// the next one. The lower half of an entry holds the result, and the upper half the difference to
// the next result.
double LookUp16Bit(std::span<const uint32_t> table, int32_t number) {
  const int32_t position = number + 32768;  // from 0 to 65535
  const uint32_t entry = table[position >> 8 & 255];
  const int32_t result = static_cast<int16_t>(entry);
  const int32_t difference = static_cast<int16_t>(entry >> 16);
  return result + difference * (position & 255) / 256.0;
}

// Returns the table's entry for an 8-bit number. There is one for each number. If `isSymmetric`,
// they are sorted from -128 to 127. Otherwise they are sorted by the 8 bits of the number, so that
// negative numbers come last: -1 has the last entry.
uint32_t LookUp8Bit(std::span<const uint32_t> table, int32_t number, bool isSymmetric) {
  const int32_t firstNumber = isSymmetric ? -128 : 0;
  return table[static_cast<uint8_t>(number - firstNumber)];
}

// Looks up the result of a function for `number`, an element of type `type`. Returns it as an
// element of type `resultType`, that is, with the scale and zero point of the output.
double LookUpNumber(std::span<const uint32_t> table, int32_t number, Type type, Type resultType) {
  if (type.IsWide()) return LookUp16Bit(table, number);

  // The entries for 8-bit numbers hold the bits of the results. What number these stand for depends
  // on `resultType`, for instance on whether it is signed.
  const bool isSymmetric = type.dataClass == zuna1::DataClass::kSymmetric8;
  return resultType.Decode(LookUp8Bit(table, number, isSymmetric));
}

}  // namespace

// Applies a function whose results the compiler has stored in a table, such as tanh of integers.
// The table also accounts for the scales and zero points of input and result.
Tensor LookUp(std::span<const uint32_t> table, const Tensor& input, Type resultType) {
  constexpr float kNoZeroPoint = 0;  // the results in the table include the zero point
  const auto lookUpPixel = [&](const float* channels, uint64_t, double* results) {
    for (uint32_t i = 0; i < input.extents.channels; ++i) {
      const auto number = static_cast<int32_t>(channels[i]);
      results[i] = LookUpNumber(table, number, input.type, resultType);
    }
  };
  return ForEachPixel(input, resultType, kNoZeroPoint, lookUpPixel);
}

namespace {

// Returns the result of a pool, such as kAverage, for one window. `sum` is the sum of the numbers
// in the window, and `mean` is their mean. For kRootMeanSquare, `sum` and `mean` are computed from
// the squares of the numbers.
double GetPoolResult(zuna1::PoolFunction function, double sum, double mean) {
  switch (function) {
    case zuna1::PoolFunction::kRootMeanSquare:
    case zuna1::PoolFunction::kRootMean:
      return std::sqrt(mean);
    case zuna1::PoolFunction::kReciprocalSum:
      return 1 / sum;
    case zuna1::PoolFunction::kReciprocalMean:
      return 1 / mean;
    case zuna1::PoolFunction::kRootSum:
      return std::sqrt(sum);
    case zuna1::PoolFunction::kReciprocalRootSum:
      return 1 / std::sqrt(sum);
    case zuna1::PoolFunction::kReciprocalRootMean:
      return 1 / std::sqrt(mean);
    default:
      return mean;
  }
}

}  // namespace

bool HasWindows(zuna1::PoolFunction function) {
  using enum zuna1::PoolFunction;
  return (function >= kAverage && function <= kSmallest) ||
         (function >= kReciprocalSum && function <= kReciprocalRootMean);
}

Tensor PoolWindows(zuna1::PoolFunction function, const Tensor& input, float zeroPoint,
                   std::span<const WindowRange> rows, std::span<const WindowRange> columns,
                   double reciprocal) {
  using enum zuna1::PoolFunction;
  const Extents& from = input.extents;
  Tensor result(input.type, {from.batches, static_cast<uint32_t>(rows.size()),
                             static_cast<uint32_t>(columns.size()), from.channels});
  const Rounding round(input.type, zeroPoint);
  std::vector<double> totals(from.channels);  // of the current window, by channel
  float* pixel = result.values.data();
  // Updates each channel's total with combine(total, number) for all pixels of a window.
  const auto gather = [&](uint32_t batch, WindowRange y, WindowRange x, auto combine) {
    for (int64_t row = y.first; row < y.end; ++row) {
      for (int64_t column = x.first; column < x.end; ++column) {
        const float* source =
            input.GetPixel((uint64_t{batch} * from.rows + row) * from.columns + column);
        for (uint32_t i = 0; i < from.channels; ++i) {
          totals[i] = combine(totals[i], double{source[i] - zeroPoint});
        }
      }
    }
  };
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (const WindowRange y : rows) {
      for (const WindowRange x : columns) {
        if (function == kLargest) {
          std::ranges::fill(totals, -HUGE_VAL);
          gather(batch, y, x, [](double a, double b) { return std::max(a, b); });
        } else if (function == kSmallest) {
          std::ranges::fill(totals, HUGE_VAL);
          gather(batch, y, x, [](double a, double b) { return std::min(a, b); });
        } else {
          std::ranges::fill(totals, 0);
          if (function == kRootMeanSquare) {
            gather(batch, y, x, [](double a, double b) { return a + b * b; });
          } else {
            gather(batch, y, x, [](double a, double b) { return a + b; });
          }
          const double pixelShare =
              reciprocal > 0 ? reciprocal : 1.0 / ((y.end - y.first) * (x.end - x.first));
          for (double& total : totals) total = GetPoolResult(function, total, total * pixelShare);
        }
        round(totals, pixel);
        pixel += from.channels;
      }
    }
  }
  return result;
}

namespace {

// Returns `row`, or the nearest row of the image if `row` lies above or below it. The image has
// `extent` rows.
uint32_t LimitToImage(int64_t row, uint32_t extent) {
  return static_cast<uint32_t>(std::clamp<int64_t>(row, 0, int64_t{extent} - 1));
}

// Returns the SourcePosition for a row of the result that is computed from a single row of the
// source: from `row`, or from the nearest row if `row` lies outside the source. The source has
// `extent` rows.
SourcePosition GetPositionOnRow(int64_t row, uint32_t extent) {
  const uint32_t sourceRow = LimitToImage(row, extent);
  return {.first = sourceRow, .second = sourceRow, .fraction = 0};
}

// Returns from which rows of the source a row of the resized image is computed. `position` tells
// where this row lies in the source, as a fixed-point number with kPositionFractionBits. The source
// has `extent` rows.
SourcePosition GetSourcePosition(zuna1::PoolFunction function, int64_t position, uint32_t extent,
                                 double leastFraction) {
  constexpr int64_t kOneRow = int64_t{1} << kPositionFractionBits;
  const int64_t rowBefore = position >> kPositionFractionBits;  // rounded down
  if (function == zuna1::PoolFunction::kNearestAligned) {
    const int64_t nearestRow = (position + kOneRow / 2) >> kPositionFractionBits;
    return GetPositionOnRow(nearestRow, extent);
  }
  if (function != zuna1::PoolFunction::kBilinear) return GetPositionOnRow(rowBefore, extent);

  // Interpolate between the row before the position and the next one. Scales can be a little too
  // large, so a position that lies less than `leastFraction` behind a row counts as on it.
  const int64_t distance = position - rowBefore * kOneRow;  // in fixed point, like `position`
  const double fraction = std::ldexp(distance, -kPositionFractionBits);
  const bool isOnRow = fraction == 0 || fraction < leastFraction;
  if (isOnRow) return GetPositionOnRow(rowBefore, extent);
  return {.first = LimitToImage(rowBefore, extent),
          .second = LimitToImage(rowBefore + 1, extent),
          .fraction = fraction};
}

}  // namespace

// Finds where each row (or column) of a resized image lies in the source. Row i lies at
// start + i * scale. If it lies less than `leastFraction` behind a row of the source, it is taken
// to lie on that row.
std::vector<SourcePosition> GetSourcePositions(zuna1::PoolFunction function, int64_t start,
                                               int64_t scale, uint32_t extent, uint32_t results,
                                               double leastFraction) {
  std::vector<SourcePosition> positions;
  for (uint32_t i = 0; i < results; ++i) {
    positions.push_back(GetSourcePosition(function, start + i * scale, extent, leastFraction));
  }
  return positions;
}

// Computes each pixel of a resized image from up to four pixels of the source around its position.
Tensor Interpolate(const Tensor& input, float zeroPoint, std::span<const SourcePosition> rows,
                   std::span<const SourcePosition> columns) {
  const Extents& from = input.extents;
  Tensor result(input.type, {from.batches, static_cast<uint32_t>(rows.size()),
                             static_cast<uint32_t>(columns.size()), from.channels});
  const Rounding round(input.type, zeroPoint);
  std::vector<double> numbers(from.channels);
  float* pixel = result.values.data();
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (const SourcePosition& row : rows) {
      for (const SourcePosition& column : columns) {
        const auto getPixel = [&](uint32_t y, uint32_t x) {
          return input.GetPixel((uint64_t{batch} * from.rows + y) * from.columns + x);
        };
        const float* topLeft = getPixel(row.first, column.first);
        const float* topRight = getPixel(row.first, column.second);
        const float* bottomLeft = getPixel(row.second, column.first);
        const float* bottomRight = getPixel(row.second, column.second);
        for (uint32_t i = 0; i < from.channels; ++i) {
          const double above = std::lerp(topLeft[i], topRight[i], column.fraction);
          const double below = std::lerp(bottomLeft[i], bottomRight[i], column.fraction);
          // The pixels include the zero point. Subtract it, because `round` adds it again.
          numbers[i] = std::lerp(above, below, row.fraction) - zeroPoint;
        }
        round(numbers, pixel);
        pixel += from.channels;
      }
    }
  }
  return result;
}

}  // namespace quiren::host::zuna
