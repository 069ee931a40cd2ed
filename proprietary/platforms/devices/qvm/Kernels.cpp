#include "proprietary/platforms/devices/qvm/Kernels.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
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

// Returns an extent of `dims`. Axis 0 is the innermost one, as in the strides, and not the
// outermost one, as in `dims`.
static uint64_t GetExtent(const qir::Dimensions& dims, uint32_t axis) {
  return dims[dims.GetRank() - 1 - axis];
}

// A part of a tensor whose elements lie side by side in memory. It spans the innermost `axes` axes.
// For example, if a tensor of 2 x 3 x 8 elements only has padding between its two blocks of 3 x 8,
// `length` is 24 and `axes` is 2.
struct Run {
  uint64_t length = 1;  // elements
  uint32_t axes = 1;
};

// Returns the innermost axes that have no padding between their elements, neither in the source nor
// in the destination. So these elements can be copied at once.
static Run FindRun(const qir::Dimensions& dims, const uint32_t (&sourceStrides)[8],
                   const uint32_t (&destinationStrides)[8]) {
  Run run;
  if (dims.GetRank() != 0) run.length = GetExtent(dims, 0);
  while (run.axes < dims.GetRank() && sourceStrides[run.axes] == run.length &&
         destinationStrides[run.axes] == run.length) {
    run.length *= GetExtent(dims, run.axes++);
  }
  return run;
}

namespace {

// Copies a tensor to memory with another padding, by nested loops over its axes. The strides are
// distances in elements, from the innermost axis to the outermost one.
struct AxisCopier {
  // Copies the part of the tensor that the innermost `axes` axes span.
  void Copy(uint32_t axes, const uint8_t* source, uint8_t* destination) const {
    if (axes <= unpadded.axes) {  // the elements lie side by side, so copy them at once
      return Convert(conversion, elementSize, source, destination, unpadded.length);
    }
    const uint32_t outermost = axes - 1;
    const uint64_t extent = GetExtent(dims, outermost);
    for (uint64_t i = 0; i < extent; ++i) {
      Copy(outermost, source, destination);
      source += uint64_t{sourceStrides[outermost]} * GetInputElementSize(conversion, elementSize);
      destination +=
          uint64_t{destinationStrides[outermost]} * GetOutputElementSize(conversion, elementSize);
    }
  }

  const Conversion conversion;
  const uint32_t elementSize;
  const qir::Dimensions& dims;
  const uint32_t (&sourceStrides)[8];
  const uint32_t (&destinationStrides)[8];
  const Run unpadded;
};

}  // namespace

// Copies a tensor to memory with another padding, and converts its elements if `conversion` says
// so. The strides are distances in elements, from the innermost axis to the outermost one.
void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]) {
  // Without elements, there is nothing to copy. In a damaged file, the other extents can be so
  // large that the loops over them would never end.
  if (dims.GetNumElements64() == 0) return;

  // The inner axes that have no padding on either side are copied at once.
  const Run unpaddedAxes = FindRun(dims, sourceStrides, destinationStrides);
  const AxisCopier copier{conversion,    elementSize,        dims,
                          sourceStrides, destinationStrides, unpaddedAxes};
  copier.Copy(dims.GetRank(), source, destination);
}

// Returns how many elements a tensor spans in memory with these strides, padding between its
// elements included. Buffers must have at least this size.
//
// Also returns no less than the number of the tensor's elements. With the strides of a damaged
// file, billions of elements could lie in the same place, and Relayout would copy them for hours.
uint64_t CountSpannedElements(const qir::Dimensions& dims, const uint32_t (&strides)[8]) {
  const uint32_t rank = dims.GetRank();
  uint64_t reach = 1;
  for (uint32_t axis = 0; axis < rank; ++axis) {
    const uint64_t extent = GetExtent(dims, axis);
    if (extent == 0) return 0;
    // Relayout ignores the innermost stride: elements of the innermost axis always lie side by
    // side.
    const uint64_t stride = axis == 0 ? 1 : strides[axis];
    reach = llvm::SaturatingMultiplyAdd(extent - 1, stride, reach);
  }
  return std::max(reach, dims.GetNumElements64().value_or(~uint64_t{0}));
}

}  // namespace quiren::platforms::qvm
