#include "runtime/WorkGraph.h"

#include <algorithm>

namespace quiren {

// Finds out which compiled results of a graph wait for which others. Each of them is a work item,
// and a dependency says that the item `consumer` reads data that the item `producer` writes.
// Returns std::nullopt if a consumer comes before its producer, or if there are too many items.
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

// Finds the items that never run at the same time as another item. The caller's thread runs these
// itself ("inline"), so that they needn't be handed to a worker thread.
//
// An item is inline if it waits for all earlier items, directly or through others, and if all later
// items wait for it.
//
// It waits for all earlier items if each of them has a first successor that is the inline item or
// comes before it. For then, going from any earlier item to its first successor, from there to that
// one's first successor, and so on, must lead to the inline item and can't jump over it. In the
// same way, all later items wait for it if each of them has a last predecessor that is the inline
// item or comes after it.
void WorkGraph::FindInlineItems() {
  constexpr int kNone = -1;
  const int count = items_.size();
  std::vector<int> lastPredecessors(count, kNone);

  // Compare each item with the first successors of all earlier items. Only the latest of these
  // matters. An earlier item without successors counts as if it had one after the last item.
  int latestFirstSuccessor = 0;
  for (int i = 0; i < count; ++i) {
    items_[i].isInline = latestFirstSuccessor <= i;
    const auto& successors = items_[i].successors;  // in ascending order
    const int firstSuccessor = successors.empty() ? count : successors.front();
    latestFirstSuccessor = std::max(latestFirstSuccessor, firstSuccessor);
    for (uint16_t successor : successors) lastPredecessors[successor] = i;
  }

  // Compare each item with the last predecessors of all later items, from the last item back.
  int earliestLastPredecessor = count;
  for (int i = count - 1; i >= 0; --i) {
    items_[i].isInline &= earliestLastPredecessor >= i;
    hasParallelItems_ |= !items_[i].isInline;
    earliestLastPredecessor = std::min(earliestLastPredecessor, lastPredecessors[i]);
  }
}

}  // namespace quiren
