#include "proprietary/backends/zuna/weights/ConstantWriter.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Float16.h"

namespace quiren::zuna {

// Returns whether a constant can be an operand of a command on ZUNA 1.5 to 2.1. If not, logs an
// error. ZUNA 3.0 has its own check, and allows further types.
bool CanWriteConstant(const qir::Constant& constant) {
  switch (qir::BaseType(constant.shape.type)) {
    case qir::DataType::Int8:
    case qir::DataType::UInt8:
    case qir::DataType::Int16:
    case qir::DataType::Float16:
    case qir::DataType::Float32:
      if (constant.data && !constant.shape.IsDynamic()) return true;
      break;
    default:
      break;
  }
  LogError("A constant of type {} can't be an operand", constant.shape.type);
  return false;
}

namespace {

bool IsFloat32(const Elements& elements) { return elements.type == qir::DataType::Float32; }

// Returns how many bytes an element has in the network's constant. For 32-bit floats, it is 4,
// although the accelerator's memory gets them in half precision.
uint64_t GetElementSizeInConstant(const Elements& elements) {
  return IsFloat32(elements) ? sizeof(float) : GetElementByteSize(elements.type);
}

// Returns how many bytes an element has in the accelerator's memory. For 32-bit floats,
// GetElementByteSize returns 2, since the accelerator stores them in half precision.
uint64_t GetElementSizeInMemory(const Elements& elements) {
  return GetElementByteSize(elements.type);
}

// Returns whether a constant with these extents has the data of all its elements.
bool HasAllElements(const qir::Dimensions& extents, const Elements& elements) {
  const std::optional<uint64_t> count = extents.GetNumElements64();
  return count && elements.bytes.size() >= *count * GetElementSizeInConstant(elements);
}

// Copies `count` elements to `target`, from element number `first` on. Converts 32-bit floats to
// half precision.
void CopyElements(const Elements& elements, uint64_t first, uint64_t count, uint8_t* target) {
  const uint8_t* source = elements.bytes.data() + first * GetElementSizeInConstant(elements);
  if (IsFloat32(elements)) {
    Float16::FromFloats(reinterpret_cast<const float*>(source), reinterpret_cast<uint16_t*>(target),
                        count);
  } else {
    std::memcpy(target, source, count * GetElementSizeInMemory(elements));
  }
}

// Copies a row of pixels to `target`, from element number `first` on. In the accelerator's memory,
// the pixels begin `pixelPitch` elements apart.
void CopyRow(const Elements& elements, uint64_t first, uint64_t width, uint64_t channels,
             uint64_t pixelPitch, uint8_t* target) {
  const bool hasGapsBetweenPixels = pixelPitch != channels;
  if (!hasGapsBetweenPixels) return CopyElements(elements, first, width * channels, target);

  const uint64_t bytesToNextPixel = pixelPitch * GetElementSizeInMemory(elements);
  for (uint64_t i = 0; i < width; ++i) {
    CopyElements(elements, first + i * channels, channels, target + i * bytesToNextPixel);
  }
}

}  // namespace

// Copies a constant to `destination`, which is `size` bytes of the accelerator's memory. `pitches`
// has the distances from one pixel, row and image to the next there, in elements. 32-bit floats
// become half-precision ones. Callers can't handle errors, so this function reports none: a
// constant without enough data becomes 0, and rows that don't fit are left out.
void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size) {
  using qir::Dimensions;
  std::memset(destination, 0, size);  // gaps between pixels, rows and images stay 0
  const Dimensions dims = qir::NormalizeTo4D(extents);
  if (!HasAllElements(dims, elements)) return;  // never read beyond the end of the data

  // In the accelerator's memory, there can be gaps between pixels, rows and images.
  const uint64_t width = dims[Dimensions::W], channels = dims[Dimensions::C];
  const uint64_t elementSize = GetElementSizeInMemory(elements);
  // A row ends with the channels of its last pixel, without the gap behind them.
  const uint64_t rowBytes = ((width - 1) * pitches.pixel + channels) * elementSize;
  const uint64_t bytesToNextRow = pitches.row * elementSize;
  const uint64_t bytesToNextImage = pitches.image * elementSize;

  // In the constant, there are no gaps between rows: each row begins where the previous one ends.
  uint64_t firstElementOfRow = 0;
  for (uint64_t n = 0; n < dims[Dimensions::N]; ++n) {
    for (uint64_t h = 0; h < dims[Dimensions::H]; ++h) {
      const uint64_t offset = n * bytesToNextImage + h * bytesToNextRow;
      const bool hasRoom = offset + rowBytes <= size;
      if (!hasRoom) return;  // never write beyond the end of `destination`
      CopyRow(elements, firstElementOfRow, width, channels, pitches.pixel, destination + offset);
      firstElementOfRow += width * channels;
    }
  }
}

}  // namespace quiren::zuna
