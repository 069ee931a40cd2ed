#include <algorithm>
#include <iterator>

#include "proprietary/backends/edma/DescriptorWriter.h"

// Writes the descriptors of some kinds of transfers, such as rotations and borders. The compiler
// doesn't make such transfers for any layer yet, so only tests use this code.

namespace quiren::edma::V3_0 {
namespace {

// The settings of a colour conversion. Words 17 to 22 have its coefficients. What the others mean
// isn't known.
constexpr Setting kColourConversion[] = {{1, 9},           {2, 0x84218142},  {17, 0x1FFF0400},
                                         {18, 0x1D32059C}, {19, 0x1E9F0400}, {20, 0x021D1D25},
                                         {21, 0x07160400}, {22, 0x1C740001}};

// The settings of a BlockCopy, which copies an image to a destination whose rows are twice as long
// as the image's. What the settings mean isn't known, nor how the engine fills the longer rows.
constexpr Setting kBlockCopy[] = {{32, 0x10000}, {35, 0x11}, {36, 0x30001}, {37, 0x30002}};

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

// Where the pixels of an image go when it is rotated. All numbers are in bytes. The steps can be
// negative: for a half turn, each pixel of a row goes to the left of the one before. Negative steps
// wrap around at 32 bits, as the engine expects.
struct RotatedPixels {
  uint32_t start;      // from the start of the rotated image to the new place of the first pixel
  uint32_t pixelStep;  // from the new place of a pixel to that of its former right neighbour
  uint32_t rowStep;    // from the new place of a pixel to that of the pixel formerly below it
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
  // Find out where the tile's first pixel goes, both in the rotated image and in the rotated tile.
  // For example, if it goes to column 127 of the image and to column 63 of the tile, the tile
  // begins at column 64 of the image.
  const Position inImage = RotatePixel(rotation.angle, {rotation.width, rotation.height},
                                       {.column = tile.x, .row = tile.y});
  const Position inTile =
      RotatePixel(rotation.angle, {tile.columns, tile.rows}, {.column = 0, .row = 0});
  return {.column = inImage.column - inTile.column, .row = inImage.row - inTile.row};
}

// The widths and strides of a BorderedCopy in bytes. The BorderedCopy itself has them in elements
// and rows.
struct SizesInBytes {
  explicit SizesInBytes(const BorderedCopy& copy)
      : left(copy.left * copy.elementSize),
        imageWidth(copy.width * copy.elementSize),
        fullWidth(left + imageWidth + copy.right * copy.elementSize),
        sourceRowStride(copy.sourcePitch * copy.elementSize),
        sourcePlaneStride(copy.sourceRows * sourceRowStride),
        destinationRowStride(copy.destinationPitch * copy.elementSize),
        destinationPlaneStride(copy.destinationRows * destinationRowStride) {}

