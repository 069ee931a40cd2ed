#pragma once

#include <cstdint>

#include "qir/Dimensions.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// Return the size in bytes of an element before (GetInputElementSize) and after a conversion
// (GetOutputElementSize). `size` is the size of an element that isn't converted.
constexpr uint32_t GetInputElementSize(Conversion conversion, uint32_t size) {
  return conversion == Conversion::kNone               ? size
         : conversion == Conversion::kFloat16ToFloat32 ? 2
                                                       : 4;
}
constexpr uint32_t GetOutputElementSize(Conversion conversion, uint32_t size) {
  return conversion == Conversion::kNone               ? size
         : conversion == Conversion::kFloat16ToFloat32 ? 4
                                                       : 2;
}

// Copies `count` elements that lie side by side, and converts them if `conversion` says so.
// `elementSize` only matters if there is no conversion.
void Convert(Conversion conversion, uint32_t elementSize, const uint8_t* source,
             uint8_t* destination, uint64_t count);

// Copies a tensor to memory with another padding, and converts its elements if `conversion` says
// so. `dims` begins with the outermost dimension. The strides begin with the innermost one, and are
// distances in elements. The first one is always taken as 1.
void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]);

// Returns how many elements a tensor spans in memory with these strides, from its first to its last
// element. Padding between them is counted, but not padding behind the last element.
uint64_t CountSpannedElements(const qir::Dimensions& dims, const uint32_t (&strides)[8]);

}  // namespace quiren::platforms::qvm
