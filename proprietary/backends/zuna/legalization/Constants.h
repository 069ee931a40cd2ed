#pragma once

#include <array>

#include "qir/Context.h"

// Functions that copy constants, with other extents or in another order.

namespace quiren::zuna {

// Says which elements of a constant to copy. The element at position (i, j, k, l) of the copy comes
// from this index of the source: first + i * steps[0] + j * steps[1] + k * steps[2] + l * steps[3].
struct ElementWalk {
  ptrdiff_t first = 0;
  std::array<ptrdiff_t, 4> steps = {};
};
// Returns the walk that copies every element in order. `dims` has four extents.
ElementWalk WalkAll(const qir::Dimensions& dims);

// Returns a filter of type `result` that holds the elements of `source` that `walk` selects.
// `border` says how many rows and columns on each side are filled with zeros instead.
qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border = {});

// Returns the constant with `length` elements along its last axis, which must have fewer. The new
// elements are zeros. If there is a scale for each of these elements, the new ones get the last
// scale. Returns nullptr if the constant has no data.
qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length);

// Returns the constant with the extents of `result`. It is repeated along the axes where it has a
// single element. Returns nullptr if `result` has a dynamic extent, or more than four axes.
qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source);

}  // namespace quiren::zuna
