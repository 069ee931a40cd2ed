#pragma once

#include "qir/Parameters.h"
#include "qir/Shape.h"

// Rewrites the filters of transposed convolutions.
//
// A transposed convolution with stride 2, for example, computes 2 x 2 pixels for each pixel of the
// input. The positions in this square are its four phases. Each phase depends on other taps of the
// filter, so its pixels are the result of a plain convolution with only these taps. ZUNA 3.0
// computes all phases in one plain convolution, which has four times as many outputs. The functions
// here create the filter for it.

namespace quiren::zuna::V3_0 {

// Returns the filter shape of the plain convolution that replaces a transposed one. `filter` is the
// filter shape of the transposed convolution. With O outputs and I inputs, [O, H, W, I] becomes
// [phases * O, ceil(H / stride.height), ceil(W / stride.width), I].
qir::Shape GetPhaseFilterShape(const qir::Shape& filter, NNSize stride);

// Writes the filter of the plain convolution that replaces a transposed one. `filter` and `weights`
// are the shape and the contents of the transposed convolution's filter. For each input pixel, the
// transposed convolution computes a block of stride.height x stride.width pixels. `destination`
// gets a smaller filter for each pixel of this block, row by row.
void WritePhaseFilters(const qir::Shape& filter, const uint8_t* weights, NNSize stride,
                       uint8_t* destination);

}  // namespace quiren::zuna::V3_0
