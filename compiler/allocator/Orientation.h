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

// Returns a transitive orientation: if object A lies above object B in memory, and B above C, then
// A and C are neighbours, too, and A lies above C. Objects that are placed by it take as little
// memory as possible. Returns std::nullopt for the many graphs that have no such orientation, and
// if the search takes too long, as in large dense graphs.
std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph);

// Returns an orientation that need not be transitive, or std::nullopt if that takes too long. Gives
// one edge after the other a direction: the one that fits best to the edges before.
std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph);

// Returns the orientation of a layout that takes the largest objects first and puts each into the
// lowest gap.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes);

}  // namespace quiren::compiler
