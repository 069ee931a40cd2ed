#include "compiler/allocator/Coloring.h"

#include <algorithm>

namespace quiren::compiler {
namespace {

// Returns for each object how many of its neighbours lie below it. above[arc] is 1 if the arc leads
// from an object up to a higher neighbour, else -1.
std::vector<uint32_t> CountNeighborsBelow(const AdjacencyGraph& graph, const Orientation& above) {
  std::vector<uint32_t> counts(graph.size());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const bool leadsUp = above[arc] > 0;
    if (leadsUp) ++counts[graph.Head(arc)];
  }
  return counts;
}

// Gives each object its place in memory, from the bottom up. Neighbours in `graph` are in use at
// the same time, and `above` tells which of two neighbours lies above the other: above[arc] is 1 if
// the arc's head lies above its tail, else -1. An object starts where the highest of the neighbours
// below it ends.
Coloring LayOut(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base,
                Orientation above) {
  // Begin with the objects that have no neighbour below them. Any other object is ready when all
  // neighbours below it have their places.
  std::vector<uint32_t> unplacedBelow = CountNeighborsBelow(graph, above);
  std::vector<uint32_t> ready;
  for (uint32_t object = 0; object < graph.size(); ++object) {
    if (unplacedBelow[object] == 0) ready.push_back(object);
  }

  std::vector<uint64_t> starts(graph.size(), base);  // by object
  Coloring coloring{.above = std::move(above),
                    .bottomUp = {},
                    .ends = std::vector<uint64_t>(graph.size()),
                    .peak = base};
  while (!ready.empty()) {
    const uint32_t object = ready.back();
    ready.pop_back();
    const uint64_t end = starts[object] + sizes[object];
    coloring.ends[object] = end;
    coloring.bottomUp.push_back(object);
    coloring.peak = std::max(coloring.peak, end);

    // No neighbour above this object may start before it ends.
    for (uint32_t arc : graph.Arcs(object)) {
      const bool leadsUp = coloring.above[arc] > 0;
      if (!leadsUp) continue;
      const uint32_t higher = graph.Head(arc);
      starts[higher] = std::max(starts[higher], end);
      if (--unplacedBelow[higher] == 0) ready.push_back(higher);
    }
  }
  return coloring;
}

}  // namespace

// Lays the objects out in one region of memory that begins at `base`, and looks for the layout that
// takes the least memory. Neighbours in `graph` are in use at the same time and may not overlap.
Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base) {
  // An orientation tells for any two neighbours which one lies above the other. If there is a
  // transitive one, no layout is lower than the one that follows from it.
  if (auto orientation = OrientTransitively(graph)) {
    return LayOut(graph, sizes, base, std::move(*orientation));
  }

  // Otherwise two heuristics find an orientation. Neither is always better, so the lower layout
  // wins.
  Coloring best = LayOut(graph, sizes, base, OrientBySize(graph, sizes));
  if (auto orientation = OrientGreedily(graph)) {
    Coloring other = LayOut(graph, sizes, base, std::move(*orientation));
    if (other.peak < best.peak) best = std::move(other);
  }
  return best;
}

// Returns the highest object of a memory layout, and all objects on which its place can depend: its
// neighbours below it, their neighbours below them, and so on. Neighbours are in use at the same
// time, so they can't overlap. To lower the layout, one of these objects must be taken out.
std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring) {
  const auto top =
      std::find_if(coloring.bottomUp.begin(), coloring.bottomUp.end(),
                   [&](uint32_t object) { return coloring.ends[object] == coloring.peak; });
  if (top == coloring.bottomUp.end()) return {};

  // The list grows while the loop goes through it.
  std::vector<uint32_t> found = {*top};
  std::vector<bool> isFound(graph.size());
  isFound[*top] = true;
  for (size_t i = 0; i < found.size(); ++i) {
    for (uint32_t arc : graph.Arcs(found[i])) {
      // The arc leads to a neighbour: above[arc] is 1 if that lies above the object, else -1.
      const uint32_t next = graph.Head(arc);
      const bool liesBelow = coloring.above[arc] < 0;
      const bool wasTakenOut = coloring.ends[next] == 0;  // SinkWithout marks objects like this
      if (!liesBelow || wasTakenOut || isFound[next]) continue;
      isFound[next] = true;
      found.push_back(next);
    }
  }
  return found;
}

// Returns where the objects of a layout end after `object` has been taken out and the objects above
// it have sunk into the gap. This is faster than a new layout, but not always as low. The end 0
// marks objects that were taken out, now or earlier.
std::vector<uint64_t> SinkWithout(uint32_t object, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring) {
  std::vector<uint64_t> ends = coloring.ends;
  std::vector<bool> maySink(graph.size());  // objects above one that has sunk or was taken out
  // An arc leads from an object to a neighbour, which is in use at the same time. above[arc] is 1
  // if the neighbour lies above the object, else -1.
  const auto releaseNeighborsAbove = [&](uint32_t low) {
    for (uint32_t arc : graph.Arcs(low)) {
      const bool leadsUp = coloring.above[arc] > 0;
      if (leadsUp) maySink[graph.Head(arc)] = true;
    }
  };

  // Go through the objects from the bottom up. Those above an object that has sunk may sink, too.
  ends[object] = 0;
  releaseNeighborsAbove(object);
  for (uint32_t next : coloring.bottomUp) {
    const bool wasTakenOut = ends[next] == 0;
    if (!maySink[next] || wasTakenOut) continue;

    // The object now starts where the highest of the neighbours below it ends.
    uint64_t start = base;
    for (uint32_t arc : graph.Arcs(next)) {
      const bool leadsDown = coloring.above[arc] < 0;
      if (leadsDown) start = std::max(start, ends[graph.Head(arc)]);
    }
    const uint64_t end = start + sizes[next];
    if (end == ends[next]) continue;  // it hasn't sunk
    ends[next] = end;
    releaseNeighborsAbove(next);
  }
  return ends;
}

}  // namespace quiren::compiler
