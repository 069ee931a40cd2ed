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

// Finds the items that never run at the same time as another item. The caller's thread runs these
// itself ("inline"), so that they needn't be handed to a worker thread.
//
// If item 5 is the first one that waits for item 2, items 3 and 4 can run beside item 2. In the
// same way, if item 2 is the last one that item 5 waits for, items 3 and 4 can run beside item 5.
// An item that lies in no such gap is inline. If no item waits for item 2, its gap reaches to the
// end of the list, and if item 5 waits for none, its gap begins at the front.
void WorkGraph::FindInlineItems() {
  const int count = items_.size();

  // An item can run at the same time as those between it and the first one that waits for it. So
  // the items in this gap aren't inline.
  int gapEnd = 0;  // the latest end of the gaps so far
  for (int i = 0; i < count; ++i) {
    if (i < gapEnd) items_[i].isInline = false;
    const auto& successors = items_[i].successors;  // in ascending order
    const int firstSuccessor = successors.empty() ? count : successors.front();
    gapEnd = std::max(gapEnd, firstSuccessor);
  }

  // An item can also run at the same time as those between it and the last one that it waits for.
  // So the items in this gap aren't inline either. Find these gaps from the last item back.
  const std::vector<int> lastPredecessors = FindLastPredecessors(items_);
  int gapBegin = count;  // the earliest begin of the gaps so far
  for (int i = count - 1; i >= 0; --i) {
    if (i > gapBegin) items_[i].isInline = false;
    gapBegin = std::min(gapBegin, lastPredecessors[i]);
  }

  hasParallelItems_ = !std::ranges::all_of(items_, &WorkItem::isInline);
}

}  // namespace quiren
