#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// For every arc of a graph 1 when its head lies above its tail, else -1. Read upwards, no path
// comes back to where it started.
using Orientation = std::vector<int8_t>;

// One in which a buffer that lies above a second one also lies above all that the second one lies
// above. It gives the lowest layout there is, but many graphs have none. Large dense graphs may be
// given up.
std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph);

// One that breaks this rule as rarely as it can see.
std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph);

// That of a layout which takes the largest buffers first and puts each into the lowest gap. Where
// many buffers are alive at one time it beats the greedy one by far.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes);

}  // namespace quiren::compiler
