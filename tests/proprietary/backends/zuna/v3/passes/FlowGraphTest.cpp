#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"
#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::ElementsAre;
using testing::IsEmpty;

class FlowGraphTest : public test::CopyPassTest {
 protected:
  // Returns the blocks between entry and return in the order in which they run: a letter for each
  // flow, in the order in which the test added them, and "-" for a plain block.
  std::string FollowChain() {
    std::string chain;
    for (mlir::Block* block = &function.front();;) {
      const auto next = block->getTerminator()->getSuccessors();
      if (next.empty()) return chain;
      block = next.back();
      const auto flow = llvm::find(flows, block);
      chain += flow == flows.end() ? '-' : static_cast<char>('a' + (flow - flows.begin()));
    }
  }
};

// Flows read each other's results directly or through views.
TEST_F(FlowGraphTest, KnowsWhichFlowsReadWhichResults) {
  const Value input = Input();
  const Value a = Flow({input});
  const Value view = View(View(a));
  const Value b = Flow({input, view});
  Flow({view, b});
  const FlowGraph graph(function);
  EXPECT_EQ(graph.flows, flows);
  EXPECT_THAT(graph.order.GetPredecessors(0), IsEmpty());
  EXPECT_THAT(graph.order.GetSuccessors(0), ElementsAre(1, 2));
  EXPECT_THAT(graph.order.GetPredecessors(2), ElementsAre(0, 1));
}

// There are two branches: flow c reads the result of a, and d that of b. The second time, c must
// also run before b.
TEST_F(FlowGraphTest, PutsBranchesIntoOneChain) {
  const Value input = Input();
  const Value a = Flow({input}), b = Flow({input});
  const Value c = Flow({a}), d = Flow({b});
  Output(c);
  Output(d);
  ASSERT_TRUE(succeeded(ReorderFlowBlocks(function, {})));
  EXPECT_EQ(FollowChain(), "bdac--");
  ASSERT_TRUE(succeeded(ReorderFlowBlocks(function, BlockPair(flows[2], flows[1]))));
  EXPECT_EQ(FollowChain(), "ac-bd-");
  EXPECT_TRUE(succeeded(mlir::verify(*module)));
}

TEST_F(FlowGraphTest, FailsIfFlowsWouldWaitForEachOther) {
  Flow({Flow({Input()})});
  EXPECT_TRUE(failed(ReorderFlowBlocks(function, BlockPair(flows[1], flows[0]))));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
