#pragma once

#include <cstdint>
#include <vector>

#include "qir/Layers.h"

namespace quiren::zuna {

// Returns whether the accelerator looks up the results of this layer in a table. It does so for
// many functions of integers, such as a sigmoid.
bool IsLookedUp(const qir::Layer& layer);

// Returns a table of 256 results. For 8-bit input, there is one for each value. For 16-bit input,
// there is one for every 256th value, and the accelerator interpolates: the low half of an entry is
// the result, the high half the difference to the next one.
std::vector<int32_t> MakeLookupTable(const qir::Layer& layer);
// Returns the same table for a function without a qir::Layer: the backend for ZUNA 3.0 has already
// converted its layers to MLIR when it needs the table. `kind` is the kind of layer that computes
// the function. `alpha` is the parameter of an ELU.
std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha = 1);

}  // namespace quiren::zuna
