#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qir/Layers.h"
#include "qir/serialization/ObjectDeclTable.h"

namespace quiren::edma {

// What happens to the elements on their way.
enum class Conversion : uint8_t { kNone, kFloat16ToFloat32, kFloat32ToFloat16 };

// Pictures that go from one layout to another, whichever generation moves them.
struct PictureCopy {
  struct Side {
    // In bytes.
    uint32_t GetPixelStride() const { return pitch.c * elementSize; }
    uint32_t GetRowStride() const { return pitch.w * GetPixelStride(); }
    uint32_t GetPictureStride() const { return pitch.h * GetRowStride(); }

    qir::Pitch pitch;
    uint32_t elementSize;
  };

  // The copy that a cast or a relayout stands for. Nothing, and an ERROR line, when the engine
  // can't do it.
  static std::optional<PictureCopy> Make(const qir::Layer& layer);

  // All rows of all pictures when they lie equally far apart, so that one descriptor can walk
  // them; else nothing.
  std::optional<uint32_t> GetEvenRows() const;

  Conversion conversion = Conversion::kNone;
  bool openBatch = false;  // counts as one picture until the device knows it
  uint32_t pictures, rows, columns, channels;
  Side source, destination;
};

// A part of a copy that fits a plain descriptor: some channels of some columns of some rows.
struct PlainTransfer {
  bool operator==(const PlainTransfer&) const = default;

  uint32_t channels, columns, rows;
  uint32_t sourceOffset = 0, destinationOffset = 0;  // in bytes, from where the objects begin
};

// The largest count that a field of a descriptor holds.
inline constexpr uint32_t kMaxCount = 0xFFFF;

// Usually one. With an open batch each transfer has all rows of one picture, for the device to
// multiply.
std::vector<PlainTransfer> SplitIntoPlainTransfers(const PictureCopy& copy);

// Declares what a relayout reads and writes, with its padding.
void DeclareOperands(const qir::RelayoutLayer& layer, const PictureCopy& copy,
                     dla::ObjectDeclTable& objects);

// Declares zeros for a second source plane. Answers the id of the object.
uint64_t DeclareZeros(qir::Context& context, uint32_t size, dla::ObjectDeclTable& objects);

}  // namespace quiren::edma
