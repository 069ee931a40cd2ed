#include <algorithm>
#include <iterator>

#include "proprietary/backends/edma/DescriptorWriter.h"

// The descriptors of transfers that no layer uses yet. Most of them work on whole images.

namespace quiren::edma::V3_0 {

// Appends a descriptor, a command of the copy engine, that copies `size` bytes. From 64 KB on,
// `size` must be a multiple of 1024 and less than 64 MB.
bool DescriptorWriter::Add(const DataCopy& copy, uint32_t job) {
  // Data that is too long for one row is copied as rows of 1024 bytes.
  constexpr uint32_t kRowSize = 1024;
  const auto& [source, destination, size] = copy;
  // There is only one plane. In this kind of copy, the field for the plane stride holds the number
  // of rows.
  if (size <= kMaxCount) {
    const Walk walk{.bytes = size, .rows = 1, .rowStride = size, .planeStride = 1};
    return Add(StridedCopy{StridedCopy::kCopy, source, destination, walk, walk}, job);
  }
  if (size / kRowSize > kMaxCount) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support", size);
  }
  if (size % kRowSize != 0) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support, divide 1024 not 0", size);
  }
  const uint32_t rows = size / kRowSize;
  const Walk walk{.bytes = kRowSize, .rows = rows, .rowStride = kRowSize, .planeStride = rows};
  return Add(StridedCopy{StridedCopy::kCopy, source, destination, walk, walk}, job);
}

// Appends a descriptor, a command of the copy engine, that converts pixels of two bytes to pixels
// of four bytes in another colour space. The engine computes this with the coefficients in words 17
// to 22.
bool DescriptorWriter::Add(const ColourConversion& conversion, uint32_t) {
  constexpr uint32_t kCoefficients[] = {0x1FFF0400, 0x1D32059C, 0x1E9F0400,
                                        0x021D1D25, 0x07160400, 0x1C740001};
  Begin(kPlanes);
  Word(1) = 9;
  Word(2) = kPlanePattern;
  SetSource(conversion.source, conversion.from);
  SetDestination(conversion.destination, conversion.to);
  std::ranges::copy(kCoefficients, &Word(17));
  return true;
}

// Appends a descriptor, a command of the copy engine, that copies an image to a destination whose
// rows are twice as long. The engine needs half of the height as the number of source rows. The
// reason isn't known, nor what the bits of words 25 to 37 mean.
bool DescriptorWriter::Add(const BlockCopy& copy, uint32_t) {
  const auto& [source, destination, width, height] = copy;
  Begin(kExtended);
  SetSource(
      source,
      {.bytes = width, .rows = height / 2, .rowStride = width, .planeStride = height * width});
  SetDestination(destination, {.bytes = 2 * width,
                               .rows = height,
                               .rowStride = 2 * width,
                               .planeStride = 2 * height * width});
  Word(25) = width;
  Word(32) = 0x10000;
  Word(35) = 0x11;
  Word(36) = 0x30001;
  Word(37) = 0x30002;
  Word(38) = kOneSourceOneDestination;
  return true;
}

// Appends descriptors that rotate an image tile by tile. Each tile takes two: the first rotates it
// into the engine's own memory, the second copies it from there to its place in the destination.
bool DescriptorWriter::Add(const Rotation& rotation, uint32_t) {
  constexpr uint32_t kMaxTileRows = 64, kMaxTileRowSize = 256;
  const auto& [angle, source, destination, width, height, pixelSize] = rotation;
  const bool isHalf = angle == Rotation::Angle::kHalf, isRight = angle == Rotation::Angle::kRight;
  const uint32_t maxTileColumns = kMaxTileRowSize / pixelSize;
  const uint32_t sourceRowSize = width * pixelSize;
  const uint32_t destinationRowSize = pixelSize * (isHalf ? width : height);

  for (uint32_t y = 0; y < height; y += kMaxTileRows) {
    for (uint32_t x = 0; x < width; x += maxTileColumns) {
      const uint32_t tileColumns = std::min(width - x, maxTileColumns);
      const uint32_t tileRows = std::min(height - y, kMaxTileRows);

      // The rotated tile in the engine's memory, which begins at address 0. The first pixel of the
      // source goes to `start`, the next ones follow at a distance of `pixelStep`, the next rows at
      // a distance of `rowStep`. Negative distances wrap around at 32 bits, as the engine expects.
      const uint32_t rotatedRowSize = pixelSize * (isHalf ? tileColumns : tileRows);
      const uint32_t rotatedRows = isHalf ? tileRows : tileColumns;
      const uint32_t start = isRight  ? rotatedRowSize - pixelSize
                             : isHalf ? rotatedRowSize * tileRows - pixelSize
                                      : rotatedRowSize * (tileColumns - 1);
      const uint32_t pixelStep = isRight ? rotatedRowSize : isHalf ? -pixelSize : -rotatedRowSize;
      const uint32_t rowStep = isRight ? -pixelSize : isHalf ? -rotatedRowSize : pixelSize;
      Begin(kExtended);
      Word(1) = 0xB00;
      SetSource(source + (y * sourceRowSize + x * pixelSize),
                {.bytes = tileColumns * pixelSize, .rows = tileRows, .rowStride = sourceRowSize});
      SetDestination({.object = 0, .offset = start}, {.bytes = pixelSize,
                                                      .rows = tileColumns,
                                                      .planes = tileRows,
                                                      .rowStride = pixelStep,
                                                      .planeStride = rowStep});
      Word(36) = Pair(1, pixelSize - 1);
      Word(37) = Pair(2, pixelSize - 1);
      Word(38) = kOneSourceOneDestination;

      // Where the rotated tile goes. It depends on how many columns of the source are to the right
      // of the tile, and how many rows are below it.
      const uint32_t columnsRight = width - x - tileColumns, rowsBelow = height - y - tileRows;
      const uint32_t offset = isRight  ? x * destinationRowSize + rowsBelow * pixelSize
                              : isHalf ? rowsBelow * destinationRowSize + columnsRight * pixelSize
                                       : columnsRight * destinationRowSize + y * pixelSize;
      Begin(kBasic);
      Word(1) = 0x700;
      SetSource({}, {.bytes = rotatedRowSize, .rows = rotatedRows, .rowStride = rotatedRowSize});
      SetDestination(
          destination + offset,
          {.bytes = rotatedRowSize, .rows = rotatedRows, .rowStride = destinationRowSize});
    }
  }
  return true;
}

