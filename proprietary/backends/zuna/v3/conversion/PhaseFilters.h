#pragma once

#include "qir/Parameters.h"
#include "qir/Shape.h"

// Filters of transposed convolutions.
//
// A transposed convolution with stride 2, for example, computes 2 x 2 pixels for each pixel of the
// input. Each of these four pixels, the phases, depends on other taps of the filter. So the pixels
// of one phase are the result of a plain convolution that has only these taps. ZUNA 3.0 computes
// all phases in one plain convolution with four times as many outputs, whose filter is made here.

namespace quiren::zuna::V3_0 {

// Returns the shape of the new filter. With O outputs and I inputs, [O, H, W, I] becomes
// [phases * O, ceil(H / stride.height), ceil(W / stride.width), I].
qir::Shape GetPhaseFilterShape(const qir::Shape& filter, NNSize stride);

// Writes the new filter to `destination`. Its outputs for the phase (row, column) begin at output
// (row * stride.width + column) * O.
void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination);

}  // namespace quiren::zuna::V3_0
