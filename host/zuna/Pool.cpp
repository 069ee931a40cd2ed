#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::PoolFunction;

// --- Windows ---

// Returns the rows (or columns) that each row (or column) of the result sees. The fields hold the
// size and the stride of the windows, and the padding before and after the image, which has
// `extent` rows. The result has `results` rows.
std::vector<WindowRange> GetWindows(const Command& command, Field window, Field step, Field before,
                                    Field after, uint32_t extent, uint32_t results) {
  const int64_t size = command[window];
  // The last window ends `after` rows behind the rows that count. The image can have more rows than
  // these, which no window sees.
  const int64_t end =
      (results - int64_t{1}) * command[step] + size - command[before] - command[after];
  if (results == 0 || end > extent)
    command.Refuse(window, "the picture ends before the windows do");

  std::vector<WindowRange> windows;
  for (int64_t i = 0; i < results; ++i) {
    const int64_t first = i * command[step] - command[before];
    windows.push_back({std::max<int64_t>(first, 0), std::min(first + size, end)});
    if (windows.back().first >= windows.back().end) {
      command.Refuse(window, "a window lies outside of the picture");
    }
  }
  return windows;
}

// Returns whether the window is the whole image. Five fields say so, which must agree.
bool PoolsWholeImage(const Command& command) {
  const int64_t isWhole = command[Field::wholePicture];
  if (command[Field::wholePictureAgain] != isWhole ||
      command[Field::wholePictureOnceMore] != isWhole ||
      (command[Field::windowWidth] == 0) != isWhole ||
      (command[Field::windowHeight] == 0) != isWhole) {
    command.Refuse(Field::wholePicture, "window and marks say different things");
  }
  return isWhole;
}

Tensor PoolWindows(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const Extents& from = input.extents;
  const bool poolsWholeImage = PoolsWholeImage(command);
  std::vector<WindowRange> windowRows = {{0, from.rows}}, windowColumns = {{0, from.columns}};
  if (!poolsWholeImage) {
    windowRows = GetWindows(command, Field::windowHeight, Field::windowStepY, Field::windowPadTop,
                            Field::windowPadBottom, from.rows, rows);
    windowColumns = GetWindows(command, Field::windowWidth, Field::windowStepX,
                               Field::windowPadLeft, Field::windowPadRight, from.columns, columns);
  }
  // 34 bits in two fields, all of them behind the binary point.
  const double reciprocal =
      (command[Field::reciprocal] + std::ldexp(command[Field::reciprocalHigh], 32)) * 0x1p-34;
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  return PoolWindows(function, input, zeroPoint, windowRows, windowColumns,
                     poolsWholeImage ? reciprocal : 0);
}

// --- Resizing ---

// Returns a signed number of 36 bits, whose lowest 32 bits are in `low` and the others in `high`.
int64_t ReadPosition(const Command& command, Field low, Field high) {
  constexpr int kUnusedBits = 64 - 36;
  return static_cast<int64_t>(static_cast<uint64_t>(command[high]) << (32 + kUnusedBits) |
                              static_cast<uint64_t>(command[low]) << kUnusedBits) >>
         kUnusedBits;
}

Tensor Resize(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const Extents& from = input.extents;
  if (from.rows == 0 || from.columns == 0) {
    command.Refuse(Field::poolFunction, "the image has no pixels");
  }
  const auto getPositions = [&](Field start, Field startHigh, Field scale, Field scaleHigh,
                                uint32_t extent, uint32_t results) {
    // Commands hold scales that are a little too large, so that a result which should lie on a row
    // comes to lie a little behind it.
    constexpr double kLeastFraction = 0x1p-9;
    return GetSourcePositions(function, ReadPosition(command, start, startHigh),
                              ReadPosition(command, scale, scaleHigh), extent, results,
                              kLeastFraction);
  };
  const auto rowPositions = getPositions(Field::startY, Field::startYHigh, Field::scaleY,
                                         Field::scaleYHigh, from.rows, rows);
  const auto columnPositions = getPositions(Field::startX, Field::startXHigh, Field::scaleX,
                                            Field::scaleXHigh, from.columns, columns);

  return Interpolate(input, input.type.DecodeZeroPoint(command[Field::poolZeroPoint]), rowPositions,
                     columnPositions);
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
