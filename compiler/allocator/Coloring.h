#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"
#include "compiler/allocator/Orientation.h"

namespace quiren::compiler {

// A layout of buffers in one region, in which neighbours of the graph share no byte: one of two
// neighbours lies below the other, and a buffer starts where the highest buffer below it ends.
struct Coloring {
  Orientation above;
  std::vector<uint32_t> bottomUp;  // all buffers, each after those below it
  std::vector<uint64_t> ends;      // by buffer
  uint64_t peak = 0;               // the highest end, or the base when there is no buffer
};

// Looks for the layout with the lowest peak. Where the graph can be oriented transitively, that is
// the largest sum of sizes alive at one time, and there is no lower one.
Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base);

// The first buffer whose end is the peak, and all that lies below it.
std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring);

// The ends after one buffer is taken out and all above it has sunk; 0 for what is out.
std::vector<uint64_t> SinkWithout(uint32_t buffer, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring);

}  // namespace quiren::compiler
