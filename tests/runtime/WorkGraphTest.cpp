#include <gmock/gmock.h>

#include <random>

#include "runtime/WorkGraph.h"

namespace quiren {
namespace {

using Link = WorkGraph::Link;

// Returns for each work how many others it waits for, and whether it is inline ("i") or can run on
// a worker thread beside others ("w"): "0w 0w 2i ".
std::string Describe(size_t works, std::vector<Link> links) {
  const auto graph = WorkGraph::Build(works, links);
  if (!graph) return "refused";
  std::string text;
  for (const WorkGraph::Work& work : graph->GetWorks()) {
    text += std::to_string(work.pending) + (work.isInline ? "i " : "w ");
  }
  return text;
}

TEST(WorkGraph, FindsWhatAWorkWaitsForAndWhetherOthersCanRunBesideIt) {
  const struct {
    size_t works;
    std::vector<Link> links;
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
      {WorkGraph::kMaxWorks + 1, {}, "refused"},
  };
  for (const auto& [works, links, expected] : cases) EXPECT_EQ(Describe(works, links), expected);
}

// Returns for each work the set of works that wait for it, directly or not, one bit for each.
std::vector<uint32_t> FindLaterWorks(const WorkGraph& graph) {
  const auto& works = graph.GetWorks();
  std::vector<uint32_t> later(works.size());
  for (size_t i = works.size(); i-- > 0;) {
    for (uint16_t successor : works[i].successors) later[i] |= 1u << successor | later[successor];
  }
  return later;
}

// By definition, a work is inline if each of the others has to run before or after it.
TEST(WorkGraph, AgreesWithTheDefinitionOnRandomGraphs) {
  std::mt19937 random(1);
  size_t inlineWorks = 0;
  for (int round = 0; round < 500; ++round) {
    const uint32_t works = 2 + random() % 12;
    std::vector<Link> links;
    for (uint32_t n = random() % (2 * works); n > 0; --n) {
      const uint32_t from = random() % (works - 1);
      links.push_back({from, from + 1 + static_cast<uint32_t>(random() % (works - from - 1))});
    }
    const auto graph = WorkGraph::Build(works, links);
    ASSERT_TRUE(graph);
    const std::vector<uint32_t> later = FindLaterWorks(*graph);
    for (size_t i = 0; i < works; ++i) {
      bool isOrderedWithAll = true;
      for (size_t j = 0; j < works; ++j) {
        isOrderedWithAll &= i == j || (later[std::min(i, j)] >> std::max(i, j) & 1);
      }
      const bool isInline = graph->GetWorks()[i].isInline;
      EXPECT_EQ(isInline, isOrderedWithAll) << round << " " << i;
      inlineWorks += isInline;
    }
  }
  EXPECT_GT(inlineWorks, 100u);
}

}  // namespace
}  // namespace quiren
