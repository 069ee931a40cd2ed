#include "proprietary/platforms/devices/qvm/Kernels.h"

#include <llvm/Support/MathExtras.h>

#include <cstring>

#include "qir/Float16.h"

namespace quiren::platforms::qvm {

void Convert(Conversion conversion, uint32_t elementSize, const uint8_t* source,
             uint8_t* destination, uint64_t count) {
  switch (conversion) {
    case Conversion::kFloat32ToFloat16:
      return Float16::FromFloats(reinterpret_cast<const float*>(source),
                                 reinterpret_cast<uint16_t*>(destination), count);
    case Conversion::kFloat16ToFloat32:
      return Float16::ToFloats(reinterpret_cast<const uint16_t*>(source),
                               reinterpret_cast<float*>(destination), count);
    case Conversion::kNone:
      std::memmove(destination, source, count * elementSize);
  }
}

void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]) {
  const uint32_t rank = dims.GetRank();
  const auto extent = [&](uint32_t axis) -> uint64_t { return dims[rank - 1 - axis]; };
  // Axes without padding between them make one run.
  uint64_t run = rank == 0 ? 1 : extent(0);
  uint32_t outer = 1;
  while (outer < rank && sourceStrides[outer] == run && destinationStrides[outer] == run) {
    run *= extent(outer++);
  }
  uint64_t runs = 1;
  for (uint32_t axis = outer; axis < rank; ++axis) runs *= extent(axis);

  const uint32_t sourceSize = GetInputElementSize(conversion, elementSize);
  const uint32_t destinationSize = GetOutputElementSize(conversion, elementSize);
  uint32_t position[8] = {};
  for (uint64_t i = 0; i < runs; ++i) {
    Convert(conversion, elementSize, source, destination, run);
    for (uint32_t axis = outer; axis < rank; ++axis) {
      source += uint64_t{sourceStrides[axis]} * sourceSize;
      destination += uint64_t{destinationStrides[axis]} * destinationSize;
      if (++position[axis] < extent(axis)) break;
      source -= extent(axis) * sourceStrides[axis] * sourceSize;
      destination -= extent(axis) * destinationStrides[axis] * destinationSize;
      position[axis] = 0;
    }
  }
}

uint64_t GetReach(const qir::Dimensions& dims, const uint32_t (&strides)[8]) {
  const uint32_t rank = dims.GetRank();
  uint64_t reach = 1;
  for (uint32_t axis = 0; axis < rank; ++axis) {
    const uint32_t extent = dims[rank - 1 - axis];
    if (extent == 0) return 0;
    // Innermost elements lie side by side, whatever the stride says.
    const uint64_t stride = axis == 0 ? 1 : strides[axis];
    reach = llvm::SaturatingMultiplyAdd(uint64_t{extent - 1}, stride, reach);
  }
  return reach;
}

}  // namespace quiren::platforms::qvm
