#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"
#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::ElementsAre;
using testing::IsEmpty;

class FlowGraphTest : public test::CopyPassTest {
 protected:
  // Returns all blocks behind the first one in the order in which they run: "a" for the flow that
  // the test has added first, "b" for the second one and so on, and "-" for a block that isn't a
  // flow.
  std::string GetBlockOrder() {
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

// Flows read each other's results directly or through views. The second flow reads the result of
// the first, and the third one reads the results of both.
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

// There are two branches: flow c reads the result of a, and d that of b. The flows of a branch come
// one after the other. Each "-" is a block with an output: that of c, and at the end that of d.
TEST_F(FlowGraphTest, PutsBranchesIntoOneChain) {
  const Value input = Input();
  const Value a = Flow({input}), b = Flow({input});
  const Value c = Flow({a}), d = Flow({b});
  Output(c);
  Output(d);
  ASSERT_TRUE(succeeded(ReorderFlowBlocks(function, /*pairs=*/{})));
  EXPECT_EQ(GetBlockOrder(), "bdac--");

  // Now c must also run before b.
  ASSERT_TRUE(succeeded(ReorderFlowBlocks(function, BlockPair(flows[2], flows[1]))));
  EXPECT_EQ(GetBlockOrder(), "ac-bd-");
  EXPECT_TRUE(succeeded(mlir::verify(*module)));
}

// The second flow reads the result of the first, but is asked to run before it.
TEST_F(FlowGraphTest, FailsIfFlowsWouldWaitForEachOther) {
  Flow({Flow({Input()})});
  EXPECT_TRUE(failed(ReorderFlowBlocks(function, BlockPair(flows[1], flows[0]))));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
