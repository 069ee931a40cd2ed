#pragma once

#include "qir/Layers.h"

// Limits on the extents of reshapes and on the values of divisors.

namespace quiren::zuna {

// Returns whether a command can hold the extents of a reshape. Each extent must fit into 16 bits.
// batch * height of the input and of the output must also fit into 16 bits, unless the batch stays
// the same and is at most `batchLimit`.
bool IsReshapeDimensionSupported(const qir::Layer& layer, uint32_t batchLimit);

// Returns whether the accelerator can divide by the second operand. It multiplies by reciprocals
// instead, so a constant divisor can't contain 0. If it is quantised or in half precision, its own
// type must also be able to hold the reciprocals. Divisors that are computed, or whose type isn't
// supported, such as Int32, aren't checked.
bool IsDivisorSupported(const qir::ElementWiseBase& layer);

}  // namespace quiren::zuna
