#include "proprietary/platforms/devices/qvm/Kernels.h"

#include <llvm/Support/MathExtras.h>

#include <cstring>

#include "qir/Float16.h"

namespace quiren::platforms::qvm {

// Copies `count` elements, and converts them between half precision and 32-bit floats if
// `conversion` says so. `elementSize`, in bytes, only matters if there is no conversion.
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

// Copies a tensor to memory with another padding, and converts its elements if `conversion` says
// so. The strides are distances in elements, from the innermost axis to the outermost one.
void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]) {
  const uint32_t rank = dims.GetRank();
  // Here, axis 0 is the innermost one, as in the strides. In `dims` it is the last one.
  const auto extent = [&](uint32_t axis) -> uint64_t { return dims[rank - 1 - axis]; };

  // Where neither side has padding, several inner axes are one run of elements without gaps.
  uint64_t runLength = rank == 0 ? 1 : extent(0);
  uint32_t firstOuterAxis = 1;
  while (firstOuterAxis < rank && sourceStrides[firstOuterAxis] == runLength &&
         destinationStrides[firstOuterAxis] == runLength) {
    runLength *= extent(firstOuterAxis++);
  }
  uint64_t runCount = 1;
  for (uint32_t axis = firstOuterAxis; axis < rank; ++axis) runCount *= extent(axis);

  // Convert run after run. After each run, the position on the outer axes counts up like an
  // odometer, and the pointers move to that position.
  const uint32_t sourceSize = GetInputElementSize(conversion, elementSize);
  const uint32_t destinationSize = GetOutputElementSize(conversion, elementSize);
  uint32_t position[8] = {};
  for (uint64_t i = 0; i < runCount; ++i) {
    Convert(conversion, elementSize, source, destination, runLength);
    for (uint32_t axis = firstOuterAxis; axis < rank; ++axis) {
      source += uint64_t{sourceStrides[axis]} * sourceSize;
      destination += uint64_t{destinationStrides[axis]} * destinationSize;
      if (++position[axis] < extent(axis)) break;
      // This axis is at its end. Return to its start, and move one step on the next axis.
      source -= extent(axis) * sourceStrides[axis] * sourceSize;
      destination -= extent(axis) * destinationStrides[axis] * destinationSize;
      position[axis] = 0;
    }
  }
}

// Returns how many elements a tensor spans in memory with these strides, padding between its
// elements included. Buffers must have at least this size.
uint64_t GetReach(const qir::Dimensions& dims, const uint32_t (&strides)[8]) {
  const uint32_t rank = dims.GetRank();
  uint64_t reach = 1;
  for (uint32_t axis = 0; axis < rank; ++axis) {
    const uint32_t extent = dims[rank - 1 - axis];
    if (extent == 0) return 0;
    // Relayout ignores the innermost stride: elements of the innermost axis always lie side by
    // side.
    const uint64_t stride = axis == 0 ? 1 : strides[axis];
    reach = llvm::SaturatingMultiplyAdd(uint64_t{extent - 1}, stride, reach);
  }
  return reach;
}

}  // namespace quiren::platforms::qvm
