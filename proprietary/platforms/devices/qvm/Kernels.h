#pragma once

#include <cstdint>

#include "qir/Dimensions.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

// These return the bytes of an element before and after a conversion. With Conversion::kNone that
// is `size`.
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

// Copies or converts `count` elements that lie side by side. `elementSize` only matters for a copy.
void Convert(Conversion conversion, uint32_t elementSize, const uint8_t* source,
             uint8_t* destination, uint64_t count);

// Copies or converts a tensor from one padded layout to another. `dims` begins with the outermost
// dimension, the strides begin with the innermost one and count elements.
void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]);

// Returns how many elements a padded layout takes in memory, from the first to the last one of the
// tensor. Padding behind the last one isn't counted.
uint64_t GetReach(const qir::Dimensions& dims, const uint32_t (&strides)[8]);

}  // namespace quiren::platforms::qvm
