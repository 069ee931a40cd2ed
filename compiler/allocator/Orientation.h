#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// Tells for any two neighbours of a graph which one lies above the other in memory: the value of an
// arc is 1 if its head lies above its tail, else -1. A path that only leads upwards never comes
// back to where it started, since an object can't lie above itself.
using Orientation = std::vector<int8_t>;

// Decides which of two neighbours lies above the other in memory. Neighbours are objects that can
// be in use at the same time. The result is transitive: if A lies above B, and B above C, then A
// and C are neighbours, too, and A lies above C. A layout that follows it takes as little memory as
// possible. Returns std::nullopt if the graph has no transitive orientation, as is often the case,
// or if the search takes too long, as in large dense graphs.
std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph);

// Decides which of two neighbours lies above the other in memory, for one pair after the other.
// Each decision agrees as well as possible with the decisions for earlier pairs. The result may not
// be transitive, so the layout can take more memory than necessary. Returns std::nullopt if the
// search takes too long.
std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph);

// Makes a simple layout, in which the largest objects are placed first, each at the lowest offset
// where it fits. Returns which of two neighbours lies above the other in this layout.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes);

}  // namespace quiren::compiler
