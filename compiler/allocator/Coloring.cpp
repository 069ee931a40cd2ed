#include "compiler/allocator/Coloring.h"

#include <algorithm>

namespace quiren::compiler {
namespace {

// Lays the buffers out from the bottom up.
Coloring Place(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base,
               Orientation above) {
  std::vector<uint32_t> belowLeft(graph.size());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc)
    belowLeft[graph.Head(arc)] += above[arc] > 0;
  std::vector<uint32_t> ready;
  for (uint32_t buffer = 0; buffer < graph.size(); ++buffer) {
    if (belowLeft[buffer] == 0) ready.push_back(buffer);
  }

  Coloring coloring{std::move(above), {}, std::vector<uint64_t>(graph.size(), base), base};
  while (!ready.empty()) {
    const uint32_t buffer = ready.back();
    ready.pop_back();
    coloring.bottomUp.push_back(buffer);
    const uint64_t end = coloring.ends[buffer] += sizes[buffer];  // until here, where it starts
    coloring.peak = std::max(coloring.peak, end);
    for (uint32_t arc : graph.Arcs(buffer)) {
      if (coloring.above[arc] < 0) continue;
      const uint32_t next = graph.Head(arc);
      coloring.ends[next] = std::max(coloring.ends[next], end);
      if (--belowLeft[next] == 0) ready.push_back(next);
    }
  }
  return coloring;
}

}  // namespace

Coloring ColorBuffers(const AdjacencyGraph& graph, std::span<const uint64_t> sizes, uint64_t base) {
  if (auto orientation = OrientTransitively(graph)) {
    return Place(graph, sizes, base, std::move(*orientation));
  }
  Coloring best = Place(graph, sizes, base, OrientBySize(graph, sizes));
  if (auto orientation = OrientGreedily(graph)) {
    Coloring other = Place(graph, sizes, base, std::move(*orientation));
    if (other.peak < best.peak) best = std::move(other);
  }
  return best;
}

std::vector<uint32_t> FindPeakAndSupport(const AdjacencyGraph& graph, const Coloring& coloring) {
  const auto top = std::find_if(coloring.bottomUp.begin(), coloring.bottomUp.end(),
                                [&](uint32_t b) { return coloring.ends[b] == coloring.peak; });
  if (top == coloring.bottomUp.end()) return {};
  std::vector<uint32_t> found = {*top};
  std::vector<bool> isFound(graph.size());
  isFound[*top] = true;
  for (size_t i = 0; i < found.size(); ++i) {
    for (uint32_t arc : graph.Arcs(found[i])) {
      const uint32_t next = graph.Head(arc);
      if (coloring.above[arc] > 0 || isFound[next] || coloring.ends[next] == 0) continue;
      isFound[next] = true;
      found.push_back(next);
    }
  }
  return found;
}

std::vector<uint64_t> SinkWithout(uint32_t buffer, const AdjacencyGraph& graph,
                                  std::span<const uint64_t> sizes, uint64_t base,
                                  const Coloring& coloring) {
  std::vector<uint64_t> ends = coloring.ends;
  std::vector<bool> sinks(graph.size());
  const auto releaseAbove = [&](uint32_t low) {
    for (uint32_t arc : graph.Arcs(low)) {
      if (coloring.above[arc] > 0) sinks[graph.Head(arc)] = true;
    }
  };
  ends[buffer] = 0;
  releaseAbove(buffer);
  for (uint32_t next : coloring.bottomUp) {
    if (!sinks[next] || ends[next] == 0) continue;
    uint64_t start = base;
    for (uint32_t arc : graph.Arcs(next)) {
      if (coloring.above[arc] < 0) start = std::max(start, ends[graph.Head(arc)]);
    }
    if (start + sizes[next] == ends[next]) continue;
    ends[next] = start + sizes[next];
    releaseAbove(next);
  }
  return ends;
}

}  // namespace quiren::compiler
