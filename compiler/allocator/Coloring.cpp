#include "compiler/allocator/Coloring.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>

namespace quiren::compiler {
namespace {

using Orientation = std::vector<int8_t>;

// Orients the edges of a graph one after the other. Two edges that meet in a buffer while their
// other ends are no neighbours are a fork: in a transitive orientation both other ends lie above
// the buffer or both lie below it.
class Orienter {
 public:
  explicit Orienter(const AdjacencyGraph& graph)
      : graph_(graph), above_(graph.ArcCount()), class_(graph.ArcCount()), stamps_(graph.size()) {}

  // Orients one edge freely, then all that it forces through forks, a class of edges, and goes on
  // with an edge that is left; edges of finished classes are gone from the graph. Nothing comes
  // back when a class contradicts itself: then there is no transitive orientation.
  std::optional<Orientation> OrientTransitively() {
    for (uint32_t first = 0; first < graph_.ArcCount(); ++first) {
      if (above_[first]) continue;
      ++currentClass_;
      Set(first, 1);
      while (!pending_.empty()) {
        if (work_ > kMaxWork) return std::nullopt;
        for (uint32_t arc : TakePending()) {
          for (uint32_t fork : FindForks(arc)) {
            if (!above_[fork]) {
              Set(fork, above_[arc]);
            } else if (above_[fork] != above_[arc]) {
              return std::nullopt;
            }
          }
        }
      }
    }
    return std::move(above_);
  }

  // Orients every edge with as few contradicting forks as it can see, and never into a cycle.
  std::optional<Orientation> OrientGreedily() {
    for (uint32_t first = 0; first < graph_.ArcCount(); ++first) {
      Choose(first);
      while (!pending_.empty()) {
        if (work_ > kMaxWork) return std::nullopt;
        for (uint32_t arc : TakePending()) {
          const std::vector<uint32_t> forks = FindForks(arc);
          for (uint32_t fork : forks) Choose(fork);
        }
      }
    }
    return std::move(above_);
  }

 private:
  // Arcs to look at before an attempt is given up: what a large and dense graph would take for
  // ever.
  static constexpr uint64_t kMaxWork = 30'000'000;

  void Set(uint32_t arc, int8_t above) {
    const uint32_t reverse = graph_.Reverse(arc);
    above_[arc] = above;
    above_[reverse] = -above;
    class_[arc] = class_[reverse] = currentClass_;
    pending_.push_back(arc);
  }

  // The edge that was oriented last, from both ends.
  std::array<uint32_t, 2> TakePending() {
    const uint32_t arc = pending_.back();
    pending_.pop_back();
    return {arc, graph_.Reverse(arc)};
  }

  // The arcs that make a fork with this one in its tail.
  const std::vector<uint32_t>& FindForks(uint32_t arc) {
    const auto isGone = [this](uint32_t a) { return class_[a] && class_[a] < currentClass_; };
    const uint32_t tail = graph_.Tail(arc);
    const uint32_t head = graph_.Head(arc);
    ++stamp_;
    stamps_[head] = stamp_;
    for (uint32_t a : graph_.Arcs(head)) {
      if (!isGone(a)) stamps_[graph_.Head(a)] = stamp_;
    }
    forks_.clear();
    for (uint32_t a : graph_.Arcs(tail)) {
      if (!isGone(a) && stamps_[graph_.Head(a)] != stamp_) forks_.push_back(a);
    }
    work_ += graph_.Neighbors(tail).size() + graph_.Neighbors(head).size();
    return forks_;
  }

  void Choose(uint32_t arc) {
    if (above_[arc]) return;
    const uint32_t tail = graph_.Tail(arc);
    const uint32_t head = graph_.Head(arc);
    if (LiesBelow(tail, head)) return Set(arc, 1);
    if (LiesBelow(head, tail)) return Set(arc, -1);
    const int lean = SumForks(arc) - SumForks(graph_.Reverse(arc));
    Set(arc, lean > 0 ? 1 : -1);
  }

  int SumForks(uint32_t arc) {
    int sum = 0;
    for (uint32_t fork : FindForks(arc)) sum += above_[fork];
    return sum;
  }

  // Whether edges oriented so far lead up from one buffer to the other. They rarely lead far: where
  // the orientation is transitive, all buffers on the way are neighbours.
  bool LiesBelow(uint32_t low, uint32_t high) {
    ++stamp_;
    found_.assign(1, low);
    for (size_t i = 0; i < found_.size(); ++i) {
      work_ += graph_.Neighbors(found_[i]).size();
      for (uint32_t a : graph_.Arcs(found_[i])) {
        const uint32_t next = graph_.Head(a);
        if (above_[a] <= 0 || stamps_[next] == stamp_) continue;
        if (next == high) return true;
        stamps_[next] = stamp_;
        found_.push_back(next);
      }
    }
    return false;
  }

  const AdjacencyGraph& graph_;
  Orientation above_;  // 0 while an edge isn't oriented
  std::vector<uint32_t> class_;
  uint32_t currentClass_ = 0;
  std::vector<uint32_t> pending_;
  uint64_t work_ = 0;

  // Scratch: a buffer is marked when its stamp is the current one.
  std::vector<uint64_t> stamps_;
  uint64_t stamp_ = 0;
  std::vector<uint32_t> forks_;
  std::vector<uint32_t> found_;
};

// The orientation of a layout that takes the largest buffers first and puts each into the lowest
// gap. Where many buffers are alive at one time it beats the greedy orientation by far.
Orientation OrientBySize(const AdjacencyGraph& graph, std::span<const uint64_t> sizes) {
  std::vector<uint32_t> order(graph.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return sizes[a] > sizes[b]; });

  constexpr uint64_t kNowhere = ~uint64_t{0};
  std::vector<uint64_t> starts(graph.size(), kNowhere);
  std::vector<uint32_t> placed;
  for (uint32_t buffer : order) {
    placed.clear();
    for (uint32_t neighbor : graph.Neighbors(buffer)) {
      if (starts[neighbor] != kNowhere) placed.push_back(neighbor);
    }
    std::sort(placed.begin(), placed.end(),
              [&](uint32_t a, uint32_t b) { return starts[a] < starts[b]; });
    uint64_t start = 0;
    for (uint32_t neighbor : placed) {
      if (starts[neighbor] >= start + sizes[buffer]) break;
      start = std::max(start, starts[neighbor] + sizes[neighbor]);
    }
    starts[buffer] = start;
  }

  Orientation above(graph.ArcCount());
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const uint32_t tail = graph.Tail(arc);
    const uint32_t head = graph.Head(arc);
    above[arc] = std::pair(starts[tail], tail) < std::pair(starts[head], head) ? 1 : -1;
  }
  return above;
}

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
  if (auto orientation = Orienter(graph).OrientTransitively()) {
    return Place(graph, sizes, base, std::move(*orientation));
  }
  Coloring best = Place(graph, sizes, base, OrientBySize(graph, sizes));
  if (auto orientation = Orienter(graph).OrientGreedily()) {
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
      if (coloring.above[arc] > 0 || isFound[next]) continue;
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
  ends[buffer] = base;
  releaseAbove(buffer);
  for (uint32_t next : coloring.bottomUp) {
    if (!sinks[next]) continue;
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
