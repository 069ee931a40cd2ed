#pragma once

#include <cstdint>

#include "qir/Dimensions.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::platforms::qvm {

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

// Copies or converts elements that lie side by side.
void Convert(Conversion conversion, uint32_t elementSize, const uint8_t* source,
             uint8_t* destination, uint64_t count);

// The same from one padded layout to another. `dims` are outermost first, strides innermost first.
void Relayout(Conversion conversion, uint32_t elementSize, const qir::Dimensions& dims,
              const uint8_t* source, const uint32_t (&sourceStrides)[8], uint8_t* destination,
              const uint32_t (&destinationStrides)[8]);

// The number of elements from the first to the last that the layout reaches.
uint64_t GetReach(const qir::Dimensions& dims, const uint32_t (&strides)[8]);

}  // namespace quiren::platforms::qvm
