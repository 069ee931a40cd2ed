#pragma once

#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/Tensor.h"

namespace quiren::zuna {

// An ERROR line, and false, for a type that the accelerator doesn't read.
bool CanWriteConstant(const qir::Constant& constant);

// From one to the next, in elements.
struct ConstantPitches {
  uint64_t pixel = 0;
  uint64_t row = 0;
  uint64_t picture = 0;
};

// In the accelerator's layout: with this room between pixels, rows and pictures, and floats as
// halves. Writes every byte, and none behind `size`.
void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size);

}  // namespace quiren::zuna
