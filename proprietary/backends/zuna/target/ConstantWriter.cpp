/*
 * Checks whether a constant can be an operand, and lays out its elements as the accelerator reads
 * them. CanWriteConstant must come first: it turns away null data and dynamic shapes, which
 * WriteConstant doesn't check for itself. WriteConstant then clears the destination and copies row
 * by row from the dense source.
 */
#include "proprietary/backends/zuna/target/ConstantWriter.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Float16.h"

namespace quiren::zuna::V1_X {

bool CanWriteConstant(const qir::Constant& constant) {
  // Going by the base type lets the quantized forms of these types pass as well.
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

void WriteConstant(const qir::Constant& constant, const ci::TensorPitch& pitch,
                   uint8_t* destination, uint64_t size) {
  const qir::Dimensions dims = qir::NormalizeTo4D(constant.shape);
  const uint64_t width = dims[2], channels = dims[3];
  const uint64_t element = GetElementByteSize(constant.shape.type);
  const bool isFloat32 = constant.shape.type == qir::DataType::Float32;
  const auto* source = static_cast<const uint8_t*>(constant.data);
  // Positions count elements on both sides, but a Float32 takes 4 bytes in the source and is
  // written as a 16-bit half.
  const uint64_t sourceElement = isFloat32 ? 4 : element;
  const auto copy = [&](uint64_t from, uint64_t to, uint64_t count) {
    const uint8_t* begin = source + from * sourceElement;
    uint8_t* end = destination + to * element;
    if (isFloat32) {
      Float16::FromFloats(reinterpret_cast<const float*>(begin), reinterpret_cast<uint16_t*>(end),
                          count);
    } else {
      std::memcpy(end, begin, count * element);
    }
  };

  // The gaps that the pitch leaves between pixels and rows stay zero, as does whatever the loop
  // doesn't reach.
  std::memset(destination, 0, size);
  // As much as lies side by side on both sides goes at once.
  const bool hasWholeRows = pitch.c == channels;
  for (uint64_t n = 0; n < dims[0]; ++n) {
    for (uint64_t h = 0; h < dims[1]; ++h) {
      const uint64_t from = (n * dims[1] + h) * width * channels;
      const uint64_t to = (n * pitch.h + h) * pitch.w * pitch.c;
      // The last pixel needs only its channels, not a full pitch. With 3 pixels of 5 channels, a
      // `pitch.c` of 8 and 2-byte elements, the first row needs (2 * 8 + 5) * 2 = 42 bytes.
      if ((to + (width - 1) * pitch.c + channels) * element > size) return;
      if (hasWholeRows) {
        copy(from, to, width * channels);
      } else {
        for (uint64_t w = 0; w < width; ++w) copy(from + w * channels, to + w * pitch.c, channels);
      }
    }
  }
}

}  // namespace quiren::zuna::V1_X
