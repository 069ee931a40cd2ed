#include "tests/support/ZunaPassTest.h"

// Passes that decide which buffer holds a tensor, and to how many channels its pixels are filled up
// there: the buffer's channel mode. With mode 4, for example, a pixel of 3 channels takes as much
// room as one of 4 channels. The passes add flows that copy tensors where needed.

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
  // Returns the result of the operation that loads the first operand of flow number `flow`.
  Value GetLoader(size_t flow) {
    for (mlir::Operation& op : *flows[flow]) {
      if (mlir::isa<test::SbldAct1Op>(op)) return op.getResult(0);
    }
    return nullptr;
  }
};

// The caller provides a buffer for each input and output, so an input that is also an output is
// copied. Each copy is a flow.
TEST_F(BufferPassesTest, CopiesTensorsThatBelongInSeveralBuffers) {
  const Value input = AddInput({1, 8, 8, 16});
  for (int i = 0; i < 3; ++i) AddOutput(input);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(CountFlows(), 3u);  // a copy for each output

  // The result of a flow can be stored in one of the outputs, and is copied to the other one. This
  // adds two flows: the activation, and a copy of its result.
  const Value active = Activate(input);
  AddOutput(active);
  AddOutput(active);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(CountFlows(), 5u);
}

// Three flows read the same input. The first one only suggests mode 4. The second one requires mode
// 4, so the buffer gets this mode. The third one requires mode 16, so it reads a copy.
TEST_F(BufferPassesTest, GivesTheBufferTheModeThatAReaderRequiresFirst) {
  const Value input = AddInput({1, 8, 8, 1});
  Pool(input, /*kernel=*/2, /*stride=*/2);
  SetMode(GetLoader(0), annotations::BufferCModeSuggestion, 4);
  Activate(input);
  SetMode(GetLoader(1), annotations::BufferCModeRequirement, 4);
  Activate(input);
  SetMode(GetLoader(2), annotations::BufferCModeRequirement, 16);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(/*level=*/0, /*isSecondRun=*/false)));
  EXPECT_EQ(GetMode(input), 4u);
  EXPECT_EQ(CountFlows(), 4u);  // the three readers, and the copy for the third one
}

// The buffer of `input` has mode 16. The first two flows require mode 4, and share a copy. The last
// one requires mode 4 as well, but can read `gray` in mode 1.
TEST_F(BufferPassesTest, CopiesTensorsThatEnginesCantReadInTheirMode) {
  const Value input = AddInput({1, 8, 8, 16}), gray = AddInput({1, 8, 8, 1});
  SetMode(gray, annotations::BufferCMode, 1);
  for (const Value& tensor : {input, input, input, gray}) Activate(tensor);
  for (const auto& [flow, requiredMode] : {std::pair(0, 4), {1, 4}, {2, 16}, {3, 4}}) {
    SetMode(GetLoader(flow), annotations::BufferCModeRequirement, requiredMode);
  }
  ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
  EXPECT_EQ(CountFlows(), 5u);  // the four readers, and the copy

  // The copy comes before its readers. On the chip, its pixels still have mode 16. The store engine
  // puts them closer together when it writes them to memory.
  test::SteOp copy = FindAll<test::SteOp>().front();
  EXPECT_EQ(GetIntAttr(copy, annotations::BlockCModeRequirement), 16);
  EXPECT_EQ(GetMode(copy), 4u);
  EXPECT_TRUE(copy->hasAttr(annotations::EnableReshapeForOutput));
}

// On the chip, a result has the channel mode `blockMode`. If its pixels take less room in its
// buffer in memory, the store engine must put them closer together. An annotation tells it so.
TEST_F(BufferPassesTest, ReshapesResultsForBuffersWithFewerChannels) {
  const Value input = AddInput({1, 8, 8, 16});
  for (const auto& [bufferMode, blockMode, reshapes] :
       {std::tuple(1, 4, true), {4, 16, true}, {4, 1, false}, {16, 4, false}}) {
    const Value result = Activate(input);
    SetMode(result, annotations::BufferCMode, bufferMode);
    SetMode(result, annotations::BufferCModeRequirement, blockMode);
    ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
    EXPECT_EQ(result.getDefiningOp()->hasAttr(annotations::EnableReshapeForOutput), reshapes);
  }

  // The pass fails for a buffer with mode 8, since there is no such mode.
  SetMode(input, annotations::BufferCMode, 8);
  SetMode(GetLoader(0), annotations::BufferCModeRequirement, 16);
  EXPECT_FALSE(Run(CreateFlowIOLegalizationPass(/*level=*/2)));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
