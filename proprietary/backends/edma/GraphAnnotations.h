#pragma once

#include <cstdint>

#include "qir/Graph.h"

namespace quiren::edma {

// Returns where the free part of L1 begins, in bytes: from there on, tensors may be placed. The
// graph's annotation "maxCustomVlmEnd" tells this. Without the annotation, all of L1 is free.
uint64_t GetFirstFreeByteOfL1(const qir::Graph& graph);

}  // namespace quiren::edma
