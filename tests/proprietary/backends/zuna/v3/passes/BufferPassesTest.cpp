#include "tests/support/ZunaPassTest.h"

// Which buffer a tensor lies in, and how.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using test::GetIntAttr;

class BufferPassesTest : public test::EnginePassTest {
 protected:
  size_t CountFlows() { return FindAll<test::FlowIndicatorOp>().size(); }
  void Require(Value reader, const test::IntegerNote& note, uint32_t mode) {
    test::SetNotes(reader.getDefiningOp(), {{note, mode}});
  }
  // The mode of the buffer in which it lies.
  uint32_t GetMode(Value tensor) { return test::WalkToInterfaceOp(tensor).getBufferCMode(); }
  Value GetLoader(size_t flow) {
    for (mlir::Operation& op : *flows[flow]) {
      if (mlir::isa<test::SbldAct1Op>(op)) return op.getResult(0);
    }
    return nullptr;
  }
};

// An input is its own buffer, and so is each output.
TEST_F(BufferPassesTest, CopiesWhatSeveralBuffersWant) {
  const Value input = AddInput({1, 8, 8, 16});
  for (int i = 0; i < 3; ++i) AddOutput(input);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(0, false)));
  EXPECT_EQ(CountFlows(), 3u);
  // What a flow makes can be one of them itself.
  const Value active = Activate(input);
  AddOutput(active);
  AddOutput(active);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(0, false)));
  EXPECT_EQ(CountFlows(), 5u);
}

TEST_F(BufferPassesTest, GivesTheFirstReaderItsMode) {
  const Value input = AddInput({1, 8, 8, 1});
  Pool(input, 2, 2);
  Require(GetLoader(0), notes::BufferCModeSuggestion, 4);
  Activate(input);
  Require(GetLoader(1), notes::BufferCModeRequirement, 4);
  Activate(input);
  Require(GetLoader(2), notes::BufferCModeRequirement, 16);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(0, false)));
  EXPECT_EQ(GetMode(input), 4u);
  EXPECT_EQ(CountFlows(), 4u);
}

// Two readers share a copy.
TEST_F(BufferPassesTest, ConvertsWhatEnginesCantRead) {
  const Value input = AddInput({1, 8, 8, 16}), gray = AddInput({1, 8, 8, 1});
  Require(gray, notes::BufferCMode, 1);
  for (const Value& tensor : {input, input, input, gray}) Activate(tensor);
  for (const auto& [flow, mode] : {std::pair(0, 4), {1, 4}, {2, 16}, {3, 4}}) {
    Require(GetLoader(flow), notes::BufferCModeRequirement, mode);
  }
  ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(2)));
  EXPECT_EQ(CountFlows(), 5u);
  test::SteOp copy = FindAll<test::SteOp>().front();
  EXPECT_EQ(GetIntAttr(copy, notes::BlockCModeRequirement), 16);
  EXPECT_EQ(GetMode(copy), 4u);
  EXPECT_TRUE(copy->hasAttr(notes::EnableReshapeForOutput));
}

TEST_F(BufferPassesTest, ReshapesResultsForNarrowBuffers) {
  const Value input = AddInput({1, 8, 8, 16});
  for (const auto& [buffer, block, reshapes] :
       {std::tuple(1, 4, true), {4, 16, true}, {4, 1, false}, {16, 4, false}}) {
    const Value result = Activate(input);
    Require(result, notes::BufferCMode, buffer);
    Require(result, notes::BufferCModeRequirement, block);
    ASSERT_TRUE(Run(CreateFlowIOLegalizationPass(2)));
    EXPECT_EQ(result.getDefiningOp()->hasAttr(notes::EnableReshapeForOutput), reshapes);
  }
  Require(input, notes::BufferCMode, 8);
  Require(GetLoader(0), notes::BufferCModeRequirement, 16);
  EXPECT_FALSE(Run(CreateFlowIOLegalizationPass(2)));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
