#include <algorithm>
#include <iterator>

#include "proprietary/backends/edma/DescriptorWriter.h"

// The descriptors of transfers that no layer uses yet. Most of them work on whole images.

namespace quiren::edma::V3_0 {
namespace {

struct Extents {
  uint32_t columns, rows;
};
struct Position {
  uint32_t column, row;
};

// Returns the extents of an image after its rotation.
Extents RotateExtents(Rotation::Angle angle, const Extents& image) {
  if (angle == Rotation::Angle::kHalf) return image;
  return {.columns = image.rows, .rows = image.columns};
}

// Returns where a pixel of an image goes when the image is rotated.
Position RotatePixel(Rotation::Angle angle, const Extents& image, const Position& pixel) {
  const uint32_t columnFromRight = image.columns - 1 - pixel.column;
  const uint32_t rowFromBottom = image.rows - 1 - pixel.row;
  if (angle == Rotation::Angle::kRight) return {.column = rowFromBottom, .row = pixel.column};
  if (angle == Rotation::Angle::kLeft) return {.column = pixel.row, .row = columnFromRight};
  return {.column = columnFromRight, .row = rowFromBottom};  // a half turn
}

// Where the pixels of an image go when it is rotated, in bytes from the start of the rotated image.
// Negative steps wrap around at 32 bits, as the engine expects.
struct RotatedPixels {
  uint32_t start;      // where the first pixel goes
  uint32_t pixelStep;  // from there to the next pixel of the first row
  uint32_t rowStep;    // from there to the first pixel of the second row
};

// Returns where the pixels of a tile go when the tile is rotated.
RotatedPixels RotateTile(Rotation::Angle angle, const Extents& tile, uint32_t pixelSize) {
  const uint32_t rotatedRowSize = RotateExtents(angle, tile).columns * pixelSize;
  const auto getOffset = [&](const Position& pixel) {
    const Position rotated = RotatePixel(angle, tile, pixel);
    return rotated.row * rotatedRowSize + rotated.column * pixelSize;
  };
  const uint32_t start = getOffset({.column = 0, .row = 0});
  return {.start = start,
          .pixelStep = getOffset({.column = 1, .row = 0}) - start,
          .rowStep = getOffset({.column = 0, .row = 1}) - start};
}

// Returns the position of a rotated tile in the rotated image.
Position GetRotatedPosition(const Rotation& rotation, const ImageTile& tile) {
  // The position of the tile is the difference between two positions of its first pixel: the one in
  // the rotated image, and the one in the rotated tile.
  const Position inImage = RotatePixel(rotation.angle, {rotation.width, rotation.height},
                                       {.column = tile.x, .row = tile.y});
  const Position inTile =
      RotatePixel(rotation.angle, {tile.columns, tile.rows}, {.column = 0, .row = 0});
  return {.column = inImage.column - inTile.column, .row = inImage.row - inTile.row};
}

// The widths and strides of a Padding in bytes. The Padding itself has them in elements.
struct PaddingInBytes {
  explicit PaddingInBytes(const Padding& padding)
      : left(padding.left * padding.elementSize),
        imageWidth(padding.width * padding.elementSize),
        fullWidth(left + imageWidth + padding.right * padding.elementSize),
        sourceRowStride(padding.sourcePitch * padding.elementSize),
        destinationRowStride(padding.destinationPitch * padding.elementSize) {}

