#pragma once

#include "qir/Parameters.h"
#include "qir/Shape.h"

// A transposed convolution moves its window by a part of a pixel. Outputs that meet the window at
// the same place, a phase, are a plain convolution with some of the taps. All phases together are
// one convolution, with as many times more outputs, whose filter is made here.

namespace quiren::zuna::V3_0 {

// [O, H, W, I] becomes [phases * O, ceil(H / stride), ceil(W / stride), I].
qir::Shape GetPhaseFilterShape(const qir::Shape& filter, NNSize stride);

// Writes the whole filter of that shape. Outputs of phase (row, column) begin at
// (row * stride.width + column) * O.
void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination);

}  // namespace quiren::zuna::V3_0
