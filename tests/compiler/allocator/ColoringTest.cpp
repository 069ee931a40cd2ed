#include <gmock/gmock.h>

#include <random>

#include "compiler/allocator/Coloring.h"

namespace quiren::compiler {
namespace {

// Pairs of neighbours: objects that are in use at the same time, and so mustn't overlap in memory.
using Edges = std::vector<std::pair<uint32_t, uint32_t>>;

AdjacencyGraph MakeGraph(uint32_t size, const Edges& edges) {
  std::vector<std::vector<uint32_t>> neighbors(size);
  for (const auto& [a, b] : edges) {
    neighbors[a].push_back(b);
    neighbors[b].push_back(a);
  }
  for (auto& list : neighbors) std::sort(list.begin(), list.end());
  return AdjacencyGraph(neighbors);
}

// Returns whether two neighbours share a byte. Buffer i takes `sizes[i]` bytes up to `ends[i]`.
bool Overlap(const AdjacencyGraph& graph, const std::vector<uint64_t>& sizes,
             const std::vector<uint64_t>& ends) {
  for (uint32_t arc = 0; arc < graph.ArcCount(); ++arc) {
    const uint32_t a = graph.Tail(arc);
    const uint32_t b = graph.Head(arc);
    if (ends[a] > ends[b] - sizes[b] && ends[b] > ends[a] - sizes[a]) return true;
  }
  return false;
}

// Only objects that an edge joins mustn't overlap. The peak is the highest offset where one ends.
TEST(Coloring, FindsTheLowestPeakOfSmallGraphs) {
  const struct {
    const char* name;
    Edges edges;
    std::vector<uint64_t> sizes;
    uint64_t peak;  // counted from the base
  } kCases[] = {
      // All may overlap, so the peak is the largest size.
      {"no edges", {}, {4, 9, 2}, 9},
      // None may overlap: 1 + 2 + 3.
      {"triangle", {{0, 1}, {1, 2}, {0, 2}}, {1, 2, 3}, 6},
      // The first and the last object may overlap: 2 + max(5, 7).
      {"path", {{0, 1}, {1, 2}}, {5, 2, 7}, 9},
      // Two levels can't be enough, since an odd number of objects can't alternate between them.
      {"cycle of five, which has no transitive orientation",
       {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {0, 4}},
       {1, 1, 1, 1, 1},
       3},
      // The objects 1, 2 and 3 are all neighbours of each other: 3 * 8.
      {"chain with a connection over two layers",
       {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {1, 3}, {4, 5}},
       {8, 8, 8, 8, 8, 8},
       24},
  };
  constexpr uint64_t kBase = 100;
  for (const auto& c : kCases) {
    const AdjacencyGraph graph = MakeGraph(c.sizes.size(), c.edges);
    const Coloring coloring = ColorBuffers(graph, c.sizes, kBase);
    EXPECT_EQ(coloring.peak, kBase + c.peak) << c.name;
    EXPECT_FALSE(Overlap(graph, c.sizes, coloring.ends)) << c.name;
  }
}

// Places the objects of random graphs with few and many edges in memory. Most of these graphs have
// no transitive orientation, so heuristics choose the layout. Then takes objects out of the layout.
TEST(Coloring, NeighboursNeverShareBytes) {
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    const uint32_t count = 1 + random() % 30;
    Edges edges;
    std::vector<uint64_t> sizes;
    for (uint32_t a = 0; a < count; ++a) {
      sizes.push_back(1 + random() % 9);
      for (uint32_t b = 0; b < a; ++b) {
        if (random() % 10 < static_cast<uint32_t>(round % 10)) edges.push_back({b, a});
      }
    }
    const AdjacencyGraph graph = MakeGraph(count, edges);
    const Coloring coloring = ColorBuffers(graph, sizes, /*base=*/0);
    ASSERT_EQ(coloring.bottomUp.size(), count);
    ASSERT_FALSE(Overlap(graph, sizes, coloring.ends));
    ASSERT_EQ(coloring.peak, *std::max_element(coloring.ends.begin(), coloring.ends.end()));

    // The support is the buffer that ends at the peak, and all below it. The peak is the same
    // without any other buffer.
    const std::vector<uint32_t> support = FindPeakAndSupport(graph, coloring);
    for (uint32_t buffer = 0; buffer < count; ++buffer) {
      std::vector<uint64_t> ends = SinkWithout(buffer, graph, sizes, /*base=*/0, coloring);
      if (std::find(support.begin(), support.end(), buffer) == support.end()) {
        ASSERT_EQ(*std::max_element(ends.begin(), ends.end()), coloring.peak);
      }
      ASSERT_EQ(ends[buffer], 0u) << "this marks an object that was taken out";
      ends[buffer] = sizes[buffer] + 1000;  // above all others, so that it overlaps none
      ASSERT_FALSE(Overlap(graph, sizes, ends));
    }

    // The buffers can also be taken out one after the other. FindPeakAndSupport then only finds
    // buffers that are left.
    Coloring remaining = coloring;
    for (uint32_t buffer = 0; buffer + 1 < count; ++buffer) {
      remaining.ends = SinkWithout(buffer, graph, sizes, /*base=*/0, remaining);
      remaining.peak = *std::max_element(remaining.ends.begin(), remaining.ends.end());
      for (uint32_t found : FindPeakAndSupport(graph, remaining)) ASSERT_GT(found, buffer);

      // Move the buffers that were taken out far apart, so that they overlap none.
      std::vector<uint64_t> ends = remaining.ends;
      for (uint32_t gone = 0; gone <= buffer; ++gone) ends[gone] = 1000 * (gone + 1);
      ASSERT_FALSE(Overlap(graph, sizes, ends));
    }
  }
}

TEST(AdjacencyGraph, SubgraphsAndComponentsKeepTheirOrder) {
  const AdjacencyGraph graph = MakeGraph(6, {{0, 3}, {3, 5}, {1, 4}, {0, 5}});
  EXPECT_EQ(graph.ConnectedComponents(),
            (std::vector<std::vector<uint32_t>>{{0, 3, 5}, {1, 4}, {2}}));

  // A subgraph numbers its nodes from 0, so the nodes 0, 1 and 5 become 0, 1 and 2. Only the edge
  // between 0 and 5 is left.
  const AdjacencyGraph part = graph.Subgraph(std::vector<uint32_t>{0, 1, 5});
  EXPECT_THAT(part.Neighbors(0), testing::ElementsAre(2));
  EXPECT_THAT(part.Neighbors(1), testing::IsEmpty());
}

}  // namespace
}  // namespace quiren::compiler