// Appends descriptors that copy an image and put a border around it. A constant border takes two:
// one fills everything, the next copies the image into the middle. A border of outermost pixels
// takes five.
bool DescriptorWriter::Add(const Padding& padding, uint32_t job) {
  // Widths and strides are in bytes, heights in rows. `full` means with the border.
  const uint32_t size = padding.elementSize;
  const uint32_t sourceRowStride = padding.sourcePitch * size;
  const uint32_t rowStride = padding.destinationPitch * size;
  const uint32_t planeStride = rowStride * padding.destinationRows;
  const uint32_t width = padding.width * size, left = padding.left * size;
  const uint32_t fullWidth = left + width + padding.right * size;
  const uint32_t fullHeight = padding.top + padding.height + padding.bottom;
  const Place full = padding.destination, image = full + (padding.top * rowStride + left);

  const auto copyImage = [&](uint32_t control) {
    return Add(StridedCopy{control,
                           padding.source,
                           image,
                           {.bytes = width,
                            .rows = padding.height,
                            .rowStride = sourceRowStride,
                            .planeStride = padding.sourceRows * sourceRowStride},
                           {.bytes = width,
                            .rows = padding.height,
                            .rowStride = rowStride,
                            .planeStride = planeStride}},
               job++);
  };

  if (padding.mode == Padding::Mode::kConstant) {
    // The engine fills four bytes at once.
    const uint32_t pattern = size == 1   ? (padding.value & 0xFF) * 0x01010101
                             : size == 2 ? (padding.value & 0xFFFF) * 0x00010001
                                         : padding.value;
    constexpr Walk kNothing{.rows = 0, .planes = 0};
    return Add(StridedCopy{StridedCopy::kSlice | StridedCopy::kFill,
                           {},
                           full,
                           kNothing,
                           {.bytes = fullWidth,
                            .rows = fullHeight,
                            .rowStride = rowStride,
                            .planeStride = planeStride},
                           pattern},
               job++) &&
           copyImage(StridedCopy::kSlice);
  }

  // Copy the image. Then repeat its first and its last column to the left and to the right, and
  // afterwards the first and the last row, with the border that they have by now, above and below.

  // Copies a column or a row `times` times. `step` is the distance from one copy to the next.
  const auto repeat = [&](uint32_t control, Place source, Place destination, const Walk& line,
                          uint32_t times, uint32_t step) {
    Walk from = line, to = line;
    from.planes = to.planes = times;
    to.planeStride = step;
    // A border of no width still has its descriptor, which does nothing.
    if (times == 0) {
      control |= StridedCopy::kSkip;
      for (Walk* walk : {&from, &to}) walk->bytes = walk->rows = walk->planes = 1;
    }
    return Add(StridedCopy{control, source, destination, from, to}, job++);
  };
  const Walk column{.bytes = size, .rows = fullHeight, .rowStride = rowStride};
  const Walk row{.bytes = fullWidth, .rows = 1, .rowStride = 1};
  const Place firstColumn = full + left, lastColumn = full + (left + width - size);
  const Place firstRow = full + padding.top * rowStride;
  const Place lastRow = full + (padding.top + padding.height - 1) * rowStride;
  const Place right = full + (left + width);
  const Place below = full + (padding.top + padding.height) * rowStride;
  return copyImage(StridedCopy::kLinked) &&
         repeat(StridedCopy::kLinked, firstColumn, full, column, padding.left, size) &&
         repeat(StridedCopy::kLinked, lastColumn, right, column, padding.right, size) &&
         repeat(StridedCopy::kLinked, firstRow, full, row, padding.top, rowStride) &&
         repeat(StridedCopy::kSlice, lastRow, below, row, padding.bottom, rowStride);
}

bool DescriptorWriter::Add(const PreparedDescriptor& descriptor, uint32_t) {
  Begin(kExtended);
  std::ranges::copy(descriptor.words, &Word(0));
  Word(0) = (descriptor.words[0] & ~0xFFu) | kExtended;  // the lowest byte is the code
  return true;
}

}  // namespace quiren::edma::V3_0
