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
  // Adds a constant of 256 bytes, as many as `type` has.
  Value Constant() {
    return builder.create<test::ConstTensorOp>(builder.getUnknownLoc(), type,
                                               mlir::qir::DataAttr::get(context.get(), 256));
  }
};

// Inputs, views and constants only describe tensors. They stand in blocks between the flows, which
// compute. The first pass moves each description to the block before the first flow that needs it.
TEST_F(DataPlacementTest, MovesDescriptionsToTheFirstFlowThatNeedsThem) {
  const Value input = Input(), unused = View(input);
  const Value innerView = View(input), view = View(innerView), constant = Constant();
  const Value first = Flow({input});
  const Value second = Flow({first, view});
  const Value third = Flow({second, view, constant});
  Output(third);
  ASSERT_TRUE(Run(CreateBlockSchedulingPass()));
  EXPECT_EQ(CountFlowsBefore(input), 0);
  EXPECT_EQ(CountFlowsBefore(view), 1);  // the second flow is the first that needs it
  EXPECT_EQ(CountFlowsBefore(innerView), 1);
  EXPECT_EQ(CountFlowsBefore(constant), 2);  // only the third flow needs it
  EXPECT_EQ(CountFlowsBefore(unused), 0);    // stays where it was

  // This pass moves all constants to the beginning of the function.
  ASSERT_TRUE(Run(CreateConstantMergePass()));
  EXPECT_EQ(CountFlowsBefore(constant), 0);
}

// To find out where a tensor lies in memory, passes look at each of its users. If they did that for
// each of a thousand readers, it would be a million looks. So all readers get a single view of the
// tensor, and the tensor itself has few users.
TEST_F(DataPlacementTest, GivesManyReadersOneView) {
  const Value stored = Flow({Input()});
  constexpr int kReaders = 1000;
  // Half of the flows read the tensor itself, and the others read views of their own.
  for (int i = 0; i < kReaders; ++i) Flow({i % 2 ? stored : View(stored)});
  Output(stored);
  ASSERT_TRUE(Run(CreateBlockSchedulingPass()));

  // The tensor's users are now the output and the new view, which has all readers.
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
  const Value first = Flow({View(input)});
  Flow({View(first)});
  Output(Flow({first}));
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(FindAll<test::FlowIndicatorOp>().size(), 2u);
  EXPECT_EQ(FindAll<test::TensorLoadViewOp>().size(), 1u);  // that of the input
  // The blocks are those of the two flows, and the function's first and last one.
  EXPECT_EQ(function.getBlocks().size(), 4u);

  // Without the output, nothing is needed any more. The function still keeps its first and its last
  // block.
  builder.setInsertionPoint(&function.back().back());
  FindAll<test::OutputTensorOp>()[0].erase();
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(function.getBlocks().size(), 2u);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
