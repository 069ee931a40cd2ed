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

// Lays out objects of these sizes from the offset `base` on, and looks for the layout with the
// lowest peak. If OrientTransitively finds an orientation, no layout is lower than the result: it
// only takes the largest sum of sizes that are in use at one time.
Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base);

// Returns the highest object of a layout, then all objects that hold it up: its neighbours below
// it, their neighbours below them, and so on. The layout's peak can only sink when one of these is
// taken out. If several objects end at the peak, the first one in `coloring.bottomUp` is chosen.
// The result is empty if the layout has no object.
std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring);

// Returns where each object of a layout would end if `object` were taken out and the objects above
// it sank into the gap. For `object`, this is 0. To take out further objects, store the result in
// `coloring.ends` before the next call.
std::vector<uint64_t> SinkWithout(uint32_t object, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring);

}  // namespace quiren::compiler
