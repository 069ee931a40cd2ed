#include "compiler/allocator/Coloring.h"

#include <algorithm>

namespace quiren::compiler {
namespace {

// When SinkWithout takes an object out of a layout, it sets the object's end offset to this value.
// An object starts where the highest of its neighbours below it ends, so a neighbour that ends at 0
// has no influence.
constexpr uint64_t kTakenOut = 0;

// Calls `visit` for each neighbour that lies above the object in memory.
template <typename Visitor>
void ForEachNeighborAbove(uint32_t object, const AdjacencyGraph& graph, const Orientation& above,
                          Visitor visit) {
  for (uint32_t arc : graph.Arcs(object)) {
    if (above[arc] > 0) visit(graph.Head(arc));
  }
}

// Calls `visit` for each neighbour that lies below the object in memory.
template <typename Visitor>
void ForEachNeighborBelow(uint32_t object, const AdjacencyGraph& graph, const Orientation& above,
                          Visitor visit) {
  for (uint32_t arc : graph.Arcs(object)) {
    if (above[arc] < 0) visit(graph.Head(arc));
  }
}

// Marks the neighbours that lie above the object in memory.
void MarkNeighborsAbove(uint32_t object, const AdjacencyGraph& graph, const Orientation& above,
                        std::vector<bool>& marks) {
  ForEachNeighborAbove(object, graph, above, [&](uint32_t higher) { marks[higher] = true; });
}

// Returns the offset where an object starts: where the highest of the neighbours below it ends, or
// `base` if there is none. When an object is taken out of the layout, its end is set to 0, so it
// doesn't count here.
uint64_t GetStart(uint32_t object, const AdjacencyGraph& graph, const Orientation& above,
                  std::span<const uint64_t> ends, uint64_t base) {
  uint64_t start = base;
  ForEachNeighborBelow(object, graph, above,
                       [&](uint32_t lower) { start = std::max(start, ends[lower]); });
  return start;
}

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

// Places the objects in memory, from the bottom up. Each object starts where the highest of the
// neighbours below it ends, or at `base` if no neighbour lies below it. Neighbours in `graph` are
// in use at the same time, so they may not overlap. `above` tells which of two neighbours lies
// above the other.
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

    // The neighbours above `object` must start at `end` or at a higher offset.
    ForEachNeighborAbove(object, graph, coloring.above, [&](uint32_t higher) {
      starts[higher] = std::max(starts[higher], end);
      if (--unplacedBelow[higher] == 0) ready.push_back(higher);
    });
  }
  return coloring;
}

}  // namespace

// Lays the objects out in one region of memory that begins at `base`, and looks for the layout that
// takes the least memory. Neighbours in `graph` are in use at the same time and must not overlap.
Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base) {
  // Neighbours in `graph` must not overlap, so one of them must lie above the other, at higher
  // addresses. An orientation tells which one, and LayOut places the objects accordingly. With a
  // transitive orientation, they take as little memory as possible.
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

// Returns the object that ends at the highest offset, and all objects on which its place can
// depend: its neighbours below it, their neighbours below them, and so on. Neighbours are in use at
// the same time, so they can't overlap. The layout only takes less memory if one of the returned
// objects is taken out.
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
    ForEachNeighborBelow(found[i], graph, coloring.above, [&](uint32_t lower) {
      const bool wasTakenOut = coloring.ends[lower] == kTakenOut;
      if (wasTakenOut || isFound[lower]) return;
      isFound[lower] = true;
      found.push_back(lower);
    });
  }
  return found;
}

// Returns the offset where each object ends if `object` is taken out of a layout and the objects
// above it sink into the gap. Returns kTakenOut for `object`, and for objects that were taken out
// before. A new layout by ColorBuffers might take less memory, but is slower to make.
std::vector<uint64_t> SinkWithout(uint32_t object, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring) {
  std::vector<uint64_t> ends = coloring.ends;
  ends[object] = kTakenOut;

  // An object starts where the highest of its neighbours below it ends. So it can only sink to a
  // lower offset if one of these neighbours has sunk, or is `object`, which was taken out.
  // `canSink` marks the objects for which this is true.
  std::vector<bool> canSink(graph.size());
  MarkNeighborsAbove(object, graph, coloring.above, canSink);

  // Go from the lowest objects up, so that the neighbours below an object have their new places
  // already.
  for (uint32_t next : coloring.bottomUp) {
    const bool wasTakenOut = ends[next] == kTakenOut;
    if (wasTakenOut || !canSink[next]) continue;

    // The object now starts where the highest of the neighbours below it ends.
    const uint64_t newStart = GetStart(next, graph, coloring.above, ends, base);
    const uint64_t newEnd = newStart + sizes[next];
    if (newEnd == ends[next]) continue;  // it hasn't sunk
    ends[next] = newEnd;
    MarkNeighborsAbove(next, graph, coloring.above, canSink);
  }
  return ends;
}

}  // namespace quiren::compiler
