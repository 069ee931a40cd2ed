#pragma once

#include "proprietary/backends/zuna/weights/ConstantElements.h"
#include "qir/Tensor.h"

namespace quiren::zuna {

// Returns whether a constant can be an operand of a command on ZUNA 1.5 to 2.1. If not, logs an
// error.
bool CanWriteConstant(const qir::Constant& constant);

// The distance from one pixel, row or image to the next in the accelerator's memory, in elements.
struct ConstantPitches {
  uint64_t pixel = 0;
  uint64_t row = 0;
  uint64_t image = 0;
};

// Writes a constant to `destination` in the accelerator's layout, and converts 32-bit floats to
// half precision. `pitches` has the distances between pixels, rows and images in this layout. Gaps
// are filled with zeros. `destination` has `size` bytes, and rows that don't fit are left out. If
// `elements` has less data than `extents` require, all `size` bytes become 0.
void WriteConstant(const qir::Dimensions& extents, const Elements& elements,
                   const ConstantPitches& pitches, uint8_t* destination, uint64_t size);

}  // namespace quiren::zuna
