#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace quiren {

// Tells which compiled results of a graph must wait for which others, and so which can run at the
// same time. A work item stands for one run of a compiled result. Its index is the position of the
// compiled result in the graph.
class WorkGraph {
 public:
  static constexpr size_t kMaxItems = 32766;

  // The item `consumer` reads data that the item `producer` writes, so it has to wait for it.
  struct Dependency {
    uint32_t producer;
    uint32_t consumer;
  };
  struct WorkItem {
    std::vector<uint16_t> successors;  // indexes of the items that wait for this one, ascending
    int32_t pending = 0;               // how many items this one waits for
    // Whether no other item can run at the same time, so that this one needs no worker thread.
    bool isInline = true;
  };

  WorkGraph() = default;
  // Creates a graph of `itemCount` items. Compiled results are listed in an order in which they can
  // run, so a consumer must come after its producer. Returns std::nullopt if one doesn't, or if
  // there are more than kMaxItems items.
  static std::optional<WorkGraph> Build(size_t itemCount, std::span<const Dependency> dependencies);

  const std::vector<WorkItem>& GetItems() const { return items_; }
  // Whether some items can run at the same time.
  bool HasParallelItems() const { return hasParallelItems_; }

 private:
  // Sets `isInline` of all items, and `hasParallelItems_`.
  void FindInlineItems();

  std::vector<WorkItem> items_;
  bool hasParallelItems_ = false;
};

}  // namespace quiren
