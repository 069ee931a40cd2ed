// Pools and resizes of ZUNA 1.5 to 2.1. They read their parameters from a command, and let
// Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::PoolFunction;

// --- Windows ---

// Returns for each row of the result which rows of the image are in its window. The parameters from
// `window` to `after` are the fields with the height and the stride of the windows, and the padding
// before and after the image. The image has `extent` rows, and the result `results` rows. The same
// works for columns.
std::vector<WindowRange> GetWindows(const Command& command, Field window, Field step, Field before,
                                    Field after, uint32_t extent, uint32_t results) {
  const int64_t size = command[window];
  // The windows cover the rows up to `end`, and the padding around them. So `end` is the height
  // that all windows cover, less the padding. Further rows of the image aren't in any window.
  const int64_t end =
      (results - int64_t{1}) * command[step] + size - command[before] - command[after];
  if (results == 0 || end > extent)
    command.Refuse(window, "the picture ends before the windows do");

  // Cut off the parts of the windows that lie in the padding.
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

// Returns whether the pool makes one pixel of the whole image. Five fields say so, which must
// agree.
bool PoolsWholeImage(const Command& command) {
  const int64_t isWhole = command[Field::poolsWholeImage1];
  if (command[Field::poolsWholeImage2] != isWhole || command[Field::poolsWholeImage3] != isWhole ||
      (command[Field::windowWidth] == 0) != isWhole ||
      (command[Field::windowHeight] == 0) != isWhole) {
    command.Refuse(Field::poolsWholeImage1, "window and marks say different things");
  }
  return isWhole;
}

// Makes a pixel of the pixels in each window of the image, for instance their mean. The result has
// `rows` rows and `columns` columns.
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

  // 1 / number of pixels in the window. It has 34 bits in two fields, all of them behind the binary
  // point. It is only used if the window is the whole image.
  const double reciprocal =
      (command[Field::reciprocal] + std::ldexp(command[Field::reciprocalHigh], 32)) * 0x1p-34;
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  return PoolWindows(function, input, zeroPoint, windowRows, windowColumns,
                     poolsWholeImage ? reciprocal : 0);
}

// --- Resizing ---

// Returns a signed number of 36 bits. The field `low` holds its lowest 32 bits, and `high` the
// others.
int64_t ReadPosition(const Command& command, Field low, Field high) {
  constexpr int kUnusedBits = 64 - 36;
  return static_cast<int64_t>(static_cast<uint64_t>(command[high]) << (32 + kUnusedBits) |
                              static_cast<uint64_t>(command[low]) << kUnusedBits) >>
         kUnusedBits;
}

// Resizes an image to `rows` rows and `columns` columns. The command says where the first row and
// column lie in the source, and how far apart the next ones are.
Tensor Resize(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const Extents& from = input.extents;
  if (from.rows == 0 || from.columns == 0) {
    command.Refuse(Field::poolFunction, "the image has no pixels");
  }
  const auto getPositions = [&](Field start, Field startHigh, Field scale, Field scaleHigh,
                                uint32_t extent, uint32_t results) {
    // The compiler makes the scales a little too large, so that a row of the result that should lie
    // exactly on a row of the source comes to lie a little behind it. Ignore such small distances.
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

// Pools or resizes, whichever the field poolFunction asks for.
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
