#pragma once

#include <cstdint>

#include "qir/Graph.h"

namespace quiren::edma {

// Returns the offset in the L1 memory, in bytes, from which on tensors may be placed. What lies
// before is reserved for others. It is the graph's annotation "maxCustomVlmEnd", or 0 if there is
// none.
uint64_t GetCustomVlmEnd(const qir::Graph& graph);

}  // namespace quiren::edma
