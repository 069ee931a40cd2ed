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
  for (Work& work : graph.works_) {
    auto& successors = work.successors;
    std::ranges::sort(successors);
    successors.erase(std::unique(successors.begin(), successors.end()), successors.end());
    for (uint16_t successor : successors) ++graph.works_[successor].pending;
  }
  graph.MarkParallelWorks();
  return graph;
}

// Nothing can run beside a work when every earlier one leads to it, and it leads to every later
// one. Links lead forward, so that is the case just when no other work's shortest link passes over
// it, be it to a later work or from an earlier one. Those that lack one are linked to the end or
// the start.
void WorkGraph::MarkParallelWorks() {
  const int end = works_.size();
  std::vector<int> passing(end + 1);  // how many more links pass over a work than over the last one
  const auto pass = [&passing](int from, int to) {
    ++passing[from + 1];
    --passing[to];
  };
  std::vector<int> last(end, -1);  // of the works that each one waits for
  for (int i = 0; i < end; ++i) {
    const auto& successors = works_[i].successors;
    pass(last[i], i);
    pass(i, successors.empty() ? end : successors.front());
    for (uint16_t successor : successors) last[successor] = i;
  }
  int links = 0;
  for (int i = 0; i < end; ++i) {
    links += passing[i];
    works_[i].isInline = links == 0;
    hasParallelWorks_ |= links != 0;
  }
}

}  // namespace quiren
