#include "compiler/allocator/Coloring.h"

#include <algorithm>

namespace quiren::compiler {
namespace {

// Lays the objects out from the bottom up: an object is placed once all neighbours below it are.
Coloring LayOut(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base,
                Orientation above) {
  std::vector<uint32_t> unplacedBelow(graph.size());  // by object: how many neighbours below it
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    unplacedBelow[graph.Head(arc)] += above[arc] > 0;
  }
  std::vector<uint32_t> ready;
  for (uint32_t object = 0; object < graph.size(); ++object) {
    if (unplacedBelow[object] == 0) ready.push_back(object);
  }

  // Until an object is placed, `ends` has the offset where it will start.
  Coloring coloring{std::move(above), {}, std::vector<uint64_t>(graph.size(), base), base};
  while (!ready.empty()) {
    const uint32_t object = ready.back();
    ready.pop_back();
    coloring.bottomUp.push_back(object);
    const uint64_t end = coloring.ends[object] += sizes[object];
    coloring.peak = std::max(coloring.peak, end);
    for (uint32_t arc : graph.Arcs(object)) {
      if (coloring.above[arc] < 0) continue;
      const uint32_t next = graph.Head(arc);
      coloring.ends[next] = std::max(coloring.ends[next], end);
      if (--unplacedBelow[next] == 0) ready.push_back(next);
    }
  }
  return coloring;
}

}  // namespace

Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base) {
  if (auto orientation = OrientTransitively(graph)) {
    return LayOut(graph, sizes, base, std::move(*orientation));
  }
  // Neither of the two other orientations is always better.
  Coloring best = LayOut(graph, sizes, base, OrientBySize(graph, sizes));
  if (auto orientation = OrientGreedily(graph)) {
    Coloring other = LayOut(graph, sizes, base, std::move(*orientation));
    if (other.peak < best.peak) best = std::move(other);
  }
  return best;
}

std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring) {
  const auto top =
      std::find_if(coloring.bottomUp.begin(), coloring.bottomUp.end(),
                   [&](uint32_t object) { return coloring.ends[object] == coloring.peak; });
  if (top == coloring.bottomUp.end()) return {};

  std::vector<uint32_t> found = {*top};
  std::vector<bool> isFound(graph.size());
  isFound[*top] = true;
  for (size_t i = 0; i < found.size(); ++i) {
    for (uint32_t arc : graph.Arcs(found[i])) {
      const uint32_t next = graph.Head(arc);
      // An object whose end is 0 was taken out before.
      if (coloring.above[arc] > 0 || isFound[next] || coloring.ends[next] == 0) continue;
      isFound[next] = true;
      found.push_back(next);
    }
  }
  return found;
}

std::vector<uint64_t> SinkWithout(uint32_t object, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring) {
  std::vector<uint64_t> ends = coloring.ends;
  std::vector<bool> maySink(graph.size());
  const auto releaseNeighborsAbove = [&](uint32_t low) {
    for (uint32_t arc : graph.Arcs(low)) {
      if (coloring.above[arc] > 0) maySink[graph.Head(arc)] = true;
    }
  };

  ends[object] = 0;
  releaseNeighborsAbove(object);
  for (uint32_t next : coloring.bottomUp) {
    if (!maySink[next] || ends[next] == 0) continue;
    uint64_t start = base;
    for (uint32_t arc : graph.Arcs(next)) {
      if (coloring.above[arc] < 0) start = std::max(start, ends[graph.Head(arc)]);
    }
    if (start + sizes[next] == ends[next]) continue;
    ends[next] = start + sizes[next];
    releaseNeighborsAbove(next);
  }
  return ends;
}

}  // namespace quiren::compiler
