/*
 * Turns transfers of whole pictures, namely plain copies, colour conversions, block copies,
 * rotations and paddings, into descriptors of the copy engine. Plain copies and paddings are
 * expressed as StridedCopy values and go through the Add overload for those, together with a job
 * number. The others call Begin for each descriptor and then fill in its walks and words
 * themselves. The result tells whether the transfer was accepted, and a padding stops at its first
 * part that isn't.
 */
#include <algorithm>
#include <iterator>

#include "proprietary/backends/edma/DescriptorWriter.h"

// Transfers that no layer leads to yet.

namespace quiren::edma::V3_0 {

bool DescriptorWriter::Add(const DataCopy& copy, uint32_t job) {
  constexpr uint32_t kRow = 1024;
  const auto& [source, destination, size] = copy;
  if (size <= kMaxCount) {
    const Walk walk{size, 1, 1, size, 1};
    return Add(StridedCopy{StridedCopy::kCopy, source, destination, walk, walk}, job);
  }
  if (size / kRow > kMaxCount) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support", size);
  }
  if (size % kRow != 0) {
    return Refuse("fillDescData", "pIdata->copy_size = {} not support, divide 1024 not 0", size);
  }
  // The data has no gaps, so rows of 1024 bytes placed end to end cover it: 1 MB becomes 1024
  // rows. This works only without a remainder, hence the check above.
  const Walk walk{kRow, size / kRow, 1, kRow, size / kRow};
  return Add(StridedCopy{StridedCopy::kCopy, source, destination, walk, walk}, job);
}

bool DescriptorWriter::Add(const ColourConversion& conversion, uint32_t) {
  constexpr uint32_t kCoefficients[] = {0x1FFF0400, 0x1D32059C, 0x1E9F0400,
                                        0x021D1D25, 0x07160400, 0x1C740001};
  Begin(kPlanes);
  Word(1) = 9;
  Word(2) = kPlanePattern;
  SetSource(conversion.source, conversion.from);
  SetDestination(conversion.destination, conversion.to);
  // The six values go to words 17 to 22, so the words must lie next to each other in memory.
  std::ranges::copy(kCoefficients, &Word(17));
  return true;
}

bool DescriptorWriter::Add(const BlockCopy& copy, uint32_t) {
  const auto& [source, destination, width, height] = copy;
  Begin(kExtended);
  // The source walk has half the rows, but its plane stride still counts the full height.
  SetSource(source, {width, height / 2, 1, width, height * width});
  SetDestination(destination, {2 * width, height, 1, 2 * width, 2 * height * width});
  Word(25) = width;
  Word(32) = 0x10000;
  Word(35) = 0x11;
  Word(36) = 0x30001;
  Word(37) = 0x30002;
  Word(38) = kCopyAll;
  return true;
}

bool DescriptorWriter::Add(const Rotation& rotation, uint32_t) {
  constexpr uint32_t kTileRows = 64, kTileRowBytes = 256;
  const auto& [angle, source, destination, width, height, pixel] = rotation;
  // A pixel must have 1 to 256 bytes. With more, this would be 0 and the loop over x would never
  // advance.
  const uint32_t tileColumns = kTileRowBytes / pixel;
  const uint32_t row = width * pixel;
  for (uint32_t y = 0; y < height; y += kTileRows) {
    for (uint32_t x = 0; x < width; x += tileColumns) {
      const uint32_t w = std::min(width - x, tileColumns), h = std::min(height - y, kTileRows);
      // What stands to the right of the tile, and below it.
      const uint32_t right = width - x - w, below = height - y - h;
      const bool isHalf = angle == Rotation::Angle::kHalf,
                 isRight = angle == Rotation::Angle::kRight;
      // The turned tile lies in the engine's memory, where the first pixel isn't the first.
      const uint32_t turnedWidth = pixel * (isHalf ? w : h), turnedHeight = isHalf ? h : w;
      // This is where the tile's first pixel lands: top right for a right turn, bottom right for a
      // half turn, bottom left for a left turn. Take a right turn of 64 by 32 pixels of 4 bytes:
      // turnedWidth is 128, start 124, pixelStep 128 and rowStep -4. The last pixel then lands at
      // 124 + 63 * 128 - 31 * 4 = 8064, the start of the last row.
      const uint32_t start = isRight  ? turnedWidth - pixel
                             : isHalf ? turnedWidth * h - pixel
                                      : turnedWidth * (w - 1);
      const uint32_t pixelStep = isRight ? turnedWidth : isHalf ? -pixel : -turnedWidth;
      const uint32_t rowStep = isRight ? -pixel : isHalf ? -turnedWidth : pixel;
      const uint32_t resultRow = pixel * (isHalf ? width : height);
      // The margins of the tile swap roles in the result. In a right turn, the x columns before
      // the tile become rows above it, and the rows below it become columns to its left.
      const uint32_t offset = isRight  ? x * resultRow + below * pixel
                              : isHalf ? below * resultRow + right * pixel
                                       : right * resultRow + y * pixel;
      Begin(kExtended);
      Word(1) = 0xB00;
      SetSource(source + (y * row + x * pixel), {w * pixel, h, 1, row, 0});
      // Each pixel is a row of this walk and each row of the tile a plane, so both steps can be
      // chosen freely.
      SetDestination({0, start}, {pixel, w, h, pixelStep, rowStep});
      Word(36) = Pair(1, pixel - 1);
      Word(37) = Pair(2, pixel - 1);
      Word(38) = kCopyAll;
      Begin(kBasic);
      Word(1) = 0x700;
      // Each tile uses the engine's memory from address 0, so it must be copied out before the
      // next one is turned.
      SetSource({}, {turnedWidth, turnedHeight, 1, turnedWidth, 0});
      SetDestination(destination + offset, {turnedWidth, turnedHeight, 1, resultRow, 0});
    }
  }
  return true;
}

