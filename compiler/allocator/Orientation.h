#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// Decides for any two neighbours of a graph which one lies above the other in memory: the value of
// an arc is 1 if its head lies above its tail, else -1. Nothing can lie above itself, so a path
// that only leads upwards never comes back to where it started.
using Orientation = std::vector<int8_t>;

// Returns a transitive orientation: if A lies above B, and B above C, then A and C are neighbours,
// too, and A lies above C. It gives the lowest layout there is. Returns std::nullopt for the many
// graphs that have none, and for large dense graphs, which would take too long.
std::optional<Orientation> OrientTransitively(const AdjacencyGraph& graph);

// Returns an orientation that is transitive in most places, or std::nullopt if that takes too long.
// It decides one edge after the other, each so that it fits best to those decided before.
std::optional<Orientation> OrientGreedily(const AdjacencyGraph& graph);

// Returns the orientation of a layout that takes the largest objects first and puts each into the
// lowest gap. Where many objects are in use at one time, its layout is much lower than that of
// OrientGreedily.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes);

}  // namespace quiren::compiler
