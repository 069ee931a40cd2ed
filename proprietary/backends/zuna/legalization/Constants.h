#pragma once

#include <array>

#include "qir/Context.h"

// Functions that copy constants, with other extents or in another order.

namespace quiren::zuna {

// The distances between neighbours along each of four axes, in elements. A stride of 0 repeats an
// element, and a negative one reads backwards.
using Strides = std::array<ptrdiff_t, 4>;
// Returns the strides of a constant with these four extents.
Strides GetStrides(const qir::Dimensions& dims);

// Some elements of a constant, for example every second row: the index of the first of them, and
// the strides from there to the others.
struct StridedView {
  ptrdiff_t first = 0;
  Strides strides = {};
};

// Returns a filter of type `result` with the elements of `source` that `view` selects. `zerosAtEnd`
// says how many rows and columns of zeros follow them.
qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const StridedView& view,
                          const NNSize& zerosAtEnd = {});

// Returns the constant with `length` elements along its last axis, which must have fewer. The new
// elements are zeros. If there is a scale for each of these elements, the new ones get the last
// scale and zero point. Returns nullptr if the constant has no data.
qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length);

// Returns the constant, which must have data, with the extents of `result`. It is repeated along
// the axes where it has a single element. Returns nullptr if `result` has a dynamic extent, or more
// than four axes.
qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source);

}  // namespace quiren::zuna
