#pragma once

#include "qir/Layers.h"

// Layers that the accelerator has commands for, but whose extents or values may be beyond them.

namespace quiren::zuna {

// No extent may need more than 16 bits, nor may batch and rows together unless the batch stays as
// it is and isn't above `batchLimit`.
bool IsReshapeDimensionSupported(const qir::Layer& layer, uint32_t batchLimit);

// A division is done by multiplying with reciprocals. Those of a constant must exist, and lie in
// the range of its type.
bool IsDivisorSupported(const qir::ElementWiseBase& layer);

}  // namespace quiren::zuna
