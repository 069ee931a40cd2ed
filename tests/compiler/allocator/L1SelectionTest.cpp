#include <gmock/gmock.h>

#include "compiler/allocator/L1Selection.h"

namespace quiren::compiler {
namespace {

using testing::ElementsAre;

// The offset where each object begins in L1, or std::nullopt if it lies in ordinary memory.
using Starts = std::vector<std::optional<uint64_t>>;

// A chain of objects with these sizes. Each is in use at the same time as the one before it and the
// one after it, so it mustn't overlap with these two in L1. It may overlap with all others.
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

  // Chooses objects for L1, where the bytes from `base` to `limit` are free. Returns where each
  // object begins there, or std::nullopt if it doesn't get into L1.
  Starts Select(uint64_t base, uint64_t limit, bool exhaustive, uint64_t maxWork = UINT64_MAX) {
    // An object outside of L1 costs as much as it has bytes.
    const CostFunction cost = [this](std::span<const ProposedObject> objects, uint32_t) {
      double sum = 0;
      for (const ProposedObject& object : objects) sum += object.inL1 ? 0 : sizes[object.id];
      return sum;
    };
    return SelectL1(
        {graph, ids, sizes, excluded, preferred, base, limit, exhaustive, 1.0f, cost, maxWork});
  }

  std::vector<uint64_t> ids;
  std::vector<uint64_t> sizes;
  AdjacencyGraph graph{{}};
  std::vector<bool> excluded;
  std::vector<bool> preferred;
};

// In a chain, only neighbours mustn't overlap. So three objects of 4 bytes fit into 8 bytes of L1:
// the third one lies at the same place as the first.
TEST(L1Selection, TakesAllObjectsIfTheyFit) {
  for (const bool exhaustive : {false, true}) {
    Chain chain({4, 4, 4});
    EXPECT_THAT(chain.Select(/*base=*/0, /*limit=*/8, exhaustive), ElementsAre(0, 4, 0));
    const Starts noneOfThree(3);  // std::nullopt for each object
    EXPECT_EQ(chain.Select(/*base=*/8, /*limit=*/8, exhaustive), noneOfThree) << "no room is left";
    EXPECT_EQ(chain.Select(/*base=*/9, /*limit=*/8, exhaustive), noneOfThree)
        << "the base lies beyond the end";

    Chain lonely({4});
    EXPECT_THAT(lonely.Select(/*base=*/2, /*limit=*/6, exhaustive), ElementsAre(2));
    lonely.excluded = {true};  // must not go to L1
    EXPECT_THAT(lonely.Select(/*base=*/2, /*limit=*/6, exhaustive), ElementsAre(std::nullopt));
  }
}

// Neighbours in the chain mustn't overlap. If two of them don't fit into the 8 bytes of L1
// together, one has to stay out, which costs as much as it has bytes.
TEST(L1Selection, TheExhaustiveSearchLeavesOutTheObjectsThatCostLeast) {
  // The object of 4 bytes fits with neither of its neighbours. Without it, all others fit.
  Chain chain({5, 2, 5, 4, 5});
  EXPECT_THAT(chain.Select(/*base=*/0, /*limit=*/8, /*exhaustive=*/true),
              ElementsAre(0, 5, 0, std::nullopt, 0));
  EXPECT_THAT(Chain({5, 4}).Select(/*base=*/0, /*limit=*/8, /*exhaustive=*/true),
              ElementsAre(0, std::nullopt))
      << "it would be enough to leave out either, but the second costs less";

  // If the object of 4 bytes is preferred, both of its neighbours have to stay out instead.
  chain.preferred[3] = true;
  const Starts starts = chain.Select(/*base=*/0, /*limit=*/8, /*exhaustive=*/true);
  EXPECT_TRUE(starts[3].has_value());
  EXPECT_FALSE(starts[2] || starts[4]);

  // If two neighbours are preferred, no preference counts.
  chain.preferred[4] = true;
  EXPECT_THAT(chain.Select(/*base=*/0, /*limit=*/8, /*exhaustive=*/true),
              ElementsAre(0, 5, 0, std::nullopt, 0));
}

// Only one of two objects fits into L1. The exhaustive search leaves out the smaller one, which
// costs less. If there is no time to compare them, it leaves out the larger one.
TEST(L1Selection, StopsComparingObjectsIfThatTakesTooLong) {
  Chain chain({4, 5});
  const auto select = [&](uint64_t maxWork) {
    return chain.Select(/*base=*/0, /*limit=*/8, /*exhaustive=*/true, maxWork);
  };
  EXPECT_THAT(select(/*maxWork=*/100), ElementsAre(std::nullopt, 0));
  EXPECT_THAT(select(/*maxWork=*/1), ElementsAre(0, std::nullopt));
}

// An exhaustive search chooses the next object to take out of L1. If there are 100 candidates or
// more, it only tries a share of them, the coverage.
TEST(L1Selection, CoverageLimitsLongListsOfEvictions) {
  EXPECT_EQ(CountTriedEvictions(250, /*coverage=*/0.5f), 125u);
  EXPECT_EQ(CountTriedEvictions(250, /*coverage=*/0.0f), 1u) << "at least one";
  EXPECT_EQ(CountTriedEvictions(250, /*coverage=*/7.0f), 250u) << "no more than there are";
  EXPECT_EQ(CountTriedEvictions(99, /*coverage=*/0.5f), 99u) << "a short list, so all are tried";
}

}  // namespace
}  // namespace quiren::compiler
