#include <algorithm>
#include <iterator>

#include "proprietary/backends/edma/DescriptorWriter.h"

// The descriptors of transfers that no layer uses yet. Most of them work on whole images.

namespace quiren::edma::V3_0 {
namespace {

// How the engine writes a rotated tile to its own memory, where the tile begins at address 0. All
// numbers but `rows` are in bytes. Negative distances wrap around at 32 bits, as the engine
// expects.
struct RotatedTile {
  uint32_t rowSize, rows;
  uint32_t start;      // where the first pixel of the source goes
  uint32_t pixelStep;  // from there to the next pixel of the same source row
  uint32_t rowStep;    // from there to the first pixel of the next source row
};

// Returns how the engine writes a tile of `columns` x `rows` pixels to rotate it: where the first
// pixel goes, and how far it is from there to the next pixel and to the next row of the source. All
// distances are in bytes, and negative ones wrap around at 32 bits.
RotatedTile RotateTile(Rotation::Angle angle, uint32_t columns, uint32_t rows, uint32_t pixelSize) {
  // In a half turn, a row stays a row. Otherwise it becomes a column.
  const uint32_t sameRowSize = columns * pixelSize, turnedRowSize = rows * pixelSize;
  switch (angle) {
    case Rotation::Angle::kRight:  // the first row becomes the last column
      return {.rowSize = turnedRowSize,
              .rows = columns,
              .start = turnedRowSize - pixelSize,
              .pixelStep = turnedRowSize,
              .rowStep = -pixelSize};
    case Rotation::Angle::kHalf:  // the first row becomes the last row, in reverse order
      return {.rowSize = sameRowSize,
              .rows = rows,
              .start = sameRowSize * rows - pixelSize,
              .pixelStep = -pixelSize,
              .rowStep = -sameRowSize};
    case Rotation::Angle::kLeft:  // the first row becomes the first column, in reverse order
      break;
  }
  return {.rowSize = turnedRowSize,
          .rows = columns,
          .start = turnedRowSize * (columns - 1),
          .pixelStep = -turnedRowSize,
          .rowStep = pixelSize};
}

// Returns where a rotated tile begins in the destination, in bytes. `rowSize` is the length of a
// row of the destination.
uint32_t GetRotatedOffset(const Rotation& rotation, const ImageTile& tile, uint32_t rowSize) {
  const uint32_t columnsRight = rotation.width - tile.x - tile.columns;
  const uint32_t rowsBelow = rotation.height - tile.y - tile.rows;
  switch (rotation.angle) {
    case Rotation::Angle::kRight:  // the lower left corner of the image becomes the upper left one
      return tile.x * rowSize + rowsBelow * rotation.pixelSize;
    case Rotation::Angle::kHalf:  // the lower right corner becomes the upper left one
      return rowsBelow * rowSize + columnsRight * rotation.pixelSize;
    case Rotation::Angle::kLeft:  // the upper right corner becomes the upper left one
      break;
  }
  return columnsRight * rowSize + tile.y * rotation.pixelSize;
}

// The extents of an image with a border. Widths and strides are in bytes, heights in rows.
struct PaddedImage {
  explicit PaddedImage(const Padding& padding)
      : left(padding.left * padding.elementSize),
        width(padding.width * padding.elementSize),
        fullWidth(left + width + padding.right * padding.elementSize),
        fullHeight(padding.top + padding.height + padding.bottom),
        rowStride(padding.destinationPitch * padding.elementSize),
        planeStride(rowStride * padding.destinationRows) {}

