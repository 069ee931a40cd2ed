#pragma once

#include <cstdint>
#include <vector>

#include "qir/Layers.h"

namespace quiren::zuna {

// Whether integers find this layer's results in a table.
bool IsLookedUp(const qir::Layer& layer);

// 256 results, for each code of 8 bits, or for every 256th of 16. These have the way to the next
// one in their upper half.
std::vector<int32_t> MakeLookupTable(const qir::Layer& layer);
// The same for a function that is called like the layer of this kind. `alpha` is the factor of an
// ELU.
std::vector<int32_t> MakeLookupTable(qir::LayerKind kind, const qir::Shape& input,
                                     const qir::Shape& output, float alpha = 1);

}  // namespace quiren::zuna
