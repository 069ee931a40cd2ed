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

// All links lead forward. So a way around a work exists just when a link passes over it: from a
// work before it, or the start, to one behind it, or the end.
void WorkGraph::MarkParallelWorks() {
  const int end = works_.size();
  std::vector<int> passing(end + 1);  // how many more links pass over a work than over the last one
  const auto pass = [&passing](int from, int to) {
    ++passing[from + 1];
    --passing[to];
  };
  for (int i = 0; i < end; ++i) {
    if (works_[i].pending == 0) pass(-1, i);
    for (uint16_t successor : works_[i].successors) pass(i, successor);
    if (works_[i].successors.empty()) pass(i, end);
  }
  int links = 0;
  for (int i = 0; i < end; ++i) {
    links += passing[i];
    works_[i].isInline = links == 0;
    hasParallelWorks_ |= links != 0;
  }
}

}  // namespace quiren
