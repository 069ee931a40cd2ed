#include <gmock/gmock.h>

#include <random>

#include "runtime/WorkGraph.h"

namespace quiren {
namespace {

using Dependency = WorkGraph::Dependency;

// Builds a WorkGraph and describes each of its items: the number of items that it waits for, then
// "w" if it can run at the same time as another item, on a worker thread, or "i" (inline) if it
// can't. In "0w 0w 2i ", item 2 waits for the other two. Returns "refused" if Build fails.
std::string Describe(size_t itemCount, std::vector<Dependency> dependencies) {
  const auto graph = WorkGraph::Build(itemCount, dependencies);
  if (!graph) return "refused";
  std::string text;
  for (const WorkGraph::WorkItem& item : graph->GetItems()) {
    text += std::to_string(item.pending) + (item.isInline ? "i " : "w ");
  }
  return text;
}

// The items of a WorkGraph stand for compiled results, which are listed in an order in which they
// can run. A dependency {0, 2} says that item 2 waits for item 0.
TEST(WorkGraph, FindsWhatAnItemWaitsForAndWhetherOthersCanRunBesideIt) {
  const struct {
    size_t itemCount;
    std::vector<Dependency> dependencies;
    std::string expected;
  } cases[] = {
      {0, {}, ""},
      {1, {}, "0i "},
      // Items 0 and 1 can run at the same time. The repeated dependency {0, 2} counts once.
      {3, {{0, 2}, {1, 2}, {0, 2}}, "0w 0w 2i "},
      // Each item waits for the one before it.
      {3, {{0, 1}, {1, 2}}, "0i 1i 1i "},
      {3, {{0, 1}, {1, 2}, {0, 2}}, "0i 1i 2i "},
      // Item 2 can run beside both others.
      {3, {{0, 1}}, "0w 1w 0w "},
      {2, {{1, 1}}, "refused"},                   // item 1 would wait for itself
      {2, {{1, 0}}, "refused"},                   // item 0 would wait for a later item
      {2, {{0, 2}}, "refused"},                   // there is no item 2
      {WorkGraph::kMaxItems + 1, {}, "refused"},  // there are too many items
  };
  for (const auto& [itemCount, dependencies, expected] : cases) {
    EXPECT_EQ(Describe(itemCount, dependencies), expected);
  }
}

// Returns for each item the set of items that wait for it, directly or through other items. If bit
// 3 of element 1 is set, item 3 waits for item 1.
std::vector<uint32_t> FindLaterItems(const WorkGraph& graph) {
  const auto& items = graph.GetItems();
  std::vector<uint32_t> later(items.size());
  for (size_t i = items.size(); i-- > 0;) {
    for (uint16_t successor : items[i].successors) later[i] |= 1u << successor | later[successor];
  }
  return later;
}

// By definition, an item is inline if each other item has to run before or after it. WorkGraph
// finds the inline items in a faster way than this test, which compares each pair of items.
TEST(WorkGraph, FindsTheInlineItemsOfRandomGraphs) {
  std::mt19937 random(1);
  size_t inlineItems = 0;
  for (int round = 0; round < 500; ++round) {
    // Make a graph in which items wait for random earlier items.
    const uint32_t itemCount = 2 + random() % 12;
    std::vector<Dependency> dependencies;
    for (uint32_t n = random() % (2 * itemCount); n > 0; --n) {
      const uint32_t producer = random() % (itemCount - 1);
      const uint32_t distance = 1 + random() % (itemCount - producer - 1);
      dependencies.push_back({producer, producer + distance});
    }
    const auto graph = WorkGraph::Build(itemCount, dependencies);
    ASSERT_TRUE(graph);

    // Find out for each item whether it has a fixed order with every other item.
    const std::vector<uint32_t> later = FindLaterItems(*graph);
    for (size_t i = 0; i < itemCount; ++i) {
      bool isOrderedWithAll = true;
      for (size_t j = 0; j < itemCount; ++j) {
        isOrderedWithAll &= i == j || (later[std::min(i, j)] >> std::max(i, j) & 1);
      }
      const bool isInline = graph->GetItems()[i].isInline;
      EXPECT_EQ(isInline, isOrderedWithAll) << "round " << round << ", item " << i;
      inlineItems += isInline;
    }
  }
  // Make sure that the random graphs have a fair number of inline items.
  EXPECT_GT(inlineItems, 100u);
}

}  // namespace
}  // namespace quiren
