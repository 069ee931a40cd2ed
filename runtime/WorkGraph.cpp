#include "runtime/WorkGraph.h"

#include <algorithm>

namespace quiren {

std::optional<WorkGraph> WorkGraph::Build(size_t works, std::span<const Link> links) {
  if (works > kMaxWorks) return std::nullopt;

  WorkGraph graph;
  graph.works_.resize(works);
  for (const auto& [from, to] : links) {
    if (from >= to || to >= works) return std::nullopt;
    graph.works_[from].successors.push_back(to);
  }

  // Several links may lead from one work to another. They count once.
  for (Work& work : graph.works_) {
    auto& successors = work.successors;
    std::ranges::sort(successors);
    successors.erase(std::unique(successors.begin(), successors.end()), successors.end());
    for (uint16_t successor : successors) ++graph.works_[successor].pending;
  }
  graph.MarkParallelWorks();
  return graph;
}

// A work is inline if every earlier work leads to it and it leads to every later work, directly or
// through others: then no other work can run at the same time.
//
// To find these works, look only at two links of each work: the one from its nearest predecessor
// and the one to its nearest successor. A work without predecessors is linked to the start, before
// the first work, and one without successors to the end, after the last work. Then a work is inline
// if and only if none of these links passes over it, that is, leads from an earlier work to a later
// one. For if none does, following the nearest successors from any earlier work reaches it, and
// following the nearest predecessors from any later work does, too.
void WorkGraph::MarkParallelWorks() {
  const int end = works_.size();
  // For each work, how many more links pass over it than over the work before it.
  std::vector<int> changes(end + 1);
  const auto addLink = [&changes](int from, int to) {
    ++changes[from + 1];
    --changes[to];
  };

  std::vector<int> nearestPredecessors(end, -1);  // -1 is the start
  for (int i = 0; i < end; ++i) {
    const auto& successors = works_[i].successors;
    addLink(nearestPredecessors[i], i);
    addLink(i, successors.empty() ? end : successors.front());
    for (uint16_t successor : successors) nearestPredecessors[successor] = i;
  }

  int passingLinks = 0;
  for (int i = 0; i < end; ++i) {
    passingLinks += changes[i];
    works_[i].isInline = passingLinks == 0;
    hasParallelWorks_ |= passingLinks != 0;
  }
}

}  // namespace quiren
