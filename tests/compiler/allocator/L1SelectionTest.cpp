#include <gmock/gmock.h>

#include "compiler/allocator/L1Selection.h"

namespace quiren::compiler {
namespace {

using testing::ElementsAre;
using Starts = std::vector<std::optional<uint64_t>>;

// A chain of objects, each alive together with the one before and the one after.
struct Chain {
  explicit Chain(std::vector<uint64_t> objectSizes) : sizes(std::move(objectSizes)) {
    std::vector<std::vector<uint32_t>> neighbors(sizes.size());
    for (uint32_t i = 0; i < sizes.size(); ++i) {
      ids.push_back(i);
      if (i > 0) neighbors[i].push_back(i - 1);
      if (i + 1 < sizes.size()) neighbors[i].push_back(i + 1);
    }
    graph = AdjacencyGraph(neighbors);
    excluded.resize(sizes.size());
    preferred.resize(sizes.size());
  }

  // Returns where each object begins in L1, or std::nullopt for those that don't get into it.
  Starts Select(uint64_t base, uint64_t limit, bool exhaustive) {
    // An object outside of L1 costs as much as it has bytes.
    const CostFunction cost = [this](std::span<const ProposedObject> objects, uint32_t) {
      double sum = 0;
      for (const ProposedObject& object : objects) sum += object.inL1 ? 0 : sizes[object.id];
      return sum;
    };
    return SelectL1({graph, ids, sizes, excluded, preferred, base, limit, exhaustive, 1.0f, cost});
  }

  std::vector<uint64_t> ids;
  std::vector<uint64_t> sizes;
  AdjacencyGraph graph{{}};
  std::vector<bool> excluded;
  std::vector<bool> preferred;
};

TEST(L1Selection, TakesAllObjectsIfTheyFit) {
  for (const bool exhaustive : {false, true}) {
    Chain chain({4, 4, 4});
    EXPECT_THAT(chain.Select(0, 8, exhaustive), ElementsAre(0, 4, 0));
    EXPECT_EQ(chain.Select(8, 8, exhaustive), Starts(3)) << "no room above the base";
    EXPECT_EQ(chain.Select(9, 8, exhaustive), Starts(3)) << "the base lies beyond the end";

    Chain lonely({4});
    EXPECT_THAT(lonely.Select(2, 6, exhaustive), ElementsAre(2));
    lonely.excluded = {true};
    EXPECT_EQ(lonely.Select(2, 6, exhaustive), Starts(1));
  }
}

// Of two neighbours that don't fit into L1 together, one has to stay out.
TEST(L1Selection, TheExhaustiveSearchLeavesOutTheObjectsThatCostLeast) {
  Chain chain({5, 2, 5, 4, 5});
  EXPECT_THAT(chain.Select(0, 8, /*exhaustive=*/true), ElementsAre(0, 5, 0, std::nullopt, 0));
  EXPECT_THAT(Chain({5, 4}).Select(0, 8, /*exhaustive=*/true), ElementsAre(0, std::nullopt))
      << "either would do";

  chain.preferred[3] = true;
  const Starts starts = chain.Select(0, 8, /*exhaustive=*/true);
  EXPECT_TRUE(starts[3].has_value());
  EXPECT_FALSE(starts[2] || starts[4]);

  // If two neighbours are preferred that don't fit together, no preference counts.
  chain.preferred[4] = true;
  EXPECT_THAT(chain.Select(0, 8, /*exhaustive=*/true), ElementsAre(0, 5, 0, std::nullopt, 0));
}

TEST(L1Selection, CoverageLimitsLongListsOfEvictions) {
  EXPECT_EQ(CountTriedEvictions(250, 0.5f), 125u);
  EXPECT_EQ(CountTriedEvictions(250, 0.0f), 1u);
  EXPECT_EQ(CountTriedEvictions(250, 7.0f), 250u);
  EXPECT_EQ(CountTriedEvictions(99, 0.5f), 99u);
}

}  // namespace
}  // namespace quiren::compiler
