#include <cmath>

#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::PoolFunction;

// --- Windows ---

// The part of the picture that the windows of one output row or column see.
struct Span {
  int64_t first, end;
};

std::vector<Span> GetWindows(const Command& command, Field window, Field step, Field before,
                             Field after, uint32_t extent, uint32_t results) {
  const int64_t size = command[window];
  // The last window tells where the picture ends.
  const int64_t end =
      (results - int64_t{1}) * command[step] + size - command[before] - command[after];
  if (results == 0 || end > extent)
    command.Refuse(window, "the picture ends before the windows do");
  std::vector<Span> windows;
  for (int64_t i = 0; i < results; ++i) {
    const int64_t first = i * command[step] - command[before];
    windows.push_back({std::max<int64_t>(first, 0), std::min(first + size, end)});
    if (windows.back().first >= windows.back().end) {
      command.Refuse(window, "a window lies outside of the picture");
    }
  }
  return windows;
}

bool SeesWholePicture(const Command& command) {
  const int64_t sees = command[Field::wholePicture];
  if (command[Field::wholePictureAgain] != sees || command[Field::wholePictureOnceMore] != sees ||
      (command[Field::windowWidth] == 0) != sees || (command[Field::windowHeight] == 0) != sees) {
    command.Refuse(Field::wholePicture, "window and marks say different things");
  }
  return sees;
}

double Finish(PoolFunction function, double sum, double mean) {
  switch (function) {
    case PoolFunction::kRootMeanSquare:
    case PoolFunction::kRootMean:
      return std::sqrt(mean);
    case PoolFunction::kReciprocalSum:
      return 1 / sum;
    case PoolFunction::kReciprocalMean:
      return 1 / mean;
    case PoolFunction::kRootSum:
      return std::sqrt(sum);
    case PoolFunction::kReciprocalRootSum:
      return 1 / std::sqrt(sum);
    case PoolFunction::kReciprocalRootMean:
      return 1 / std::sqrt(mean);
    default:
      return mean;
  }
}

Tensor PoolWindows(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  const Extents& from = input.extents;
  const bool seesAll = SeesWholePicture(command);
  std::vector<Span> windowRows = {{0, from.rows}}, windowColumns = {{0, from.columns}};
  if (!seesAll) {
    windowRows = GetWindows(command, Field::windowHeight, Field::windowStepY, Field::windowPadTop,
                            Field::windowPadBottom, from.rows, rows);
    windowColumns = GetWindows(command, Field::windowWidth, Field::windowStepX,
                               Field::windowPadLeft, Field::windowPadRight, from.columns, columns);
  }
  const double reciprocal =
      (command[Field::reciprocal] + std::ldexp(command[Field::reciprocalHigh], 32)) * 0x1p-34;

  Tensor result(input.type, {from.batches, static_cast<uint32_t>(windowRows.size()),
                             static_cast<uint32_t>(windowColumns.size()), from.channels});
  const Rounding round(input.type, zeroPoint);
  std::vector<double> numbers(from.channels);
  float* pixel = result.values.data();
  const auto gather = [&](uint32_t batch, Span y, Span x, auto combine) {
    for (int64_t row = y.first; row < y.end; ++row) {
      for (int64_t column = x.first; column < x.end; ++column) {
        const float* source =
            input.GetPixel((uint64_t{batch} * from.rows + row) * from.columns + column);
        for (uint32_t i = 0; i < from.channels; ++i) {
          numbers[i] = combine(numbers[i], double{source[i] - zeroPoint});
        }
      }
    }
  };
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (const Span y : windowRows) {
      for (const Span x : windowColumns) {
        if (function == PoolFunction::kLargest) {
          std::ranges::fill(numbers, -HUGE_VAL);
          gather(batch, y, x, [](double a, double b) { return std::max(a, b); });
        } else if (function == PoolFunction::kSmallest) {
          std::ranges::fill(numbers, HUGE_VAL);
          gather(batch, y, x, [](double a, double b) { return std::min(a, b); });
        } else {
          std::ranges::fill(numbers, 0);
          if (function == PoolFunction::kRootMeanSquare) {
            gather(batch, y, x, [](double a, double b) { return a + b * b; });
          } else {
            gather(batch, y, x, [](double a, double b) { return a + b; });
          }
          const double part = seesAll ? reciprocal : 1.0 / ((y.end - y.first) * (x.end - x.first));
          for (double& number : numbers) number = Finish(function, number, number * part);
        }
        round(numbers, pixel);
        pixel += from.channels;
      }
    }
  }
  return result;
}

