#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"
#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::Each;
using testing::ElementsAre;

// Two flows run on one core or on two. The score is higher if they end early and cores aren't idle.
TEST(ScoreCandidate, PrefersTwoCoresForIndependentFlowsOnly) {
  Precedence flows(2);
  EXPECT_EQ(ScoreCandidate(flows, {0, 1}, {0, 1}, 2), 250);
  EXPECT_EQ(ScoreCandidate(flows, {0, 1}, {0, 0}, 2), 62.5);
  flows.Add(0, 1);  // the second flow waits for the first
  EXPECT_EQ(ScoreCandidate(flows, {0, 1}, {0, 1}, 2), 1000.0 / 46);
  EXPECT_EQ(ScoreCandidate(flows, {0, 1}, {0, 0}, 2), 62.5);
}

// Two chains of four flows each. Both start out with a change of cores half-way, which costs time.
TEST(ImproveDispatch, FindsTwoCoresForTwoChains) {
  Precedence flows(8);
  for (uint32_t i = 0; i < 6; ++i) flows.Add(i, i + 2);
  const std::vector<uint32_t> allFlows = {0, 1, 2, 3, 4, 5, 6, 7};
  const auto improve = [&](const DispatchSearch& search, const std::vector<uint32_t>& freeFlows) {
    return ImproveDispatch(flows, {0, 1, 0, 1, 1, 0, 1, 0}, freeFlows, 2, search);
  };
  const DispatchSearch search = {.population = 100, .generations = 20};
  const FlowCores found = improve(search, allFlows),
                  unchanged = improve({.generations = 0}, allFlows);
  EXPECT_GT(ScoreCandidate(flows, allFlows, found, 2),
            2 * ScoreCandidate(flows, allFlows, unchanged, 2));
  EXPECT_EQ(improve(search, allFlows), found);
  EXPECT_EQ(improve(search, /*freeFlows=*/{}), unchanged);
  // Numbers outside of what the search uses are no error.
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
  EXPECT_EQ(Dispatch(2), "");
  const Value input = Input();
  Flow({Flow({Flow({input})})});
  EXPECT_EQ(Dispatch(1), "000!");
  EXPECT_EQ(Dispatch(3), "000!");
}

// Branch ids come with the graph. A flow that has one runs on core id % cores.
TEST_F(FlowDispatchPassTest, PutsBranchesOnTheCoresOfTheirIds) {
  const Value input = Input();
  for (const int branch : {5, -1, 2}) {
    Flow({input});
    flows.back()->back().setAttr(annotations::BranchId, builder.getI32IntegerAttr(branch));
  }
  EXPECT_EQ(Dispatch(2), "11!0!");
}

TEST_F(FlowDispatchPassTest, PutsFlowsThatAreReadyFirst) {
  const Value input = Input();
  const Value a = Flow({input});
  Flow({a});
  Flow({input});
  ASSERT_NE(Dispatch(2, /*reorders=*/true), "");
  const FlowGraph graph(function);
  EXPECT_THAT(graph.flows, ElementsAre(flows[0], flows[2], flows[1]));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
