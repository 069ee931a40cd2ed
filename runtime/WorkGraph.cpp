#include "runtime/WorkGraph.h"

#include <algorithm>

namespace quiren {
namespace {

// Returns for each item the last one that it waits for, or -1 if it waits for none.
std::vector<int> FindLastPredecessors(std::span<const WorkGraph::WorkItem> items) {
  std::vector<int> lastPredecessors(items.size(), -1);
  for (size_t i = 0; i < items.size(); ++i) {
    for (uint16_t successor : items[i].successors) lastPredecessors[successor] = i;
  }
  return lastPredecessors;
}

}  // namespace

// Finds out which compiled results of a graph wait for which others. Each of them is a work item,
// and a dependency says that the item `consumer` reads data that the item `producer` writes.
// Returns std::nullopt if a consumer doesn't come after its producer, or if there are too many
// items.
std::optional<WorkGraph> WorkGraph::Build(size_t itemCount,
                                          std::span<const Dependency> dependencies) {
  if (itemCount > kMaxItems) return std::nullopt;

  WorkGraph graph;
  graph.items_.resize(itemCount);
  for (const auto& [producer, consumer] : dependencies) {
    const bool isInOrder = producer < consumer && consumer < itemCount;
    if (!isInOrder) return std::nullopt;
    graph.items_[producer].successors.push_back(consumer);
  }

  // A consumer can read several tensors of the same producer, but waits for it only once.
  for (WorkItem& item : graph.items_) {
    auto& successors = item.successors;
    std::ranges::sort(successors);
    successors.erase(std::unique(successors.begin(), successors.end()), successors.end());
    for (uint16_t successor : successors) ++graph.items_[successor].pending;
  }
  graph.FindInlineItems();
  return graph;
}

// Sets `isInline` to false for each item that can run at the same time as another one. Worker
// threads run these items. All other items stay inline: the caller's thread runs them itself.
void WorkGraph::FindInlineItems() {
  const int count = items_.size();

  // Find the items that can run at the same time as an earlier item. For example, if item 5 is the
  // first one that waits for item 2, items 3 and 4 can run at the same time as item 2.
  int maxSuccessor = 0;  // the largest `firstSuccessor` so far
  for (int i = 0; i < count; ++i) {
    if (i < maxSuccessor) items_[i].isInline = false;
    const auto& successors = items_[i].successors;  // in ascending order
    const int firstSuccessor = successors.empty() ? count : successors.front();
    maxSuccessor = std::max(maxSuccessor, firstSuccessor);
  }

  // Find the items that can run at the same time as a later item. For example, if item 2 is the
  // last one that item 5 waits for, items 3 and 4 can run at the same time as item 5.
  const std::vector<int> lastPredecessors = FindLastPredecessors(items_);
  int minPredecessor = count;  // the smallest of `lastPredecessors` so far
  for (int i = count - 1; i >= 0; --i) {
    if (i > minPredecessor) items_[i].isInline = false;
    minPredecessor = std::min(minPredecessor, lastPredecessors[i]);
  }

  hasParallelItems_ = !std::ranges::all_of(items_, &WorkItem::isInline);
}

}  // namespace quiren
