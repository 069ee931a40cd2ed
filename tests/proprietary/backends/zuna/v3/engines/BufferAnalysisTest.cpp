#include "proprietary/backends/zuna/v3/engines/BufferAnalysis.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::test {
namespace {

using mlir::Value;

// Memory and the share buffer consist of lines of 16 bytes. A part of a tensor can begin inside of
// a line, where not every engine can read it.
class BufferAnalysisTest : public testing::Test, protected ZunaFlowModule {
 protected:
  BufferAnalysisTest() : ZunaFlowModule(qir::DataType::Int8) {}

  // Returns a part of a new input that begins at this channel, or at this pixel: in the second case
  // pixels have four channels, so that four of them share a line.
  Value Slice(uint32_t channel, uint32_t pixel = 0) {
    const Value whole = AddInput({1, 8, 8, pixel ? 4u : 32u});
    if (pixel)
      whole.getDefiningOp()->setAttr(annotations::BufferCMode, builder.getI32IntegerAttr(4));
    builder.setInsertionPointAfter(whole.getDefiningOp());
    return Create<TensorLoadViewOp>(
        GetType({1, 4, 4, pixel ? 4u : 16u}), whole,
        mlir::qir::NNMultiplierAttr::get(context.get(), {}),
        mlir::qir::NNTesseractAttr::get(context.get(), {0, 0, pixel, channel}), mlir::UnitAttr());
  }

  // Returns how many tensors must be copied before the last flow can read them.
  int CountCopies(BufferAnalysis::Mode mode = BufferAnalysis::kAsNeeded) {
    BufferAnalysis analysis(mode);
    const bool wantsCopy = analysis.Analyze(*flows.back());
    const int copies =
        llvm::count_if(analysis.LoadedTensors(), [](const auto& one) { return one->NeedsCopy(); });
    EXPECT_EQ(wantsCopy, copies != 0);
    return copies;
  }
};

// The operands are parts of larger tensors. Each engine has its own rules where in a line of 16
// bytes its operands can begin.
TEST_F(BufferAnalysisTest, CopiesOperandsThatBeginWhereTheEngineCannotReadThem) {
  // A single operand can begin anywhere, unless all are copied that don't begin a line.
  Activate(Slice(5));
  EXPECT_EQ(CountCopies(), 0);
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 1);
  Activate(Slice(16));
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 0);

  // Two operands must begin at the same position of their lines.
  Add(Slice(5), Slice(5));
  EXPECT_EQ(CountCopies(), 0);
  Add(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
  Add(Slice(5), Slice(6));
  EXPECT_EQ(CountCopies(), 2);

  // A pool can begin at any channel but at no other pixel, a resize the other way round.
  Pool(Slice(5), 2, 2);
  EXPECT_EQ(CountCopies(), 0);
  Pool(Slice(0, 3), 2, 2);
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(5));
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(0, 3));
  EXPECT_EQ(CountCopies(), 0);

  // A convolution reads the whole line, and its filter leaves out the channels in front. That is
  // impossible where the filter has no room for them.
  const Value made = Convolve(Slice(5), 1, 1, 0, 16);
  EXPECT_EQ(CountCopies(), 0);
  made.getDefiningOp()->getOperand(0).getDefiningOp()->getOperand(0).getDefiningOp()->setAttr(
      annotations::CannotHaveInvalidC, builder.getUnitAttr());
  EXPECT_EQ(CountCopies(), 1);
  Scale(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
}

TEST_F(BufferAnalysisTest, KnowsWhetherAStoredTensorBeginsInsideOfALine) {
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
