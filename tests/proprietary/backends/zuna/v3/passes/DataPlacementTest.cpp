#include "tests/support/ZunaPassTest.h"

// Passes that move descriptions of tensors, and remove what nobody needs.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;

class DataPlacementTest : public test::CopyPassTest {
 protected:
  // Between which flows an operation stands: 0 is in front of the first one.
  int FindPlace(Value value) {
    int place = 0;
    for (mlir::Block& block : function) {
      if (&block == value.getParentBlock()) return place;
      place += GetFlow(block) != nullptr;
    }
    return -1;
  }
  Value Constant() {
    return builder.create<test::ConstTensorOp>(builder.getUnknownLoc(), type,
                                               mlir::qir::DataAttr::get(context.get(), 256));
  }
};

TEST_F(DataPlacementTest, DescribesTensorsWhereTheyAreNeeded) {
  const Value input = Input(), unused = View(input);
  const Value view = View(View(input)), constant = Constant();
  const Value a = Flow({input});
  Output(Flow({Flow({a, view}), view, constant}));
  ASSERT_TRUE(Run(CreateBlockSchedulingPass()));
  EXPECT_EQ(FindPlace(input), 0);
  EXPECT_EQ(FindPlace(view), 1);
  EXPECT_EQ(FindPlace(view.getDefiningOp()->getOperand(0)), 1);
  EXPECT_EQ(FindPlace(constant), 2);
  EXPECT_EQ(FindPlace(unused), 0);
  ASSERT_TRUE(Run(CreateConstantMergePass()));
  EXPECT_EQ(FindPlace(constant), 0);
}

// To find out where a tensor lies takes a look at each user. Of thousands that want to know it all
// but one go through a view: else time would grow with the square of their number.
TEST_F(DataPlacementTest, GathersManyReaders) {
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
  // They still read the tensor itself, which lies in the output.
  const Value last = FindAll<test::SbldAct1Op>().back().getInput();
  EXPECT_TRUE(mlir::isa<test::OutputTensorOp>(test::WalkToInterfaceOp(last)));
}

TEST_F(DataPlacementTest, RemovesWhatNoOutputNeeds) {
  const Value input = Input();
  const Value a = Flow({View(input)});
  Flow({View(a)});
  Output(Flow({a}));
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(FindAll<test::FlowIndicatorOp>().size(), 2u);
  EXPECT_EQ(FindAll<test::TensorLoadViewOp>().size(), 1u);
  // The first block stays, though it does nothing.
  EXPECT_EQ(function.getBlocks().size(), 4u);
  builder.setInsertionPoint(&function.back().back());
  FindAll<test::OutputTensorOp>()[0].erase();
  ASSERT_TRUE(Run(CreateDCEPass()));
  EXPECT_EQ(function.getBlocks().size(), 2u);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
