#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"
#include "compiler/allocator/Orientation.h"

namespace quiren::compiler {

// A layout of objects in one region of memory. Objects are the nodes of an AdjacencyGraph, and
// neighbours, which are in use at the same time, share no byte: of any two neighbours one lies
// below the other, at lower addresses. An object starts where the highest of the neighbours below
// it ends.
struct Coloring {
  Orientation above;               // which of two neighbours lies above the other
  std::vector<uint32_t> bottomUp;  // all objects, each after its neighbours below it
  std::vector<uint64_t> ends;      // by object: offset behind its last byte, or 0 if taken out
  uint64_t peak = 0;               // the highest end, or the base when there is no object
};

// Places objects of these sizes in memory, from the offset `base` on, so that neighbours in `graph`
// don't overlap. Looks for the layout that takes the least memory. For some graphs, it certainly
// finds the best layout: see OrientTransitively. For others, heuristics choose a layout, and a
// better one may exist.
Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base);

// Returns the object that ends at the highest offset, then all objects on which its place can
// depend: its neighbours below it, their neighbours below them, and so on. The layout only takes
// less memory if one of the returned objects is taken out. If several objects end at the highest
// offset, the first one in `coloring.bottomUp` is chosen. The result is empty if the layout has no
// object.
std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring);

// Returns the offset where each object ends if `object` is taken out of a layout and the objects
// above it sink into the gap. The end of `object` is 0. Doesn't change `coloring`: to take out a
// second object, too, first store the result in `coloring.ends`, then call this function again.
std::vector<uint64_t> SinkWithout(uint32_t object, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring);

}  // namespace quiren::compiler
