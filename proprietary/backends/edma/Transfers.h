#pragma once

#include <array>
#include <cstdint>
#include <variant>

#include "proprietary/backends/edma/PictureCopy.h"

// What EDMA 3.0 can be told to do, one record for each kind. A layer becomes one or several.

namespace quiren::edma::V3_0 {

// Where a transfer begins to read or to write.
struct Place {
  Place operator+(uint32_t bytes) const { return {object, offset + bytes}; }

  uint64_t object = 0;  // 0 for an address as it is
  uint32_t offset = 0;  // in bytes
};

// How one side of a transfer is walked: planes of rows of bytes.
struct Walk {
  uint32_t bytes = 0, rows = 1, planes = 1;
  uint32_t rowStride = 0, planeStride = 0;
};

// Copies bytes, or converts floats.
struct StridedCopy {
  // The descriptor's word 1: what happens to the bytes, and how it stands among its neighbours.
  enum Control : uint32_t {
    kCopy = 0,
    kFill = 1,  // writes the pattern over and over
    kFloat16ToFloat32 = 2,
    kFloat32ToFloat16 = 3,
    kSlice = 0x100,
    kLinked = 0x300,
    kSkip = 0xC00,  // beside one of the two: does nothing
  };

  uint32_t control;
  Place source, destination;
  Walk from, to;
  uint32_t pattern = 0;
};

// Changes the number of bytes in each pixel.
struct ChannelChange {
  enum class Kind : uint8_t {
    kThreeToFour,
    kOneToFour,  // the others come from a plane of half as many rows
    kFourToThree,
  };

  Kind kind;
  Place source, destination;
  Place secondPlane;  // for kOneToFour
  Walk from, to;
};

// Turns every block of pixels into one pixel, or back.
struct BlockTransfer {
  enum class Kind : uint8_t {
    kDepthToSpace,
    kSpaceToDepth,
    kRowByRow,  // depth to space in blocks of any size, with a descriptor for each row
  };

  Kind kind;
  Place source, destination;
  uint32_t rows, columns, channels;  // of what is read
  uint32_t elementSize;
  uint32_t blockSize;
};

// Waits for another engine, or wakes one.
struct SemaphoreTransfer {
  enum class Kind : uint8_t { kWait, kWake };

  Kind kind;
  uint32_t id;
};

// A vertical strip of a picture on its way into a compressed frame, or out of one.
struct FrameStrip {
  enum class Direction : uint8_t { kDecompress, kCompress };
  static constexpr uint32_t kPixelSize = 4;  // in bytes

  Direction direction;
  Place source, destination;
  uint32_t frameWidth, frameHeight;
  uint32_t lineWidth;  // of the picture's rows, in pixels
  uint32_t x, y;       // in the frame
  uint32_t width, height;
};

// Packed samples of a camera's sensor to pixels of four 16-bit samples, or back. The rows of the
// sensor come in pairs.
struct BayerTransfer {
  enum class Direction : uint8_t { kFromSensor, kToSensor };
  struct Side {
    uint32_t bits;  // of a sample
    uint32_t width, height;
    uint32_t rowStride, planeStride;  // in bytes
  };

  Direction direction;
  Place source, destination;
  Side from, to;
};

// The transfers that follow are for whole pictures. No layer leads to them yet.

struct DataCopy {
  Place source, destination;
  uint32_t size;
};

// From two bytes a pixel to four.
struct ColourConversion {
  Place source, destination;
  Walk from, to;
};

// Spreads each pair of rows over twice as many bytes.
struct BlockCopy {
  Place source, destination;
  uint32_t width, height;  // in bytes, and in rows
};

// By way of the engine's own memory, tile by tile.
struct Rotation {
  enum class Angle : uint8_t { kRight, kHalf, kLeft };  // a quarter turn, half a turn

  Angle angle;
  Place source, destination;
  uint32_t width, height;
  uint32_t pixelSize;  // two or four bytes
};

// Puts a border around a picture: of one value, or of its outermost pixels.
struct Padding {
  enum class Mode : uint8_t { kConstant, kEdge };

  Mode mode;
  Place source, destination;
  uint32_t elementSize;
  uint32_t width, height;
  uint32_t left, right, top, bottom;
  uint32_t sourcePitch, sourceRows;  // with what lies behind rows and pictures, in elements
  uint32_t destinationPitch, destinationRows;
  uint32_t value;  // of the border
};

// A descriptor that somebody else has filled in.
struct PreparedDescriptor {
  std::array<uint32_t, 64> words;
};

using Transfer = std::variant<StridedCopy, ChannelChange, BlockTransfer, SemaphoreTransfer,
                              FrameStrip, BayerTransfer, DataCopy, ColourConversion, BlockCopy,
                              Rotation, Padding, PreparedDescriptor>;

}  // namespace quiren::edma::V3_0
