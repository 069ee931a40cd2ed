#include "host/platform/LogRecords.h"
#include "tests/support/ZunaPassTest.h"

// Which buffer a tensor lies in, and how.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using test::GetIntAttr;

class BufferPassesTest : public test::EnginePassTest {
 protected:
  size_t CountFlows() { return FindAll<test::FlowIndicatorOp>().size(); }
  void Require(Value reader, const char* name, int mode) {
    reader.getDefiningOp()->setAttr(
        name, builder.getIntegerAttr(builder.getIntegerType(32, false), mode));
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
  Require(GetLoader(0), "BufferCModeSuggestion", 4);
  Activate(input);
  Require(GetLoader(1), "BufferCModeRequirement", 4);
  Activate(input);
  Require(GetLoader(2), "BufferCModeRequirement", 16);
  ASSERT_TRUE(Run(CreateBufferMaterializationPass(0, false)));
  EXPECT_EQ(GetMode(input), 4u);
  EXPECT_EQ(CountFlows(), 4u);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
