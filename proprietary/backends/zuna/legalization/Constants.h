#pragma once

#include <array>

#include "qir/Context.h"

namespace quiren::zuna {

// Which elements of a constant a copy takes: position (i, j, k, l) the one at
// first + i * steps[0] + j * steps[1] + k * steps[2] + l * steps[3].
struct ElementWalk {
  ptrdiff_t first = 0;
  std::array<ptrdiff_t, 4> steps = {};
};
// Every element, in order.
ElementWalk WalkAll(const qir::Dimensions& dims);

// A filter of this shape. Its outermost rows and columns, as many as `border` says, stand for 0.
qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border = {});

// The same with longer rows: so many elements along the last axis. New ones stand for 0, and have
// the scale of the last one before them. Null for a constant without data.
qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length);

// Repeats a constant along the axes where it has one element. Null for an unknown extent, and for
// more than four.
qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source);

}  // namespace quiren::zuna
