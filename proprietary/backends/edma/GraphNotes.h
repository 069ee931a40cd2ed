#pragma once

#include <cstdint>

#include "qir/Graph.h"

namespace quiren::edma {

// Where the L1 ends that "maxCustomVlmEnd" keeps for others, 0 without that note.
uint64_t GetCustomVlmEnd(const qir::Graph& graph);

}  // namespace quiren::edma
