#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;

class DLFPassTest : public test::EnginePassTest {
 protected:
  // Joins flows as the optimisation level says, and returns how many are left. All have tiles then.
  size_t Fuse(uint32_t level) {
    EXPECT_TRUE(Run(CreateDLFPass(level)) && Run(CreateDCEPass()));
    const auto flows = FindAll<test::FlowIndicatorOp>();
    for (test::FlowIndicatorOp flow : flows) EXPECT_TRUE(flow->hasAttr(annotations::FirstTileC));
    return flows.size();
  }
  // Adds `count` convolutions, each with an activation behind it.
  Value AddChain(Value x, int count) {
    for (int i = 0; i < count; ++i) x = Activate(Convolve(x, 1, 1, 0, 16));
    return x;
  }
};

// The optimisation level, and how many of 8 flows it leaves.
struct DLFLevelTest : DLFPassTest, testing::WithParamInterface<std::pair<uint32_t, size_t>> {};

TEST_P(DLFLevelTest, JoinsMoreFlowsAtHigherLevels) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  EXPECT_EQ(Fuse(GetParam().first), GetParam().second);
}
INSTANTIATE_TEST_SUITE_P(Levels, DLFLevelTest,
                         testing::Values(std::pair(0, 8), std::pair(1, 4), std::pair(2, 2),
                                         std::pair(3, 1)));

// The graph can mark a layer as the first one of a group: the fusion head.
TEST_F(DLFPassTest, JoinsNoFlowAcrossAFusionHead) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  flows[4]->back().setAttr(annotations::FusionHead, builder.getBoolAttr(true));
  EXPECT_EQ(Fuse(3), 2u);
}

// A convolution can read two tensors as one, the first from the chip and the second from memory, if
// their pixels take up equally much memory. Otherwise they are merged in memory before.
TEST_F(DLFPassTest, ReadsPartsOfAConcatenationOnTheChipOrMergesThem) {
  for (const uint32_t channels : {16, 32}) {
    const Value x = AddInput({1, 16, 16, 16}), y = AddInput({1, 16, 16, channels});
    AddOutput(Convolve(x, 1, 1, 0, 16, test::ConvMode::Conv, y));
  }
  EXPECT_EQ(Fuse(3), 2u);
  EXPECT_EQ(FindAll<test::FusedConcatOp>().size(), 0u);
  EXPECT_EQ(FindAll<test::FusedCbActOp>().size(), 1u);
  EXPECT_EQ(FindAll<test::TensorMergeOp>().size(), 1u);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