  uint32_t left;        // the width of the border on the left
  uint32_t imageWidth;  // without the border
  uint32_t fullWidth;   // of the image with its border
  // The distances in bytes from one row to the next, and from one plane to the next. Each plane is
  // an image.
  uint32_t sourceRowStride, sourcePlaneStride;
  uint32_t destinationRowStride, destinationPlaneStride;
};

// Returns the number of rows of the image with its border.
uint32_t CountAllRows(const BorderedCopy& copy) { return copy.top + copy.height + copy.bottom; }

// Returns a transfer that copies the image to its place in the destination, inside the border.
StridedCopy CopyInsideBorder(const BorderedCopy& copy) {
  const SizesInBytes sizes(copy);
  // For the engine, the image is a single plane.
  const Walk sourceWalk{.bytes = sizes.imageWidth,
                        .rows = copy.height,
                        .planes = 1,
                        .rowStride = sizes.sourceRowStride,
                        .planeStride = sizes.sourcePlaneStride};
  const Walk destinationWalk{.bytes = sizes.imageWidth,
                             .rows = copy.height,
                             .planes = 1,
                             .rowStride = sizes.destinationRowStride,
                             .planeStride = sizes.destinationPlaneStride};

  const uint32_t firstPixel = copy.top * sizes.destinationRowStride + sizes.left;
  return {.control = StridedCopy::kSlice,  // the image becomes a part of a larger one
          .source = copy.source,
          .destination = copy.destination + firstPixel,
          .sourceWalk = sourceWalk,
          .destinationWalk = destinationWalk};
}

// Returns `value`, the value of an element, repeated to four bytes.
uint32_t MakeFillPattern(uint32_t value, uint32_t elementSize) {
  if (elementSize == 1) return (value & 0xFF) * 0x01010101;
  if (elementSize == 2) return (value & 0xFFFF) * 0x00010001;
  return value;
}

// Returns a transfer that fills the place of the image and its border with the value of the border.
StridedCopy FillDestination(const BorderedCopy& copy) {
  const SizesInBytes sizes(copy);
  constexpr Walk kNothing{.bytes = 0, .rows = 0, .planes = 0};
  // For the engine, the image is a single plane.
  const Walk wholeImage{.bytes = sizes.fullWidth,
                        .rows = CountAllRows(copy),
                        .planes = 1,
                        .rowStride = sizes.destinationRowStride,
                        .planeStride = sizes.destinationPlaneStride};

  // kFill makes the engine write `pattern` over and over. kSlice is a flag that is set in all
  // transfers of a BorderedCopy.
  return {.control = StridedCopy::kFill | StridedCopy::kSlice,
          .source = {},
          .destination = copy.destination,
          .sourceWalk = kNothing,
          .destinationWalk = wholeImage,
          .pattern = MakeFillPattern(copy.value, copy.elementSize)};
}

// A column or a row of the image that is copied several times, to make a border. `line` and
// `firstCopy` are indices of columns or rows in the destination, which begins with the border.
struct RepeatedLine {
  uint32_t line;
  uint32_t firstCopy, copies;  // the copies lie next to each other
};

// Turns a transfer into one that does nothing. The descriptor of such a transfer always has one
// plane with one row of one byte.
void SkipTransfer(StridedCopy& copy) {
  copy.control |= StridedCopy::kSkip;
  for (Walk* walk : {&copy.sourceWalk, &copy.destinationWalk}) {
    walk->bytes = walk->rows = walk->planes = 1;
  }
}

// Returns a transfer that copies a line, that is, a column or a row of an image, several times
// within the image. `walk` tells how to go through one line, and `lineStride` is the distance in
// bytes from one line to the next.
StridedCopy RepeatLine(const RepeatedLine& repeated, const Place& image, const Walk& walk,
                       uint32_t lineStride) {
  // The engine can copy several planes at once. Let each copy of the line be a plane.
  Walk sourceWalk = walk, destinationWalk = walk;
  sourceWalk.planes = repeated.copies;
  sourceWalk.planeStride = 0;  // read the same line for each copy
  destinationWalk.planes = repeated.copies;
  destinationWalk.planeStride = lineStride;  // write the copies next to each other

  StridedCopy copy{.control = StridedCopy::kSlice,
                   .source = image + repeated.line * lineStride,
                   .destination = image + repeated.firstCopy * lineStride,
                   .sourceWalk = sourceWalk,
                   .destinationWalk = destinationWalk};
  // If a side of the image gets no border, the engine still gets a descriptor for that side, but
  // one that does nothing.
  if (repeated.copies == 0) SkipTransfer(copy);
  return copy;
}

// Return a transfer that copies a column or a row of the destination several times.
StridedCopy RepeatColumn(const BorderedCopy& copy, const RepeatedLine& column) {
  const Walk walk{.bytes = copy.elementSize,
                  .rows = CountAllRows(copy),
                  .rowStride = SizesInBytes(copy).destinationRowStride};
  return RepeatLine(column, copy.destination, walk, /*lineStride=*/copy.elementSize);
}
StridedCopy RepeatRow(const BorderedCopy& copy, const RepeatedLine& row) {
  const SizesInBytes sizes(copy);
  const Walk walk{.bytes = sizes.fullWidth, .rows = 1, .rowStride = 1};
  return RepeatLine(row, copy.destination, walk, /*lineStride=*/sizes.destinationRowStride);
}

// Returns a transfer that copies data as `rows` rows of `rowSize` bytes, without gaps.
StridedCopy CopyAsRows(const DataCopy& copy, uint32_t rows, uint32_t rowSize) {
  // Normally, `planeStride` is the distance from one plane to the next. Here there is only one
  // plane, and `planeStride` is the number of rows.
  const Walk walk{
      .bytes = rowSize, .rows = rows, .planes = 1, .rowStride = rowSize, .planeStride = rows};
  return {.control = StridedCopy::kCopy,
          .source = copy.source,
          .destination = copy.destination,
          .sourceWalk = walk,
          .destinationWalk = walk};
}

// Returns the transfer with a mark that the next one belongs to the same operation.
StridedCopy LinkWithNext(StridedCopy copy) {
  copy.control |= StridedCopy::kLinked;
  return copy;
}

}  // namespace

// Appends a descriptor, a command of the copy engine, that copies `size` bytes. From 64 KB on,
// `size` must be a multiple of 1024 and less than 64 MB.
void DescriptorWriter::Add(const DataCopy& copy) {
  // A descriptor can hold the length of a row of less than 64 KB. Larger data is copied as several
  // rows.
  if (copy.size <= kMaxCount) return Add(CopyAsRows(copy, /*rows=*/1, /*rowSize=*/copy.size));

  constexpr uint32_t kRowSize = 1024;
  const uint32_t rows = copy.size / kRowSize;
  if (rows > kMaxCount) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support", copy.size);
  }
  if (copy.size % kRowSize != 0) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support, divide 1024 not 0",
                  copy.size);
  }
  Add(CopyAsRows(copy, rows, kRowSize));
}

// Appends a descriptor, a command of the copy engine, that converts pixels of two bytes to pixels
// of four bytes in another colour space.
void DescriptorWriter::Add(const ColourConversion& conversion) {
  Begin(kLong);
  ApplySettings(kColourConversion);
  SetSource(conversion.source, conversion.sourceWalk);
  SetDestination(conversion.destination, conversion.destinationWalk);
}

