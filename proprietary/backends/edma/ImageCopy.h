#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qir/Layers.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::edma {

// What happens to the elements while they are copied.
enum class Conversion : uint8_t { kNone, kFloat16ToFloat32, kFloat32ToFloat16 };

// A copy of images from one memory layout to another. Both generations of the copy engine start
// from this description.
struct ImageCopy {
  // How the source or the destination lies in memory.
  struct Side {
    // Return the distance in bytes from one pixel, row or image to the next.
    uint32_t GetPixelStride() const { return pitch.c * elementSize; }
    uint32_t GetRowStride() const { return pitch.w * GetPixelStride(); }
    uint32_t GetImageStride() const { return pitch.h * GetRowStride(); }
    // Returns the distance in bytes from the start of an image to one of its elements.
    uint32_t GetOffset(uint32_t row, uint32_t column, uint32_t channel) const {
      return row * GetRowStride() + column * GetPixelStride() + channel * elementSize;
    }

    qir::Pitch pitch;      // the extents with padding, in elements
    uint32_t elementSize;  // in bytes
  };

  // Returns the copy that a CastLayer or a RelayoutLayer asks for. Logs an error and returns
  // std::nullopt if the engine can't do it.
  static std::optional<ImageCopy> Make(const qir::Layer& layer);

  // Returns the number of rows of all `images` together, or std::nullopt if there is padding
  // between the images. Without such padding, the rows can be copied like those of a single image.
  std::optional<uint32_t> CountEvenlySpacedRows() const;

  Conversion conversion = Conversion::kNone;
  // If the batch is dynamic, `images` is 1, and the device adapts the transfers to the batch.
  bool hasDynamicBatch = false;
  uint32_t images, rows, columns, channels;
  Side source, destination;
};

// A part of a copy that is small enough for one descriptor: a block of channels, columns and rows.
struct PlainTransfer {
  bool operator==(const PlainTransfer&) const = default;

  uint32_t channels, columns, rows;
  // The distance from one copied row to the next. If it is 2, for example, every second row is
  // copied, and another transfer copies the rows between them.
  uint32_t rowStep = 1;
  uint32_t sourceOffset = 0, destinationOffset = 0;  // in bytes, from where the objects begin
};

// The order in which a transfer reads its source, or writes its destination: row by row, and plane
// by plane.
struct Walk {
  uint32_t bytes = 0, rows = 1, planes = 1;  // bytes of a row, rows of a plane
  uint32_t rowStride = 0, planeStride = 0;   // from one row or plane to the next, in bytes
};

// Returns the order in which a transfer goes through `side`, the source or the destination of
// `copy`. The rows of all images form a single plane, so they must be evenly spaced.
Walk WalkAsOnePlane(const ImageCopy& copy, const ImageCopy::Side& side);

// Returns the order in which a transfer goes through a part of `side`, the source or the
// destination of a copy. There can be padding between pixels. So each pixel becomes a row of the
// Walk, and each row of pixels becomes a plane.
Walk WalkThroughPart(const PlainTransfer& part, const ImageCopy::Side& side);

// The largest extent that fits into a descriptor, for both generations of the copy engine.
inline constexpr uint32_t kMaxCount = 0xFFFF;

// Splits a copy into parts that fit descriptors. Usually one part is enough. With a dynamic batch,
// the parts are so small that the device can later let them copy the rows of a whole batch.
std::vector<PlainTransfer> SplitIntoPlainTransfers(const ImageCopy& copy);

// Adds the input and the output of a relayout, with their padding, to `objects`.
void DeclareOperands(const qir::RelayoutLayer& layer, const ImageCopy& copy,
                     dla::ObjectDeclTable& objects);

// Adds a constant of `size` zeros to `objects` and returns its id. Some transfers have to read a
// second plane, for which a layer has no data. They read these zeros instead.
uint64_t DeclareZeros(qir::Context& context, uint32_t size, dla::ObjectDeclTable& objects);

}  // namespace quiren::edma
