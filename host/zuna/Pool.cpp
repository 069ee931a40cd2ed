// Pools and resizes of ZUNA 1.5 to 2.1. They read their parameters from a command, and let
// Functions.h compute.

#include <cmath>

#include "host/zuna/Functions.h"
#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::PoolFunction;

// --- Windows ---

// The fields that describe a pool's windows along one axis: their size and stride, the padding
// before the image, and how far the last window reaches beyond the image's end.
struct WindowFields {
  Field size, step, before, after;
};

// Returns for each row of the result which rows of the image are in its window. The image has
// `extent` rows, and the result `results` rows. The same works for columns.
std::vector<WindowRange> GetWindows(const Command& command, const WindowFields& fields,
                                    uint32_t extent, uint32_t results) {
  const int64_t size = command[fields.size], step = command[fields.step];
  const int64_t before = command[fields.before], after = command[fields.after];

  // Together, the windows span the padding and the first `usedRows` rows of the image. For
  // instance, 3 windows of 3 rows with a stride of 2 span 7 rows. With a padding of 1 before the
  // image and none behind it, they use 6 rows of the image. If it has a seventh row, no window
  // contains that row.
  const int64_t lastWindow = (results - int64_t{1}) * step;  // its first row, with the padding
  const int64_t spannedRows = lastWindow + size;
  const int64_t usedRows = spannedRows - before - after;
  if (results == 0 || usedRows > extent) {
    command.Refuse(fields.size, "the picture ends before the windows do");
  }

  // Cut off the parts of the windows that lie in the padding.
  std::vector<WindowRange> windows;
  for (int64_t i = 0; i < results; ++i) {
    const int64_t first = i * step - before;
    const WindowRange window = {.first = std::max<int64_t>(first, 0),
                                .end = std::min(first + size, usedRows)};
    if (window.first >= window.end) {
      command.Refuse(fields.size, "a window lies outside of the picture");
    }
    windows.push_back(window);
  }
  return windows;
}

// Returns whether the pool has a single window, the whole image. Five fields say so, which must
// agree.
bool HasWholeImageAsWindow(const Command& command) {
  const int64_t isWhole = command[Field::poolsWholeImage1];
  if (command[Field::poolsWholeImage2] != isWhole || command[Field::poolsWholeImage3] != isWhole ||
      (command[Field::windowWidth] == 0) != isWhole ||
      (command[Field::windowHeight] == 0) != isWhole) {
    command.Refuse(Field::poolsWholeImage1, "window and marks say different things");
  }
  return isWhole;
}

// Returns the command's approximation of 1 / number of pixels in the image. It has 34 bits behind
// the binary point, in two fields.
double ReadReciprocal(const Command& command) {
  return (command[Field::reciprocal] + std::ldexp(command[Field::reciprocalHigh], 32)) * 0x1p-34;
}

// Makes a single pixel of the whole image, for instance the mean of its pixels.
Tensor PoolWholeImage(const Command& command, const Tensor& input) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  const WindowRange allRows = {0, input.extents.rows}, allColumns = {0, input.extents.columns};
  // The command holds 1 / number of pixels. PoolWindows multiplies the sum by it to get a mean.
  const double reciprocal = ReadReciprocal(command);
  return PoolWindows(function, input, zeroPoint, {&allRows, 1}, {&allColumns, 1}, reciprocal);
}

