#include "tests/support/ZunaPassTest.h"

// Passes that decide which buffer holds a tensor, and to how many channels its pixels are filled up
// there: the buffer's channel mode. They add flows that copy tensors where needed.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using test::GetIntAttr;

class BufferPassesTest : public test::EnginePassTest {
 protected:
  size_t CountFlows() { return FindAll<test::FlowIndicatorOp>().size(); }
  // Annotates a channel mode on the operation that gives `value`: the one that its buffer has, or
  // that it requires or suggests for the tensor that it reads or writes.
  void SetMode(Value value, const test::IntegerAnnotation& annotation, uint32_t mode) {
    test::SetAnnotations(value.getDefiningOp(), {{annotation, mode}});
  }
  // Returns the channel mode of the buffer that holds `tensor`.
  uint32_t GetMode(Value tensor) { return test::WalkToInterfaceOp(tensor).getBufferCMode(); }
  // Returns what the flow loads as its first operand.
  Value GetLoader(size_t flow) {
    for (mlir::Operation& op : *flows[flow]) {
      if (mlir::isa<test::SbldAct1Op>(op)) return op.getResult(0);
    }
    return nullptr;
  }
};

// The caller provides a buffer for each input and output, so an input that is also an output is
// copied.
TEST_F(BufferPassesTest, CopiesTensorsThatBelongInSeveralBuffers) {
  const Value input = AddInput({1, 8, 8, 16});
  for (int i = 0; i < 3; ++i) AddOutput(input);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(CountFlows(), 3u);
  // The result of a flow can be stored in one of the outputs, and is copied to the other one.
  const Value active = Activate(input);
  AddOutput(active);
  AddOutput(active);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(CountFlows(), 5u);
}

// The third reader requires another mode than the second, and gets a copy.
TEST_F(BufferPassesTest, GivesTheBufferTheModeThatAReaderRequiresFirst) {
  const Value input = AddInput({1, 8, 8, 1});
  Pool(input, 2, 2);
  SetMode(GetLoader(0), annotations::BufferCModeSuggestion, 4);
  Activate(input);
  SetMode(GetLoader(1), annotations::BufferCModeRequirement, 4);
  Activate(input);
  SetMode(GetLoader(2), annotations::BufferCModeRequirement, 16);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(GetMode(input), 4u);
  EXPECT_EQ(CountFlows(), 4u);
}

// The buffer of `input` has mode 16. The first two flows require mode 4, and share a copy. The last
// one requires mode 4 as well, but can read `gray` in mode 1.
TEST_F(BufferPassesTest, CopiesTensorsThatEnginesCantReadInTheirMode) {
  const Value input = AddInput({1, 8, 8, 16}), gray = AddInput({1, 8, 8, 1});
  SetMode(gray, annotations::BufferCMode, 1);
  for (const Value& tensor : {input, input, input, gray}) Activate(tensor);
  for (const auto& [flow, mode] : {std::pair(0, 4), {1, 4}, {2, 16}, {3, 4}}) {
    SetMode(GetLoader(flow), annotations::BufferCModeRequirement, mode);
  }
  ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
  EXPECT_EQ(CountFlows(), 5u);
  test::SteOp copy = FindAll<test::SteOp>().front();
  EXPECT_EQ(GetIntAttr(copy, annotations::BlockCModeRequirement), 16);
  EXPECT_EQ(GetMode(copy), 4u);
  EXPECT_TRUE(copy->hasAttr(annotations::EnableReshapeForOutput));
}

// `block` is the number of channels that the engine writes side by side.
TEST_F(BufferPassesTest, ReshapesResultsForBuffersWithFewerChannels) {
  const Value input = AddInput({1, 8, 8, 16});
  for (const auto& [buffer, block, reshapes] :
       {std::tuple(1, 4, true), {4, 16, true}, {4, 1, false}, {16, 4, false}}) {
    const Value result = Activate(input);
    SetMode(result, annotations::BufferCMode, buffer);
    SetMode(result, annotations::BufferCModeRequirement, block);
    ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
    EXPECT_EQ(result.getDefiningOp()->hasAttr(annotations::EnableReshapeForOutput), reshapes);
  }
  SetMode(input, annotations::BufferCMode, 8);  // there is no such mode
  SetMode(GetLoader(0), annotations::BufferCModeRequirement, 16);
  EXPECT_FALSE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
