#include "proprietary/backends/zuna/weights/ConstantWriter.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "qir/Float16.h"

namespace quiren::zuna {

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

void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size) {
  std::memset(destination, 0, size);
  const qir::Dimensions dims = qir::NormalizeTo4D(extents);
  const uint64_t width = dims[2], channels = dims[3];
  const uint64_t elementSize = GetElementByteSize(elements.type);
  const bool isFloat32 = elements.type == qir::DataType::Float32;
  const uint64_t sourceElementSize = isFloat32 ? sizeof(float) : elementSize;
  if (elements.bytes.size() < dims.GetNumElements64().value_or(UINT64_MAX) * sourceElementSize) {
    return;
  }
  // Copies `count` elements. `from` and `to` count elements, too.
  const auto copy = [&](uint64_t from, uint64_t to, uint64_t count) {
    const uint8_t* source = elements.bytes.data() + from * sourceElementSize;
    uint8_t* target = destination + to * elementSize;
    if (isFloat32) {
      Float16::FromFloats(reinterpret_cast<const float*>(source),
                          reinterpret_cast<uint16_t*>(target), count);
    } else {
      std::memcpy(target, source, count * elementSize);
    }
  };

  // A row without gaps between its pixels can be copied at once.
  const bool hasWholeRows = pitches.pixel == channels;
  for (uint64_t n = 0; n < dims[0]; ++n) {
    for (uint64_t h = 0; h < dims[1]; ++h) {
      const uint64_t from = (n * dims[1] + h) * width * channels;
      const uint64_t to = n * pitches.picture + h * pitches.row;
      if ((to + (width - 1) * pitches.pixel + channels) * elementSize > size) return;
      if (hasWholeRows) {
        copy(from, to, width * channels);
      } else {
        for (uint64_t w = 0; w < width; ++w) {
          copy(from + w * channels, to + w * pitches.pixel, channels);
        }
      }
    }
  }
}

}  // namespace quiren::zuna
