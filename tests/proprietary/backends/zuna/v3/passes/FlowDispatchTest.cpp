#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"
#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::Each;
using testing::ElementsAre;

// Two flows run on one core or on two. The score is 1000 / (the time until both are done + the time
// for which cores are idle). It assumes that each flow takes 4 units of time, and that a result
// needs 10 to get to another core.
TEST(ScoreCandidate, PrefersTwoCoresForIndependentFlowsOnly) {
  Precedence flows(2);
  const auto score = [&](const FlowCores& cores) {
    return ScoreCandidate(flows, /*order=*/{0, 1}, cores, /*numCores=*/2);
  };
  // On two cores, both flows end after 4 units. On one core, they take 8, and the other core is
  // idle.
  EXPECT_EQ(score({0, 1}), 1000.0 / (4 + 0));
  EXPECT_EQ(score({0, 0}), 1000.0 / (8 + 8));

  // Now the second flow reads the result of the first. On two cores, it ends after 4 + 10 + 4
  // units. Each core is busy for only 4 of them.
  flows.Add(/*before=*/0, /*after=*/1);
  EXPECT_EQ(score({0, 1}), 1000.0 / (18 + 2 * 14));
  EXPECT_EQ(score({0, 0}), 1000.0 / (8 + 8));
}

// There are two chains of four flows each: the flows with even and those with odd numbers. Before
// the search, each chain changes to the other core half-way, which costs time.
TEST(ImproveDispatch, FindsTwoCoresForTwoChains) {
  Precedence flows(8);
  for (uint32_t i = 0; i < 6; ++i) flows.Add(/*before=*/i, /*after=*/i + 2);
  const std::vector<uint32_t> allFlows = {0, 1, 2, 3, 4, 5, 6, 7};
  const auto improve = [&](const DispatchSearch& search, const std::vector<uint32_t>& freeFlows) {
    return ImproveDispatch(flows, /*cores=*/{0, 1, 0, 1, 1, 0, 1, 0}, freeFlows, /*numCores=*/2,
                           search);
  };

  // The search finds cores that are more than twice as good.
  const DispatchSearch search = {.population = 100, .generations = 20};
  const FlowCores found = improve(search, allFlows),
                  unchanged = improve({.generations = 0}, allFlows);
  EXPECT_GT(ScoreCandidate(flows, /*order=*/allFlows, found, /*numCores=*/2),
            2 * ScoreCandidate(flows, /*order=*/allFlows, unchanged, /*numCores=*/2));
  EXPECT_EQ(improve(search, allFlows), found);  // always finds the same
  EXPECT_EQ(improve(search, /*freeFlows=*/{}), unchanged);

  // Numbers outside of what the search uses are no error. It limits the population to a number from
  // 1 to 10,000, and the generations to 1,000.
  for (const uint32_t population : {0, 1, 3, 20'002}) {
    EXPECT_EQ(improve({population, 1}, allFlows).size(), 8u);
  }
  EXPECT_EQ(improve({.population = 2, .generations = UINT32_MAX}, allFlows).size(), 8u);
}

class FlowDispatchPassTest : public test::CopyPassTest {
 protected:
  // Returns the core of each flow, in the order of the function. A "!" marks the last flow of a
  // core: "000!" are three flows on core 0.
  std::string Dispatch(uint32_t numCores, bool reorders = false) {
    EXPECT_TRUE(Run(CreateFlowDispatchPass(numCores, {.generations = 2}, reorders)));
    std::string cores;
    for (test::FlowIndicatorOp flow : FindAll<test::FlowIndicatorOp>()) {
      cores +=
          std::to_string(flow.getCoreId()) + (flow->hasAttr(annotations::IsLastFlow) ? "!" : "");
    }
    return cores;
  }
};

TEST_F(FlowDispatchPassTest, KeepsAChainOnOneCore) {
  EXPECT_EQ(Dispatch(/*numCores=*/2), "");  // there are no flows yet
  const Value input = Input();
  Flow({Flow({Flow({input})})});  // three flows, each of which reads the result of the one before
  EXPECT_EQ(Dispatch(/*numCores=*/1), "000!");
  EXPECT_EQ(Dispatch(/*numCores=*/3), "000!");
}

// Branch ids come with the graph. A flow that has one runs on core id % cores. So on two cores, the
// flows with the odd ids 5 and -1 run on core 1, and the one with the id 2 on core 0.
TEST_F(FlowDispatchPassTest, PutsBranchesOnTheCoresOfTheirIds) {
  const Value input = Input();
  for (const int branch : {5, -1, 2}) {
    Flow({input});
    flows.back()->back().setAttr(annotations::BranchId, builder.getI32IntegerAttr(branch));
  }
  EXPECT_EQ(Dispatch(/*numCores=*/2), "11!0!");
}

// The second flow must wait for the first. The third one only reads the network's input, so it is
// ready earlier than the second one, and moves before it.
TEST_F(FlowDispatchPassTest, PutsFlowsThatAreReadyFirst) {
  const Value input = Input();
  const Value first = Flow({input});
  Flow({first});
  Flow({input});
  ASSERT_NE(Dispatch(/*numCores=*/2, /*reorders=*/true), "");
  const FlowGraph graph(function);
  EXPECT_THAT(graph.flows, ElementsAre(flows[0], flows[2], flows[1]));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
