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
// Returns the table of 256 results for a layer of this `kind`, whose input and output have these
// shapes. The backend for ZUNA 3.0 calls this function, since it has an MLIR operation instead of a
// qir::Layer when it needs the table. `alpha` is the parameter of an ELU.
std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha = 1);

}  // namespace quiren::zuna
