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

  // Returns a slice of a new input, whose elements have one byte. Without `pixel`, the slice begins
  // at this channel of the first pixel. Slice(5), for example, begins behind 5 bytes of a line, and
  // Slice(16) at the start of the next line. With `pixel`, the slice begins at this pixel. Pixels
  // then have four channels, so that four of them share a line.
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

  // Returns how many tensors must be copied before the last flow can read them. The last flow is
  // the one that the latest call of Activate, Add, Pool and so on has added.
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
  // An activation can read an operand that begins anywhere in a line. But kAlways copies each
  // tensor that doesn't begin at the start of a line.
  Activate(Slice(5));
  EXPECT_EQ(CountCopies(), 0);
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 1);
  Activate(Slice(16));
  EXPECT_EQ(CountCopies(BufferAnalysis::kAlways), 0);

  // The two operands of a sum must begin at the same position in their lines. If they don't, each
  // one that begins inside of a line is copied to the start of a line.
  Add(Slice(5), Slice(5));
  EXPECT_EQ(CountCopies(), 0);
  Add(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
  Add(Slice(5), Slice(6));
  EXPECT_EQ(CountCopies(), 2);

  // The input of a pool can begin behind other channels of a line, but not behind other pixels. For
  // a resize, it is the other way round.
  Pool(Slice(5), /*kernel=*/2, /*stride=*/2);
  EXPECT_EQ(CountCopies(), 0);
  Pool(Slice(0, /*pixel=*/3), /*kernel=*/2, /*stride=*/2);
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(5));
  EXPECT_EQ(CountCopies(), 1);
  Enlarge(Slice(0, /*pixel=*/3));
  EXPECT_EQ(CountCopies(), 0);

  // A convolution loads whole lines, with the channels that lie before its input. The input must be
  // copied if the convolution buffer has no room for these channels, which CannotHaveInvalidC
  // tells.
  const Value stored =
      Convolve(Slice(5), /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16);
  EXPECT_EQ(CountCopies(), 0);
  mlir::Operation* const mover = stored.getDefiningOp()->getOperand(0).getDefiningOp();
  mlir::Operation* const convolution = mover->getOperand(0).getDefiningOp();
  convolution->setAttr(annotations::CannotHaveInvalidC, builder.getUnitAttr());
  EXPECT_EQ(CountCopies(), 1);

  // A tensor can't begin behind other channels if a table has a factor for each of its channels.
  Scale(Slice(5), Slice(0));
  EXPECT_EQ(CountCopies(), 1);
}

// Engines pass their results to the store engine in the share buffer. Some results begin inside of
// a line there.
TEST_F(BufferAnalysisTest, KnowsWhetherAStoredTensorBeginsInsideOfALine) {
  const auto isShifted = [&](Value stored) {
    BufferAnalysis analysis(BufferAnalysis::kAsNeeded);
    analysis.Analyze(*flows.back());
    return analysis.IsShifted(stored.getDefiningOp()->getOperand(0));
  };
  // The result of an activation begins at the same position in a line as the input.
  EXPECT_TRUE(isShifted(Activate(Slice(5))));
  EXPECT_FALSE(isShifted(Activate(Slice(0))));
  // The result of a convolution always begins at the start of a line, wherever the input begins.
  EXPECT_FALSE(
      isShifted(Convolve(Slice(5), /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16)));
}

}  // namespace
}  // namespace quiren::test
