#pragma once

#include <array>
#include <cstdint>
#include <variant>

#include "proprietary/backends/edma/ImageCopy.h"

// The transfers that EDMA 3.0 can carry out. A layer normally becomes one or several of them, and
// DescriptorWriter turns each one into descriptors.

namespace quiren::edma::V3_0 {

// Where a transfer begins to read or to write.
struct Place {
  Place operator+(uint32_t bytes) const { return {object, offset + bytes}; }

  uint64_t object = 0;  // the id of an object, or 0 if `offset` is an address
  uint32_t offset = 0;  // in bytes from the start of the object
};

// An image, or a part of one, that a transfer reads or writes pixel by pixel.
struct PixelGrid {
  uint32_t pixelSize;               // the bytes of each pixel that are read or written
  uint32_t columns, rows;           // in pixels
  uint32_t pixelStride, rowStride;  // from one pixel or row to the next, in bytes
};

// Returns the order in which a transfer goes through the pixels. The engine only knows rows and
// planes: it takes each pixel for a row, and each row of pixels for a plane.
inline Walk WalkThroughPixels(const PixelGrid& grid) {
  return {.bytes = grid.pixelSize,
          .rows = grid.columns,
          .planes = grid.rows,
          .rowStride = grid.pixelStride,
          .planeStride = grid.rowStride};
}

// Copies bytes, converts floats, or fills memory with a pattern.
struct StridedCopy {
  // Word 1 of the descriptor. kFill can be combined with kSlice.
  enum Control : uint32_t {
    kCopy = 0,
    kFill = 1,  // ignores the source and writes `pattern` over and over
    kFloat16ToFloat32 = 2,
    kFloat32ToFloat16 = 3,
    kSlice = 0x100,   // for slices, stores and borders
    kLinked = 0x300,  // like kSlice, but the next descriptor belongs to the same operation
    kSkip = 0xC00,    // added to kSlice or kLinked: the descriptor does nothing
  };

  uint32_t control;  // see Control
  Place source, destination;
  Walk sourceWalk, destinationWalk;
  uint32_t pattern = 0;
};

// Changes the number of channels of an 8-bit image.
struct ChannelChange {
  enum class Kind : uint8_t {
    kThreeToFour,
    kOneToFour,  // also reads `secondPlane`, which has half as many rows
    kFourToThree,
  };

  Kind kind;
  Place source, destination;
  Place secondPlane;  // only for kOneToFour
  Walk sourceWalk, destinationWalk;
};

// Turns each square of pixels into one pixel with more channels, or each pixel into a square.
struct BlockTransfer {
  enum class Kind : uint8_t {
    kDepthToSpace,
    kSpaceToDepth,
    // Depth to space that makes pixels with a single channel. Only this kind can have squares of
    // more than 2 x 2 pixels. It takes a descriptor for each row of the source.
    kRowByRow,
  };

  Kind kind;
  Place source, destination;
  uint32_t rows, columns, channels;  // of the source
  uint32_t elementSize;              // in bytes
  uint32_t blockSize;                // the width and height of a square, in pixels
};

// Waits for another engine of the chip, or wakes one, with a hardware semaphore.
struct SemaphoreTransfer {
  enum class Kind : uint8_t { kWait, kWake };

  Kind kind;
  uint32_t id;
};

// Compresses an image into a frame, or decompresses it from a frame. A frame holds compressed
// pixels, and can be larger than the image. The engine can only do a vertical strip of limited
// width at once.
struct FrameTransfer {
  enum class Direction : uint8_t { kDecompress, kCompress };
  static constexpr uint32_t kPixelSize = 4;  // in bytes

  Direction direction;
  Place source, destination;
  // All numbers below are in pixels.
  uint32_t frameWidth, frameHeight;
  uint32_t x, y, width, height;  // of the image, or a strip of it, in the frame
  uint32_t rowStride;            // of the uncompressed image, from one row to the next
};

// Converts the raw image of a camera's sensor to pixels of four 16-bit channels, or back. The
// sensor has 10 or 12 bits for each sample. Two samples of one row and two of the next make a
// pixel.
struct BayerTransfer {
  enum class Direction : uint8_t { kFromSensor, kToSensor };
  // The part of an image that is converted.
  struct Part {
    Place begin;
    uint32_t bitsPerSample;
    uint32_t rowSize, rows;           // a row's size is in bytes
    uint32_t rowStride, planeStride;  // in bytes
  };

  Direction direction;
  Part sensor, pixels;
};

// No layer uses the transfers below yet.

struct DataCopy {
  Place source, destination;
  uint32_t size;  // in bytes
};

// Converts pixels of two bytes to pixels of four bytes in another colour space.
struct ColourConversion {
  Place source, destination;
  Walk sourceWalk, destinationWalk;
};

// Copies an image to a destination whose rows are twice as long. How the engine fills the longer
// rows isn't known, only which values it needs in the descriptor.
struct BlockCopy {
  Place source, destination;
  uint32_t width, height;  // of the source, in bytes and in rows
};

// Rotates an image tile by tile. Each tile is turned in the engine's own memory.
struct Rotation {
  enum class Angle : uint8_t { kRight, kHalf, kLeft };  // by 90, 180 and 270 degrees

  Angle angle;
  Place source, destination;
  uint32_t width, height;  // of the source, in pixels
  uint32_t pixelSize;      // 2 or 4 bytes
};

// Copies an image and puts a border around it, either of a constant value or of copies of the
// image's outermost pixels.
struct BorderedCopy {
  enum class Mode : uint8_t { kConstant, kEdge };

  Mode mode;
  Place source, destination;
  uint32_t elementSize;               // in bytes
  uint32_t width, height;             // of the image without its border, in elements and rows
  uint32_t left, right, top, bottom;  // the border, in elements and rows
  // Distances in memory. In the source, a row begins `sourcePitch` elements after the one before,
  // and an image `sourceRows` rows after the one before. The destination has its own distances.
  uint32_t sourcePitch, sourceRows;
  uint32_t destinationPitch, destinationRows;
  uint32_t value;  // of a constant border
};

// A finished descriptor. DescriptorWriter copies all words as they are, except for the lowest byte
// of word 0. This byte gets the code that marks a descriptor of 64 words.
struct PreparedDescriptor {
  std::array<uint32_t, 64> words;
};

using Transfer = std::variant<StridedCopy, ChannelChange, BlockTransfer, SemaphoreTransfer,
                              FrameTransfer, BayerTransfer, DataCopy, ColourConversion, BlockCopy,
                              Rotation, BorderedCopy, PreparedDescriptor>;

}  // namespace quiren::edma::V3_0
