#include "proprietary/backends/zuna/weights/ConstantWriter.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Float16.h"

namespace quiren::zuna {

// Returns whether a constant can be an operand of a command, that is, whether WriteConstant can
// bring it into the accelerator's memory. If not, logs an error.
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

// Returns how many bytes an element of the constant has before it is written.
uint64_t GetElementSizeInConstant(const Elements& elements) {
  return IsFloat32(elements) ? sizeof(float) : GetElementByteSize(elements.type);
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
    std::memcpy(target, source, count * GetElementByteSize(elements.type));
  }
}

// Copies a row of pixels to `target`, from element number `first` on. In the accelerator's memory,
// the pixels begin `pixelPitch` elements apart.
void CopyRow(const Elements& elements, uint64_t first, uint64_t width, uint64_t channels,
             uint64_t pixelPitch, uint8_t* target) {
  const bool hasGapsBetweenPixels = pixelPitch != channels;
  if (!hasGapsBetweenPixels) return CopyElements(elements, first, width * channels, target);

  const uint64_t bytesToNextPixel = pixelPitch * GetElementByteSize(elements.type);
  for (uint64_t i = 0; i < width; ++i) {
    CopyElements(elements, first + i * channels, channels, target + i * bytesToNextPixel);
  }
}

}  // namespace

// Copies a constant to `destination`, which is `size` bytes of the accelerator's memory. `pitches`
// has the distances from one pixel, row and image to the next there, in elements. 32-bit floats
// become half-precision ones.
void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size) {
  using qir::Dimensions;
  std::memset(destination, 0, size);  // gaps between pixels, rows and images stay 0
  const Dimensions dims = qir::NormalizeTo4D(extents);
  if (!HasAllElements(dims, elements)) return;

  const uint64_t batch = dims[Dimensions::N], height = dims[Dimensions::H];
  const uint64_t width = dims[Dimensions::W], channels = dims[Dimensions::C];
  const uint64_t elementSize = GetElementByteSize(elements.type);  // in the accelerator's memory
  const uint64_t lastPixel = (width - 1) * pitches.pixel;          // where it begins in its row
  const uint64_t rowSize = (lastPixel + channels) * elementSize;
  for (uint64_t n = 0; n < batch; ++n) {
    for (uint64_t h = 0; h < height; ++h) {
      const uint64_t firstElement = (n * height + h) * width * channels;  // of the row
      const uint64_t offset = (n * pitches.image + h * pitches.row) * elementSize;
      if (offset + rowSize > size) return;  // there is no room for the row
      CopyRow(elements, firstElement, width, channels, pitches.pixel, destination + offset);
    }
  }
}

}  // namespace quiren::zuna
