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
uint64_t GetSourceElementSize(const Elements& elements) {
  return IsFloat32(elements) ? sizeof(float) : GetElementByteSize(elements.type);
}

// Copies `count` elements to `target`, from element number `first` on. Converts 32-bit floats to
// half precision.
void CopyElements(const Elements& elements, uint64_t first, uint64_t count, uint8_t* target) {
  const uint8_t* source = elements.bytes.data() + first * GetSourceElementSize(elements);
  if (IsFloat32(elements)) {
    Float16::FromFloats(reinterpret_cast<const float*>(source), reinterpret_cast<uint16_t*>(target),
                        count);
  } else {
    std::memcpy(target, source, count * GetElementByteSize(elements.type));
  }
}

}  // namespace

// Copies a constant into the accelerator's memory, where there can be gaps between its pixels, rows
// and images, as `pitches` says. 32-bit floats are converted to half precision, since the
// accelerator doesn't read them. `size` is the number of bytes at `destination`.
void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size) {
  using qir::Dimensions;
  std::memset(destination, 0, size);

  const Dimensions dims = qir::NormalizeTo4D(extents);
  const uint64_t height = dims[Dimensions::H], width = dims[Dimensions::W],
                 channels = dims[Dimensions::C];

  const uint64_t numElements = dims.GetNumElements64().value_or(UINT64_MAX);
  if (elements.bytes.size() < numElements * GetSourceElementSize(elements)) {
    return;  // the constant has less data than its extents need
  }

  // All positions and pitches are counted in elements.
  const uint64_t elementSize = GetElementByteSize(elements.type);  // in the accelerator's memory
  const bool hasGapsBetweenPixels = pitches.pixel != channels;
  for (uint64_t n = 0; n < dims[Dimensions::N]; ++n) {
    for (uint64_t h = 0; h < height; ++h) {
      // Element `from` of the constant is the first one of the row. In the accelerator's memory, it
      // has the position `to`.
      const uint64_t from = (n * height + h) * width * channels;
      const uint64_t to = n * pitches.image + h * pitches.row;
      const uint64_t endOfRow = to + (width - 1) * pitches.pixel + channels;
      if (endOfRow * elementSize > size) return;  // there is no room for the row

      uint8_t* row = destination + to * elementSize;
      if (!hasGapsBetweenPixels) {
        CopyElements(elements, from, width * channels, row);
        continue;
      }

      // With gaps, each pixel must be copied by itself.
      for (uint64_t w = 0; w < width; ++w) {
        uint8_t* pixel = row + w * pitches.pixel * elementSize;
        CopyElements(elements, from + w * channels, channels, pixel);
      }
    }
  }
}

}  // namespace quiren::zuna
