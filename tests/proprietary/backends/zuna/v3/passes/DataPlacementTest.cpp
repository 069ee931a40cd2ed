#include "tests/support/ZunaPassTest.h"

// Passes that move the operations that describe tensors, and remove unused operations.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;

class DataPlacementTest : public test::CopyPassTest {
 protected:
  // Returns how many flows stand before the operation that gives `value`, or -1 if it is gone.
  int CountFlowsBefore(Value value) {
    int count = 0;
    for (mlir::Block& block : function) {
      if (&block == value.getParentBlock()) return count;
      count += GetFlow(block) != nullptr;
    }
    return -1;
  }
  Value Constant() {
    return builder.create<test::ConstTensorOp>(builder.getUnknownLoc(), type,
                                               mlir::qir::DataAttr::get(context.get(), 256));
  }
};

// Inputs, views and constants only describe tensors. They stand in blocks between the flows, which
// compute.
TEST_F(DataPlacementTest, MovesDescriptionsToTheFirstFlowThatNeedsThem) {
  const Value input = Input(), unused = View(input);
  const Value view = View(View(input)), constant = Constant();
  const Value a = Flow({input});
  Output(Flow({Flow({a, view}), view, constant}));
  ASSERT_TRUE(Run(CreateBlockSchedulingPass()));
  EXPECT_EQ(CountFlowsBefore(input), 0);
  EXPECT_EQ(CountFlowsBefore(view), 1);
  EXPECT_EQ(CountFlowsBefore(view.getDefiningOp()->getOperand(0)), 1);
  EXPECT_EQ(CountFlowsBefore(constant), 2);
  EXPECT_EQ(CountFlowsBefore(unused), 0);
  ASSERT_TRUE(Run(CreateConstantMergePass()));
  EXPECT_EQ(CountFlowsBefore(constant), 0);
}

// Finding out where a tensor lies takes a look at each of its users. If each of a thousand readers
// did that, it would be a million looks, so they get one view together.
TEST_F(DataPlacementTest, GivesManyReadersOneView) {
  const Value stored = Flow({Input()});
  constexpr int kReaders = 1000;
  for (int i = 0; i < kReaders; ++i) Flow({i % 2 ? stored : View(stored)});
  Output(stored);
  ASSERT_TRUE(Run(CreateBlockSchedulingPass()));
  ASSERT_EQ(std::distance(stored.user_begin(), stored.user_end()), 2);
  int readers = 0;
  for (auto view : FindAll<test::TensorLoadViewOp>()) {
    if (view.getInput() == stored) readers = std::distance(view->user_begin(), view->user_end());
  }
  EXPECT_EQ(readers, kReaders);
  // Through the view they still find the tensor in its buffer, that of the output.
  const Value last = FindAll<test::SbldAct1Op>().back().getInput();
  EXPECT_TRUE(mlir::isa<test::OutputTensorOp>(test::WalkToInterfaceOp(last)));
}

// Of three flows, the second one computes a tensor that nothing reads.
TEST_F(DataPlacementTest, RemovesOperationsThatNoOutputNeeds) {
  const Value input = Input();
  const Value a = Flow({View(input)});
  Flow({View(a)});
  Output(Flow({a}));
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(FindAll<test::FlowIndicatorOp>().size(), 2u);
  EXPECT_EQ(FindAll<test::TensorLoadViewOp>().size(), 1u);
  // The function keeps its first block, even if that is empty.
  EXPECT_EQ(function.getBlocks().size(), 4u);
  builder.setInsertionPoint(&function.back().back());
  FindAll<test::OutputTensorOp>()[0].erase();
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(function.getBlocks().size(), 2u);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
