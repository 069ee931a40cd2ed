#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class DeadCodeEliminationPassTest : public test::GraphTest {
 protected:
  // A choice between two graphs, the second of which may choose, too.
  Tensor* AddChoice(GraphBuilder& place, Tensor* flag, bool isNested) {
    auto* choice = place.Create<IfLayer>(flag->shape, {flag, flag});
    for (GraphLink* link : {&choice->subgraphs.first, &choice->subgraphs.second}) {
      Graph* branch = context.GetModule().AddGraph();
      link->Set(branch);
      Tensor* result = branch->AddInput(flag->shape, {0, 0, true});
      GraphBuilder inside(*branch);
      if (isNested && link == &choice->subgraphs.second) result = AddChoice(inside, result, false);
      branch->AddOutput(result, {0, 0, true});
    }
    return choice->GetOutput();
  }
};

// No target may take what is in them.
TEST_F(DeadCodeEliminationPassTest, GraphsThatNoLayerRunsGo) {
  Tensor* flag = AddInput({DataType::Boolean, {1}});
  AddChoice(builder, flag, /*isNested=*/true);
  AddOutput(AddChoice(builder, flag, /*isNested=*/false));
  ASSERT_TRUE(DeadCodeEliminationPass().RunOnModule(context.GetModule()));
  EXPECT_EQ(Kinds(), "IfLayer");
  EXPECT_EQ(context.GetModule().graphs.size(), 3u);
}

}  // namespace
}  // namespace quiren::qir