  uint32_t left;        // the width of the border on the left
  uint32_t imageWidth;  // without the border
  uint32_t fullWidth;   // of the image with its border
  uint32_t sourceRowStride, destinationRowStride;
};

// Returns the number of rows of the image with its border.
uint32_t CountAllRows(const Padding& padding) {
  return padding.top + padding.height + padding.bottom;
}

// Returns a transfer that copies the image to its place in the destination, inside the border.
// `padding` describes the image as well as the border. `control` is one of StridedCopy::Control.
StridedCopy CopyInsideBorder(const Padding& padding, uint32_t control) {
  const PaddingInBytes inBytes(padding);
  const uint32_t offset = padding.top * inBytes.destinationRowStride + inBytes.left;
  // For the engine, the image is a plane of `height` rows. `sourceRows` and `destinationRows` are
  // the distances to the next image, in rows.
  return {.control = control,
          .source = padding.source,
          .destination = padding.destination + offset,
          .from = {.bytes = inBytes.imageWidth,
                   .rows = padding.height,
                   .rowStride = inBytes.sourceRowStride,
                   .planeStride = padding.sourceRows * inBytes.sourceRowStride},
          .to = {.bytes = inBytes.imageWidth,
                 .rows = padding.height,
                 .rowStride = inBytes.destinationRowStride,
                 .planeStride = padding.destinationRows * inBytes.destinationRowStride}};
}

// Returns `value`, the value of an element, repeated to four bytes.
uint32_t MakeFillPattern(uint32_t value, uint32_t elementSize) {
  if (elementSize == 1) return (value & 0xFF) * 0x01010101;
  if (elementSize == 2) return (value & 0xFFFF) * 0x00010001;
  return value;
}

// A column or a row of the image that is copied several times, to make a border. `line` and
// `firstCopy` are indices of columns or rows in the destination, which begins with the border.
struct RepeatedLine {
  uint32_t line;
  uint32_t firstCopy, copies;  // the copies lie next to each other
};

// Returns a transfer that copies a line, that is, a column or a row of `image`, several times.
// `walk` goes through one line. `lineStride` is the distance from one line to the next, in bytes:
// the size of an element for columns, and the row stride for rows.
StridedCopy RepeatLine(const RepeatedLine& repeated, const Place& image, const Walk& walk,
                       uint32_t lineStride, uint32_t control) {
  StridedCopy copy{.control = control,
                   .source = image + repeated.line * lineStride,
                   .destination = image + repeated.firstCopy * lineStride,
                   .from = walk,
                   .to = walk};
  if (repeated.copies == 0) {
    // There is no border on this side. The transfer still gets a descriptor, but with kSkip, this
    // does nothing.
    copy.control |= StridedCopy::kSkip;
    copy.from.bytes = copy.from.rows = copy.from.planes = 1;
    copy.to.bytes = copy.to.rows = copy.to.planes = 1;
  } else {
    // For the engine, each copy of the line is a plane.
    copy.from.planes = copy.to.planes = repeated.copies;
  }
  copy.from.planeStride = 0;  // read the same line each time
  copy.to.planeStride = lineStride;
  return copy;
}

// Return a transfer that copies a column or a row of the destination several times.
StridedCopy RepeatColumn(const Padding& padding, const RepeatedLine& column, uint32_t control) {
  const Walk walk{.bytes = padding.elementSize,
                  .rows = CountAllRows(padding),
                  .rowStride = PaddingInBytes(padding).destinationRowStride};
  return RepeatLine(column, padding.destination, walk, /*lineStride=*/padding.elementSize, control);
}
StridedCopy RepeatRow(const Padding& padding, const RepeatedLine& row, uint32_t control) {
  const PaddingInBytes inBytes(padding);
  const Walk walk{.bytes = inBytes.fullWidth, .rows = 1, .rowStride = 1};
  return RepeatLine(row, padding.destination, walk, /*lineStride=*/inBytes.destinationRowStride,
                    control);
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
  Word(kChannelPattern) = kPlanePattern;
  SetSource(conversion.source, conversion.from);
  SetDestination(conversion.destination, conversion.to);
  std::ranges::copy(kCoefficients, &Word(17));
  return true;
}

// Appends a descriptor, a command of the copy engine, that copies an image to a destination whose
// rows are twice as long. Why the engine needs these numbers isn't known, nor what it writes to the
// second half of each row.
bool DescriptorWriter::Add(const BlockCopy& copy, uint32_t) {
  const auto& [source, destination, width, height] = copy;
  const Walk from{
      .bytes = width, .rows = height / 2, .rowStride = width, .planeStride = height * width};
  const Walk to{.bytes = 2 * width,
                .rows = height,
                .rowStride = 2 * width,
                .planeStride = 2 * height * width};
  constexpr Setting kSettings[] = {{32, 0x10000}, {35, 0x11}, {36, 0x30001}, {37, 0x30002}};
  Begin(kExtended);
  SetSource(source, from);
  SetDestination(destination, to);
  Word(25) = width;
  Word(kStreams) = kOneSourceOneDestination;
  ApplySettings(kSettings);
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
// memory, the second copies it from there to its place in the destination.
void DescriptorWriter::AddRotatedTile(const Rotation& rotation, const ImageTile& tile) {
  RotateIntoEngine(rotation, tile);
  CopyFromEngine(rotation, tile);
}

// Appends a descriptor that reads a tile of an image and writes it, rotated, to the engine's own
// memory. There, the tile begins at address 0.
void DescriptorWriter::RotateIntoEngine(const Rotation& rotation, const ImageTile& tile) {
  // Read the tile row by row.
  const uint32_t pixelSize = rotation.pixelSize;
  const uint32_t imageRowSize = rotation.width * pixelSize;
  const Place source = rotation.source + (tile.y * imageRowSize + tile.x * pixelSize);
  const Walk rowByRow{
      .bytes = tile.columns * pixelSize, .rows = tile.rows, .rowStride = imageRowSize};

  // Write the pixels in the order in which they are read, each to its rotated position. For a half
  // turn, for example, write the first pixel to the last position, and each further pixel to the
  // position before.
  const RotatedPixels rotated = RotateTile(rotation.angle, {tile.columns, tile.rows}, pixelSize);
  const Place destination{.object = 0, .offset = rotated.start};
  const Walk pixelByPixel = WalkThroughPixels({.pixelSize = pixelSize,
                                               .columns = tile.columns,
                                               .rows = tile.rows,
                                               .pixelStride = rotated.pixelStep,
                                               .rowStride = rotated.rowStep});
  Begin(kExtended);
  Word(kOperation) = kWriteToEngine;
  SetSource(source, rowByRow);
  SetDestination(destination, pixelByPixel);
  SetWrittenRowSize(pixelSize);
  Word(kStreams) = kOneSourceOneDestination;
}

// Appends a descriptor that copies a rotated tile from the engine's own memory, where it begins at
// address 0, to its place in the rotated image.
void DescriptorWriter::CopyFromEngine(const Rotation& rotation, const ImageTile& tile) {
  const auto& [angle, source, destination, width, height, pixelSize] = rotation;
  const Extents rotatedTile = RotateExtents(angle, {tile.columns, tile.rows});
  const uint32_t tileRowSize = rotatedTile.columns * pixelSize;
  const uint32_t imageRowSize = RotateExtents(angle, {width, height}).columns * pixelSize;
  const Position position = GetRotatedPosition(rotation, tile);
  const uint32_t offset = position.row * imageRowSize + position.column * pixelSize;

  Begin(kBasic);
  Word(kOperation) = kReadFromEngine;
  SetSource({.object = 0, .offset = 0},
            {.bytes = tileRowSize, .rows = rotatedTile.rows, .rowStride = tileRowSize});
  SetDestination(destination + offset,
                 {.bytes = tileRowSize, .rows = rotatedTile.rows, .rowStride = imageRowSize});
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
  const PaddingInBytes inBytes(padding);
  constexpr Walk kReadNothing{.rows = 0, .planes = 0};
  const Walk imageWithBorder{.bytes = inBytes.fullWidth,
                             .rows = CountAllRows(padding),
                             .rowStride = inBytes.destinationRowStride,
                             .planeStride = padding.destinationRows * inBytes.destinationRowStride};
  // kSlice says that the destination can be a part of a larger image.
  const StridedCopy fill{.control = StridedCopy::kSlice | StridedCopy::kFill,
                         .source = {},
                         .destination = padding.destination,
                         .from = kReadNothing,
                         .to = imageWithBorder,
                         .pattern = MakeFillPattern(padding.value, padding.elementSize)};
  const StridedCopy copy = CopyInsideBorder(padding, StridedCopy::kSlice);

  // Each descriptor has a job number of its own.
  Add(fill, job);
  Add(copy, job + 1);
}

// Appends five descriptors. The first copies the image. The next two repeat its first column to the
// left and its last column to the right. The last two repeat the first and the last row, with the
// border that they have by then, above and below.
void DescriptorWriter::AddEdgeBorder(const Padding& padding, uint32_t job) {
  // Count columns and rows from the start of the destination, which begins with the border.
  const uint32_t firstColumn = padding.left, endColumn = padding.left + padding.width;
  const uint32_t firstRow = padding.top, endRow = padding.top + padding.height;
  const RepeatedLine left{.line = firstColumn, .firstCopy = 0, .copies = padding.left};
  const RepeatedLine right{.line = endColumn - 1, .firstCopy = endColumn, .copies = padding.right};
  const RepeatedLine above{.line = firstRow, .firstCopy = 0, .copies = padding.top};
  const RepeatedLine below{.line = endRow - 1, .firstCopy = endRow, .copies = padding.bottom};

  // Each descriptor has a job number of its own. kLinked says that the next descriptor belongs to
  // the same operation. The last one has kSlice, which is the same without this link.
  Add(CopyInsideBorder(padding, StridedCopy::kLinked), job);
  Add(RepeatColumn(padding, left, StridedCopy::kLinked), job + 1);
  Add(RepeatColumn(padding, right, StridedCopy::kLinked), job + 2);
  Add(RepeatRow(padding, above, StridedCopy::kLinked), job + 3);
  Add(RepeatRow(padding, below, StridedCopy::kSlice), job + 4);
}

bool DescriptorWriter::Add(const PreparedDescriptor& descriptor, uint32_t) {
  Begin(kExtended);
  std::ranges::copy(descriptor.words, &Word(0));
  Word(0) = (descriptor.words[0] & ~0xFFu) | kExtended;  // the lowest byte is the code
  return true;
}

}  // namespace quiren::edma::V3_0