  uint32_t left;                   // of the border
  uint32_t width;                  // of the image
  uint32_t fullWidth, fullHeight;  // of the image with its border
  uint32_t rowStride, planeStride;
};

// Returns a transfer that copies the image into the middle of the destination.
StridedCopy CopyIntoBorder(const Padding& padding, uint32_t control) {
  const PaddedImage padded(padding);
  const uint32_t sourceRowStride = padding.sourcePitch * padding.elementSize;
  return {.control = control,
          .source = padding.source,
          .destination = padding.destination + (padding.top * padded.rowStride + padded.left),
          .from = {.bytes = padded.width,
                   .rows = padding.height,
                   .rowStride = sourceRowStride,
                   .planeStride = padding.sourceRows * sourceRowStride},
          .to = {.bytes = padded.width,
                 .rows = padding.height,
                 .rowStride = padded.rowStride,
                 .planeStride = padded.planeStride}};
}

// Returns `value`, the value of an element, repeated to four bytes.
uint32_t MakeFillPattern(uint32_t value, uint32_t elementSize) {
  if (elementSize == 1) return (value & 0xFF) * 0x01010101;
  if (elementSize == 2) return (value & 0xFFFF) * 0x00010001;
  return value;
}

// A column or a row of an image that is repeated next to it as a border.
struct RepeatedLine {
  Place source, destination;
  Walk line;
  uint32_t times;
  uint32_t step;  // from one copy to the next, in bytes
};

// Returns a transfer that repeats a column or a row of an image next to it, as a border.
StridedCopy RepeatLine(const RepeatedLine& repeated, uint32_t control) {
  StridedCopy copy{.control = control,
                   .source = repeated.source,
                   .destination = repeated.destination,
                   .from = repeated.line,
                   .to = repeated.line};
  copy.from.planes = repeated.times;
  copy.to.planes = repeated.times;
  copy.to.planeStride = repeated.step;
  if (repeated.times > 0) return copy;

  // A border of no width still has its descriptor, which does nothing.
  copy.control |= StridedCopy::kSkip;
  for (Walk* walk : {&copy.from, &copy.to}) {
    walk->bytes = 1;
    walk->rows = 1;
    walk->planes = 1;
  }
  return copy;
}

}  // namespace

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
// rows are twice as long. These are the numbers that the engine needs for this operation. Why it
// takes half of the height as the number of source rows isn't known, nor what it writes to the
// second half of each destination row, nor what the bits of words 25 to 37 mean.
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

// Appends descriptors, commands of the copy engine, that rotate an image tile by tile.
bool DescriptorWriter::Add(const Rotation& rotation, uint32_t) {
  constexpr uint32_t kMaxTileRows = 64, kMaxTileRowSize = 256;
  const uint32_t maxTileColumns = kMaxTileRowSize / rotation.pixelSize;
  for (uint32_t y = 0; y < rotation.height; y += kMaxTileRows) {
    for (uint32_t x = 0; x < rotation.width; x += maxTileColumns) {
      AddRotatedTile(rotation, {.x = x,
                                .y = y,
                                .columns = std::min(rotation.width - x, maxTileColumns),
                                .rows = std::min(rotation.height - y, kMaxTileRows)});
    }
  }
  return true;
}

// Appends two descriptors for a tile of an image. The first rotates it into the engine's own
// memory, the second copies it from there to its place in the destination. What the bits of words
// 1, 36 and 37 mean isn't known, only which values the engine needs.
void DescriptorWriter::AddRotatedTile(const Rotation& rotation, const ImageTile& tile) {
  const auto& [angle, source, destination, width, height, pixelSize] = rotation;
  const uint32_t sourceRowSize = width * pixelSize;
  const RotatedTile rotated = RotateTile(angle, tile.columns, tile.rows, pixelSize);
  Begin(kExtended);
  Word(1) = 0xB00;
  SetSource(source + (tile.y * sourceRowSize + tile.x * pixelSize),
            {.bytes = tile.columns * pixelSize, .rows = tile.rows, .rowStride = sourceRowSize});
  // Each pixel is a row for the engine, and each row of the source is a plane.
  SetDestination({.object = 0, .offset = rotated.start}, {.bytes = pixelSize,
                                                          .rows = tile.columns,
                                                          .planes = tile.rows,
                                                          .rowStride = rotated.pixelStep,
                                                          .planeStride = rotated.rowStep});
  Word(36) = Pair(1, pixelSize - 1);
  Word(37) = Pair(2, pixelSize - 1);
  Word(38) = kOneSourceOneDestination;

  const uint32_t fullRowSize = pixelSize * (angle == Rotation::Angle::kHalf ? width : height);
  Begin(kBasic);
  Word(1) = 0x700;
  SetSource({}, {.bytes = rotated.rowSize, .rows = rotated.rows, .rowStride = rotated.rowSize});
  SetDestination(destination + GetRotatedOffset(rotation, tile, fullRowSize),
                 {.bytes = rotated.rowSize, .rows = rotated.rows, .rowStride = fullRowSize});
}

// Appends descriptors that copy an image and put a border around it.
bool DescriptorWriter::Add(const Padding& padding, uint32_t job) {
  if (padding.mode == Padding::Mode::kConstant) {
    AddConstantBorder(padding, job);
  } else {
    AddEdgeBorder(padding, job);
  }
  return true;
}

// Appends two descriptors: one fills the whole destination with the value of the border, the next
// copies the image into the middle.
void DescriptorWriter::AddConstantBorder(const Padding& padding, uint32_t job) {
  const PaddedImage padded(padding);
  const StridedCopy fill{.control = StridedCopy::kSlice | StridedCopy::kFill,
                         .source = {},
                         .destination = padding.destination,
                         .from = {.rows = 0, .planes = 0},  // nothing is read
                         .to = {.bytes = padded.fullWidth,
                                .rows = padded.fullHeight,
                                .rowStride = padded.rowStride,
                                .planeStride = padded.planeStride},
                         .pattern = MakeFillPattern(padding.value, padding.elementSize)};
  Add(fill, job);
  Add(CopyIntoBorder(padding, StridedCopy::kSlice), job + 1);
}

// Appends five descriptors. The first copies the image. The next two repeat its first column to the
// left and its last column to the right. The last two repeat the first and the last row, with the
// border that they have by then, above and below.
void DescriptorWriter::AddEdgeBorder(const Padding& padding, uint32_t job) {
  const PaddedImage padded(padding);
  const uint32_t elementSize = padding.elementSize, rowStride = padded.rowStride;
  const Walk column{.bytes = elementSize, .rows = padded.fullHeight, .rowStride = rowStride};
  const Walk row{.bytes = padded.fullWidth, .rows = 1, .rowStride = 1};

  const Place full = padding.destination;
  const Place right = full + (padded.left + padded.width);
  const Place firstRow = full + padding.top * rowStride;
  const Place lastRow = full + (padding.top + padding.height - 1) * rowStride;
  const Place below = full + (padding.top + padding.height) * rowStride;
  const RepeatedLine firstColumns{full + padded.left, full, column, padding.left, elementSize};
  const RepeatedLine lastColumns{full + (padded.left + padded.width - elementSize), right, column,
                                 padding.right, elementSize};
  const RepeatedLine firstRows{firstRow, full, row, padding.top, rowStride};
  const RepeatedLine lastRows{lastRow, below, row, padding.bottom, rowStride};

  // All but the last one say that the next descriptor belongs to the same operation.
  Add(CopyIntoBorder(padding, StridedCopy::kLinked), job);
  Add(RepeatLine(firstColumns, StridedCopy::kLinked), job + 1);
  Add(RepeatLine(lastColumns, StridedCopy::kLinked), job + 2);
  Add(RepeatLine(firstRows, StridedCopy::kLinked), job + 3);
  Add(RepeatLine(lastRows, StridedCopy::kSlice), job + 4);
}

bool DescriptorWriter::Add(const PreparedDescriptor& descriptor, uint32_t) {
  Begin(kExtended);
  std::ranges::copy(descriptor.words, &Word(0));
  Word(0) = (descriptor.words[0] & ~0xFFu) | kExtended;  // the lowest byte is the code
  return true;
}

}  // namespace quiren::edma::V3_0
