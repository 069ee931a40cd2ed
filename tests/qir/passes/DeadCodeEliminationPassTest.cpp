#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class DeadCodeEliminationPassTest : public test::GraphTest {
 protected:
  // Adds an IfLayer with two new graphs. With `isNested`, the second graph has an IfLayer, too.
  Tensor* AddIfLayer(GraphBuilder& at, Tensor* flag, bool isNested) {
    auto* choice = at.Create<IfLayer>(flag->shape, {flag, flag});
    for (GraphLink* link : {&choice->subgraphs.first, &choice->subgraphs.second}) {
      Graph* branch = context.GetModule().AddGraph();
      link->Set(branch);
      Tensor* result = branch->AddInput(flag->shape, {0, 0, true});
      GraphBuilder inside(*branch);
      if (isNested && link == &choice->subgraphs.second) result = AddIfLayer(inside, result, false);
      branch->AddOutput(result, {0, 0, true});
    }
    return choice->GetOutput();
  }
};

// The first IfLayer isn't used. Its graphs must go with it, since no target may support their
// layers.
TEST_F(DeadCodeEliminationPassTest, RemovesGraphsThatNoLayerRuns) {
  Tensor* flag = AddInput({DataType::Boolean, {1}});
  AddIfLayer(builder, flag, /*isNested=*/true);
  AddOutput(AddIfLayer(builder, flag, /*isNested=*/false));
  ASSERT_TRUE(DeadCodeEliminationPass().RunOnModule(context.GetModule()));
  EXPECT_EQ(Kinds(), "IfLayer");
  EXPECT_EQ(context.GetModule().graphs.size(), 3u);
}

}  // namespace
}  // namespace quiren::qir