// Appends a descriptor, a command of the copy engine, that copies an image to a destination whose
// rows are twice as long.
void DescriptorWriter::Add(const BlockCopy& copy) {
  const uint32_t rowSize = copy.width, longRowSize = 2 * copy.width;
  BeginExtended(kOneSourceOneDestination);
  ApplySettings(kBlockCopy);
  // For this kind of copy, the descriptor always has half the number of the source's rows. The
  // reason isn't known.
  SetSource(copy.source, {.bytes = rowSize,
                          .rows = copy.height / 2,
                          .rowStride = rowSize,
                          .planeStride = copy.height * rowSize});
  SetDestination(copy.destination, {.bytes = longRowSize,
                                    .rows = copy.height,
                                    .rowStride = longRowSize,
                                    .planeStride = copy.height * longRowSize});
  // This transfer has only one source. Still, the descriptor's field for the row stride of a second
  // source always has the row stride of the first.
  Word(kSecondStream + kSourceRowStride) = rowSize;
}

// Appends descriptors, commands of the copy engine, that rotate an image tile by tile. Each tile
// has at most 64 rows of 256 bytes, and is turned in the engine's own memory.
void DescriptorWriter::Add(const Rotation& rotation) {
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
  BeginExtended(kOneSourceOneDestination);
  SetOperation(kWriteToEngine);

  // Read the tile row by row.
  const uint32_t pixelSize = rotation.pixelSize;
  const uint32_t imageRowSize = rotation.width * pixelSize;
  const uint32_t firstPixel = tile.y * imageRowSize + tile.x * pixelSize;
  SetSource(rotation.source + firstPixel,
            {.bytes = tile.columns * pixelSize, .rows = tile.rows, .rowStride = imageRowSize});

  // Write the tile pixel by pixel, each pixel to its rotated position. For a half turn, for
  // example, the first pixel goes to the last position, and the second pixel to the last but one.
  const RotatedPixels rotated = RotateTile(rotation.angle, {tile.columns, tile.rows}, pixelSize);
  const PixelGrid pixels{.pixelSize = pixelSize,
                         .columns = tile.columns,
                         .rows = tile.rows,
                         .pixelStride = rotated.pixelStep,
                         .rowStride = rotated.rowStep};
  SetPiecewiseDestination({.object = 0, .offset = rotated.start}, WalkThroughPixels(pixels));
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
  SetOperation(kReadFromEngine);
  SetSource({.object = 0, .offset = 0},
            {.bytes = tileRowSize, .rows = rotatedTile.rows, .rowStride = tileRowSize});
  SetDestination(destination + offset,
                 {.bytes = tileRowSize, .rows = rotatedTile.rows, .rowStride = imageRowSize});
}

// Appends descriptors that copy an image and put a border around it.
void DescriptorWriter::Add(const BorderedCopy& copy) {
  if (copy.mode == BorderedCopy::Mode::kConstant) {
    AddConstantBorder(copy);
  } else {
    AddEdgeBorder(copy);
  }
}

// Appends two descriptors: one fills the place of the image and its border with the value of the
// border, the next copies the image to its place inside the border.
void DescriptorWriter::AddConstantBorder(const BorderedCopy& copy) {
  Add(FillDestination(copy));
  ++job_;  // the descriptors of a border have consecutive job numbers
  Add(CopyInsideBorder(copy));
}

// Appends five descriptors. The first copies the image. The next two make the left and the right
// border: they repeat the first and the last column. The last two make the borders above and below:
// they repeat the first and the last row, including the left and the right border.
void DescriptorWriter::AddEdgeBorder(const BorderedCopy& copy) {
  // Count columns and rows from the start of the destination, which begins with the border.
  const uint32_t firstColumn = copy.left, endColumn = copy.left + copy.width;
  const uint32_t firstRow = copy.top, endRow = copy.top + copy.height;
  const RepeatedLine left{.line = firstColumn, .firstCopy = 0, .copies = copy.left};
  const RepeatedLine right{.line = endColumn - 1, .firstCopy = endColumn, .copies = copy.right};
  const RepeatedLine above{.line = firstRow, .firstCopy = 0, .copies = copy.top};
  const RepeatedLine below{.line = endRow - 1, .firstCopy = endRow, .copies = copy.bottom};

  // These five transfers belong to the same operation, so link each one with the next.
  const StridedCopy parts[] = {LinkWithNext(CopyInsideBorder(copy)),
                               LinkWithNext(RepeatColumn(copy, left)),
                               LinkWithNext(RepeatColumn(copy, right)),
                               LinkWithNext(RepeatRow(copy, above)), RepeatRow(copy, below)};
  for (const StridedCopy& part : parts) {
    Add(part);
    ++job_;  // the descriptors of a border have consecutive job numbers
  }
}

void DescriptorWriter::Add(const PreparedDescriptor& descriptor) {
  Begin(kExtended);
  std::ranges::copy(descriptor.words, &Word(0));
  Word(0) = (descriptor.words[0] & ~0xFFu) | kExtended;  // the lowest byte is the code
}

}  // namespace quiren::edma::V3_0
