#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::test {
namespace {

using mlir::Value;

class BufferAnalysisTest : public testing::Test, protected ZunaFlowModule {
 protected:
  BufferAnalysisTest() : ZunaFlowModule(qir::DataType::Int8) {}

  // A part of the input, from this channel on. Where pixels take four channels, `pixel` of them can
  // lie in front of it in the same line.
  Value Slice(uint32_t channel, uint32_t pixel = 0) {
    const Value whole = AddInput({1, 8, 8, pixel ? 4u : 32u});
    if (pixel) whole.getDefiningOp()->setAttr(notes::BufferCMode, builder.getI32IntegerAttr(4));
    builder.setInsertionPointAfter(whole.getDefiningOp());
    return Create<TensorLoadViewOp>(
        GetType({1, 4, 4, pixel ? 4u : 16u}), whole,
        mlir::qir::NNMultiplierAttr::get(context.get(), {}),
        mlir::qir::NNTesseractAttr::get(context.get(), {0, 0, pixel, channel}), mlir::UnitAttr());
  }

  // How many tensors must be copied for the last flow.
  int CountCopies(BufferAnalysis::Mode mode = BufferAnalysis::kAsNeeded) {
    BufferAnalysis analysis(mode);
    const bool wantsCopy = analysis.Analyze(*flows.back());
    const int copies =
        llvm::count_if(analysis.Requirements(), [](const auto& one) { return one->NeedsCopy(); });
    EXPECT_EQ(wantsCopy, copies != 0);
    return copies;
  }
};

TEST_F(BufferAnalysisTest, EnginesWantOperandsWhereTheyCanReadThem) {
  Activate(Slice(5));  // goes on with whatever position
  EXPECT_EQ(CountCopies(), 0);
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 1);
  Activate(Slice(16));
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 0);

  Add(Slice(5), Slice(5));
  EXPECT_EQ(CountCopies(), 0);
  Add(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
  Add(Slice(5), Slice(6));
  EXPECT_EQ(CountCopies(), 2);

  Pool(Slice(5), 2, 2);  // moves on by pixels
  EXPECT_EQ(CountCopies(), 0);
  Pool(Slice(0, 3), 2, 2);
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(5));
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(0, 3));
  EXPECT_EQ(CountCopies(), 0);

  // Its filter leaves out the channels before the first one, if there is room for them.
  const Value made = Convolve(Slice(5), 1, 1, 0, 16);
  EXPECT_EQ(CountCopies(), 0);
  made.getDefiningOp()->getOperand(0).getDefiningOp()->getOperand(0).getDefiningOp()->setAttr(
      notes::CannotHaveInvalidC, builder.getUnitAttr());
  EXPECT_EQ(CountCopies(), 1);
  Scale(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
}

TEST_F(BufferAnalysisTest, KnowsWhetherAStoredTensorIsShifted) {
  const auto isShifted = [&](Value stored) {
    BufferAnalysis analysis(BufferAnalysis::kAsNeeded);
    analysis.Analyze(*flows.back());
    return analysis.IsShifted(stored.getDefiningOp()->getOperand(0));
  };
  EXPECT_TRUE(isShifted(Activate(Slice(5))));
  EXPECT_FALSE(isShifted(Activate(Slice(0))));
  EXPECT_FALSE(isShifted(Convolve(Slice(5), 1, 1, 0, 16)));
}

}  // namespace
}  // namespace quiren::test