// --- Resizing ---

constexpr int kFractionBits = 23;

// Signed, of 36 bits in two fields.
int64_t ReadPosition(const Command& command, Field low, Field high) {
  return static_cast<int64_t>(static_cast<uint64_t>(command[high]) << 60 |
                              static_cast<uint64_t>(command[low]) << 28) >>
         28;
}

// Between which rows or columns of the source a result lies, and how far behind the first.
struct Place {
  uint32_t first, second;
  double fraction;
};

std::vector<Place> GetPlaces(PoolFunction function, int64_t start, int64_t scale, uint32_t extent,
                             uint32_t results) {
  const auto limit = [&](int64_t i) {
    return static_cast<uint32_t>(std::clamp<int64_t>(i, 0, extent - int64_t{1}));
  };
  if (function == PoolFunction::kNearestAligned) start += int64_t{1} << (kFractionBits - 1);
  std::vector<Place> places;
  for (uint32_t i = 0; i < results; ++i) {
    const int64_t position = start + i * scale, first = position >> kFractionBits;
    const double fraction = std::ldexp(position - (first << kFractionBits), -kFractionBits);
    // Scales are a little too large.
    const bool isBetween = function == PoolFunction::kBilinear && fraction >= 0x1p-9;
    places.push_back({limit(first), limit(first + isBetween), isBetween ? fraction : 0});
  }
  return places;
}

Tensor Resize(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const Extents& from = input.extents;
  const auto places = [&](Field start, Field startHigh, Field scale, Field scaleHigh,
                          uint32_t extent, uint32_t results) {
    return GetPlaces(function, ReadPosition(command, start, startHigh),
                     ReadPosition(command, scale, scaleHigh), extent, results);
  };
  const auto y =
      places(Field::startY, Field::startYHigh, Field::scaleY, Field::scaleYHigh, from.rows, rows);
  const auto x = places(Field::startX, Field::startXHigh, Field::scaleX, Field::scaleXHigh,
                        from.columns, columns);

  Tensor result(input.type, {from.batches, rows, columns, from.channels});
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  const Rounding round(input.type, zeroPoint);
  std::vector<double> numbers(from.channels);
  float* pixel = result.values.data();
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (const Place& row : y) {
      for (const Place& column : x) {
        const auto source = [&](uint32_t i, uint32_t j) {
          return input.GetPixel((uint64_t{batch} * from.rows + i) * from.columns + j);
        };
        const float* corners[] = {source(row.first, column.first), source(row.first, column.second),
                                  source(row.second, column.first),
                                  source(row.second, column.second)};
        for (uint32_t i = 0; i < from.channels; ++i) {
          const double above = std::lerp(corners[0][i], corners[1][i], column.fraction);
          const double below = std::lerp(corners[2][i], corners[3][i], column.fraction);
          numbers[i] = std::lerp(above, below, row.fraction) - zeroPoint;
        }
        round(numbers, pixel);
        pixel += from.channels;
      }
    }
  }
  return result;
}

}  // namespace

Tensor Pool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  switch (command.As<PoolFunction>(Field::poolFunction)) {
    case PoolFunction::kAverage:
    case PoolFunction::kRootMeanSquare:
    case PoolFunction::kLargest:
    case PoolFunction::kSmallest:
    case PoolFunction::kReciprocalSum:
    case PoolFunction::kReciprocalMean:
    case PoolFunction::kRootSum:
    case PoolFunction::kRootMean:
    case PoolFunction::kReciprocalRootSum:
    case PoolFunction::kReciprocalRootMean:
      return PoolWindows(command, input, rows, columns);
    case PoolFunction::kBilinear:
    case PoolFunction::kNearestAligned:
    case PoolFunction::kNearest:
      return Resize(command, input, rows, columns);
    default:
      command.Refuse(Field::poolFunction, "there is no such function");
  }
}

}  // namespace quiren::host::zuna
