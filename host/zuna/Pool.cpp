#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::PoolFunction;

// --- Windows ---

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

Tensor PoolWindows(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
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
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  return PoolWindows(function, input, zeroPoint, windowRows, windowColumns,
                     seesAll ? reciprocal : 0);
}

// --- Resizing ---

// Signed, of 36 bits in two fields.
int64_t ReadPosition(const Command& command, Field low, Field high) {
  return static_cast<int64_t>(static_cast<uint64_t>(command[high]) << 60 |
                              static_cast<uint64_t>(command[low]) << 28) >>
         28;
}

Tensor Resize(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const Extents& from = input.extents;
  const auto places = [&](Field start, Field startHigh, Field scale, Field scaleHigh,
                          uint32_t extent, uint32_t results) {
    constexpr double kLeastFraction = 0x1p-9;  // scales are a little too large
    return GetPlaces(function, ReadPosition(command, start, startHigh),
                     ReadPosition(command, scale, scaleHigh), extent, results, kLeastFraction);
  };
  const auto y =
      places(Field::startY, Field::startYHigh, Field::scaleY, Field::scaleYHigh, from.rows, rows);
  const auto x = places(Field::startX, Field::startXHigh, Field::scaleX, Field::scaleXHigh,
                        from.columns, columns);

  return Interpolate(input, input.type.DecodeZeroPoint(command[Field::poolZeroPoint]), y, x);
}

}  // namespace

Tensor Pool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  if (HasWindows(function)) return PoolWindows(command, input, rows, columns);
  switch (function) {
    case PoolFunction::kBilinear:
    case PoolFunction::kNearestAligned:
    case PoolFunction::kNearest:
      return Resize(command, input, rows, columns);
    default:
      command.Refuse(Field::poolFunction, "there is no such function");
  }
}

}  // namespace quiren::host::zuna