// Takes consecutive job numbers from `job` on: two for a constant border, otherwise five, even if
// some sides have no border. The caller's own number doesn't change.
bool DescriptorWriter::Add(const Padding& padding, uint32_t job) {
  const uint32_t size = padding.elementSize;
  const uint32_t sourceRow = padding.sourcePitch * size;
  const uint32_t row = padding.destinationPitch * size;
  const uint32_t plane = row * padding.destinationRows;
  const uint32_t width = padding.width * size, left = padding.left * size;
  const uint32_t fullWidth = left + width + padding.right * size;
  const uint32_t fullHeight = padding.top + padding.height + padding.bottom;
  const Place all = padding.destination, picture = all + (padding.top * row + left);

  const auto copyPicture = [&](uint32_t control) {
    return Add(StridedCopy{control,
                           padding.source,
                           picture,
                           {width, padding.height, 1, sourceRow, padding.sourceRows * sourceRow},
                           {width, padding.height, 1, row, plane}},
               job++);
  };
  if (padding.mode == Padding::Mode::kConstant) {
    // The mask keeps higher bits of the value out of the product: for one byte, 0x1AB gives
    // 0xABABABAB.
    const uint32_t pattern = size == 1   ? (padding.value & 0xFF) * 0x01010101
                             : size == 2 ? (padding.value & 0xFFFF) * 0x00010001
                                         : padding.value;
    constexpr Walk kNothing{0, 0, 0, 0, 0};
    // The fill covers the picture's place too, so it has to come before the picture.
    return Add(StridedCopy{StridedCopy::kSlice | StridedCopy::kFill,
                           {},
                           all,
                           kNothing,
                           {fullWidth, fullHeight, 1, row, plane},
                           pattern},
               job++) &&
           copyPicture(StridedCopy::kSlice);
  }
  // The picture, then its outermost columns, then the rows that are now whole.
  const auto repeat = [&](uint32_t control, Place source, Place destination, const Walk& once,
                          uint32_t times, uint32_t step) {
    Walk from = once, to = once;
    // `from` keeps the plane stride of 0 from `once`, so the same line is read each time.
    from.planes = to.planes = times;
    to.planeStride = step;
    if (times == 0) {
      control |= StridedCopy::kSkip;
      for (Walk* walk : {&from, &to}) walk->bytes = walk->rows = walk->planes = 1;
    }
    return Add(StridedCopy{control, source, destination, from, to}, job++);
  };
  const Walk column{size, fullHeight, 1, row, 0}, wholeRow{fullWidth, 1, 1, 1, 0};
  const Place right = all + (left + width), below = all + (padding.top + padding.height) * row;
  // The columns span the full height, but above and below the picture they copy bytes that aren't
  // final yet. The whole rows come last and overwrite these, which also fills the corners. The &&
  // keeps this order and that of the job numbers. The last part isn't linked, as nothing follows
  // it.
  return copyPicture(StridedCopy::kLinked) &&
         repeat(StridedCopy::kLinked, all + left, all, column, padding.left, size) &&
         repeat(StridedCopy::kLinked, all + (left + width - size), right, column, padding.right,
                size) &&
         repeat(StridedCopy::kLinked, all + padding.top * row, all, wholeRow, padding.top, row) &&
         repeat(StridedCopy::kSlice, all + (padding.top + padding.height - 1) * row, below,
                wholeRow, padding.bottom, row);
}

bool DescriptorWriter::Add(const PreparedDescriptor& descriptor, uint32_t) {
  Begin(kExtended);
  std::ranges::copy(descriptor.words, &Word(0));
  // The copy has just overwritten word 0, so the code in its lowest byte is set afterwards.
  Word(0) = (descriptor.words[0] & ~0xFFu) | kExtended;
  return true;
}

}  // namespace quiren::edma::V3_0
