#include <gmock/gmock.h>

#include <random>

#include "runtime/WorkGraph.h"

namespace quiren {
namespace {

using Dependency = WorkGraph::Dependency;

// Returns for each item how many others it waits for, and whether it is inline ("i") or can run on
// a worker thread beside others ("w"): "0w 0w 2i ".
std::string Describe(size_t itemCount, std::vector<Dependency> dependencies) {
  const auto graph = WorkGraph::Build(itemCount, dependencies);
  if (!graph) return "refused";
  std::string text;
  for (const WorkGraph::WorkItem& item : graph->GetItems()) {
    text += std::to_string(item.pending) + (item.isInline ? "i " : "w ");
  }
  return text;
}

// The items of a WorkGraph stand for compiled results. A dependency {0, 2} says that item 2 waits
// for item 0.
TEST(WorkGraph, FindsWhatAnItemWaitsForAndWhetherOthersCanRunBesideIt) {
  const struct {
    size_t itemCount;
    std::vector<Dependency> dependencies;
    std::string expected;
  } cases[] = {
      {0, {}, ""},
      {1, {}, "0i "},
      {3, {{0, 2}, {1, 2}, {0, 2}}, "0w 0w 2i "},
      {3, {{0, 1}, {1, 2}}, "0i 1i 1i "},
      {3, {{0, 1}, {1, 2}, {0, 2}}, "0i 1i 2i "},
      {3, {{0, 1}}, "0w 1w 0w "},
      {2, {{1, 1}}, "refused"},
      {2, {{1, 0}}, "refused"},
      {2, {{0, 2}}, "refused"},
      {WorkGraph::kMaxItems + 1, {}, "refused"},
  };
  for (const auto& [itemCount, dependencies, expected] : cases) {
    EXPECT_EQ(Describe(itemCount, dependencies), expected);
  }
}

// Returns for each item the set of items that wait for it, directly or not, with one bit for each.
std::vector<uint32_t> FindLaterItems(const WorkGraph& graph) {
  const auto& items = graph.GetItems();
  std::vector<uint32_t> later(items.size());
  for (size_t i = items.size(); i-- > 0;) {
    for (uint16_t successor : items[i].successors) later[i] |= 1u << successor | later[successor];
  }
  return later;
}

// By definition, an item is inline if each of the others has to run before or after it. WorkGraph
// finds these items in a faster way than this test.
TEST(WorkGraph, AgreesWithTheDefinitionOnRandomGraphs) {
  std::mt19937 random(1);
  size_t inlineItems = 0;
  for (int round = 0; round < 500; ++round) {
    const uint32_t itemCount = 2 + random() % 12;
    std::vector<Dependency> dependencies;
    for (uint32_t n = random() % (2 * itemCount); n > 0; --n) {
      const uint32_t producer = random() % (itemCount - 1);
      const uint32_t distance = 1 + random() % (itemCount - producer - 1);
      dependencies.push_back({producer, producer + distance});
    }
    const auto graph = WorkGraph::Build(itemCount, dependencies);
    ASSERT_TRUE(graph);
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
  EXPECT_GT(inlineItems, 100u);
}

}  // namespace
}  // namespace quiren