// Returns the pooled image. Each of its pixels is computed from the pixels in a window of `input`,
// for instance as their mean. The result has `rows` rows and `columns` columns, or a single pixel
// if the window is the whole image.
Tensor ExecutePool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  // GetWindows needs the extents of the window, but a command for the whole image doesn't hold
  // them.
  if (HasWholeImageAsWindow(command)) return PoolWholeImage(command, input);

  constexpr WindowFields kAlongY = {.size = Field::windowHeight,
                                    .step = Field::windowStepY,
                                    .before = Field::windowPadTop,
                                    .after = Field::windowPadBottom};
  constexpr WindowFields kAlongX = {.size = Field::windowWidth,
                                    .step = Field::windowStepX,
                                    .before = Field::windowPadLeft,
                                    .after = Field::windowPadRight};
  const std::vector<WindowRange> windowRows =
      GetWindows(command, kAlongY, input.extents.rows, rows);
  const std::vector<WindowRange> windowColumns =
      GetWindows(command, kAlongX, input.extents.columns, columns);

  const auto function = command.As<PoolFunction>(Field::poolFunction);
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  // With a reciprocal of 0, PoolWindows itself counts the pixels of each window.
  return PoolWindows(function, input, zeroPoint, windowRows, windowColumns, /*reciprocal=*/0);
}

// --- Resizing ---

// The two fields of a number with 36 bits: `low` holds its lowest 32 bits, and `high` the others.
struct WideField {
  Field low, high;
};

// Returns the signed number that a WideField holds.
int64_t ReadWideField(const Command& command, WideField field) {
  constexpr int kUnusedBits = 64 - 36;
  return static_cast<int64_t>(static_cast<uint64_t>(command[field.high]) << (32 + kUnusedBits) |
                              static_cast<uint64_t>(command[field.low]) << kUnusedBits) >>
         kUnusedBits;
}

// Returns where each of the `results` rows of a resized image lies in the source, which has
// `extent` rows. The first one lies at `start`, and the next ones are `scale` apart. The same works
// for columns.
std::vector<SourcePosition> ReadSourcePositions(const Command& command, WideField start,
                                                WideField scale, uint32_t extent,
                                                uint32_t results) {
  // The compiler normally makes the scales a little too large. So a row of the result that should
  // lie exactly on row 5 of the source can get the position 5.0001. Ignore fractions below
  // kLeastFraction.
  constexpr double kLeastFraction = 0x1p-9;
  return GetSourcePositions(command.As<PoolFunction>(Field::poolFunction),
                            ReadWideField(command, start), ReadWideField(command, scale), extent,
                            results, kLeastFraction);
}

// Resizes an image to `rows` rows and `columns` columns. The command says where the first row and
// column lie in the source, and how far apart the next ones are.
Tensor Resize(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const Extents& from = input.extents;
  if (from.rows == 0 || from.columns == 0) {
    command.Refuse(Field::poolFunction, "the image has no pixels");
  }
  const std::vector<SourcePosition> rowPositions = GetSourceRows(command, from.rows, rows);
  const std::vector<SourcePosition> columnPositions =
      GetSourceColumns(command, from.columns, columns);
  const float zeroPoint = input.type.DecodeZeroPoint(command[Field::poolZeroPoint]);
  return Interpolate(input, zeroPoint, rowPositions, columnPositions);
}

}  // namespace

// How many rows of the source lie between two rows of a resized image.
constexpr WideField kScaleY = {.low = Field::scaleY, .high = Field::scaleYHigh};

int64_t GetScaleOfRows(const Command& command) { return ReadWideField(command, kScaleY); }

std::vector<SourcePosition> GetSourceRows(const Command& command, uint32_t extent,
                                          uint32_t results) {
  constexpr WideField kStart = {.low = Field::startY, .high = Field::startYHigh};
  return ReadSourcePositions(command, kStart, kScaleY, extent, results);
}

std::vector<SourcePosition> GetSourceColumns(const Command& command, uint32_t extent,
                                             uint32_t results) {
  constexpr WideField kStart = {.low = Field::startX, .high = Field::startXHigh};
  constexpr WideField kScale = {.low = Field::scaleX, .high = Field::scaleXHigh};
  return ReadSourcePositions(command, kStart, kScale, extent, results);
}

// Pools or resizes, whichever the field poolFunction asks for.
Tensor Pool(const Command& command, const Tensor& input, uint32_t rows, uint32_t columns) {
  const auto function = command.As<PoolFunction>(Field::poolFunction);
  if (HasWindows(function)) return ExecutePool(command, input, rows, columns);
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
