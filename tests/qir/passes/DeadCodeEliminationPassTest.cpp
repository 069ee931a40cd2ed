#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class DeadCodeEliminationPassTest : public test::GraphTest {
 protected:
  // Adds an IfLayer with two new graphs at the end of the graph that `at` builds. With `isNested`,
  // the second new graph has an IfLayer, too, which has two further graphs.
  Tensor* AddIfLayer(GraphBuilder& at, Tensor* flag, bool isNested) {
    auto* choice = at.Create<IfLayer>(flag->shape, {flag, flag});
    for (GraphLink* link : {&choice->subgraphs.first, &choice->subgraphs.second}) {
      Graph* branch = context.GetModule().AddGraph();
      link->Set(branch);
      const IOLink io(/*position=*/0, /*linkId=*/0, /*frontend=*/true);
      Tensor* result = branch->AddInput(flag->shape, io);
      GraphBuilder inside(*branch);
      if (isNested && link == &choice->subgraphs.second) result = AddIfLayer(inside, result, false);
      branch->AddOutput(result, io);
    }
    return choice->GetOutput();
  }
};

// No layer reads the result of the first IfLayer. Its two graphs, and the two of the IfLayer in one
// of them, must go with it, since no target may support their layers.
TEST_F(DeadCodeEliminationPassTest, RemovesGraphsThatNoLayerRuns) {
  Tensor* flag = AddInput({DataType::Boolean, {1}});
  AddIfLayer(builder, flag, /*isNested=*/true);
  AddOutput(AddIfLayer(builder, flag, /*isNested=*/false));
  ASSERT_TRUE(DeadCodeEliminationPass().RunOnModule(context.GetModule()));
  EXPECT_EQ(Kinds(), "IfLayer");
  // The main graph is left, and the two graphs of the other IfLayer.
  EXPECT_EQ(context.GetModule().graphs.size(), 3u);
}

}  // namespace
}  // namespace quiren::qir
