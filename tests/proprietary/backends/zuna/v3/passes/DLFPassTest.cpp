#include "tests/support/ZunaPassTest.h"

// DLFPass joins successive flows to one flow, so that they are computed together, tile by tile. A
// flow is the chain of operations, from loads to a store, that the engines run for a layer.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;

class DLFPassTest : public test::EnginePassTest {
 protected:
  // Joins flows as the optimisation level (from 0 to 3) says, and returns how many flows are left.
  // Also checks that all of them have tiles.
  size_t JoinAndCountFlows(uint32_t level) {
    EXPECT_TRUE(Run(CreateDLFPass(level)) && Run(CreateDCEPass()));
    const auto flows = FindAll<test::FlowIndicatorOp>();
    for (test::FlowIndicatorOp flow : flows) EXPECT_TRUE(flow->hasAttr(annotations::FirstTileC));
    return flows.size();
  }
  // Adds `count` convolutions, each with an activation behind it: two flows each.
  Value AddChain(Value x, int count) {
    for (int i = 0; i < count; ++i) x = Activate(AddPointwise(x));
    return x;
  }
  // Adds a 1 x 1 convolution. With `second`, it reads both tensors as one, joined along their
  // channels.
  Value AddPointwise(Value input, Value second = nullptr) {
    return Convolve(input, /*kernel=*/1, /*stride=*/1, /*padding=*/0, /*outputs=*/16,
                    test::ConvMode::Conv, second);
  }
};

// The parameters are the optimisation level, and how many of 8 flows it leaves.
struct DLFLevelTest : DLFPassTest, testing::WithParamInterface<std::pair<uint32_t, size_t>> {};

TEST_P(DLFLevelTest, JoinsMoreFlowsAtHigherLevels) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  const auto [level, expectedFlows] = GetParam();
  EXPECT_EQ(JoinAndCountFlows(level), expectedFlows);
}
INSTANTIATE_TEST_SUITE_P(
    Levels, DLFLevelTest,
    testing::Values(std::pair(0, 8),    // joins nothing
                    std::pair(1, 4),    // joins each convolution with its activation
                    std::pair(2, 2),    // joins two convolutions at a time with their activations
                    std::pair(3, 1)));  // joins all

// The graph can mark a layer as the first one of a group: the fusion head. Here it is the third of
// four convolutions, so the four flows before it form a group, and the other four another one.
TEST_F(DLFPassTest, JoinsNoFlowAcrossAFusionHead) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  flows[4]->back().setAttr(annotations::FusionHead, builder.getBoolAttr(true));
  EXPECT_EQ(JoinAndCountFlows(/*level=*/3), 2u);
}

// A convolution can read two tensors as one, the first from the chip and the second from memory, if
// their pixels take up equally much memory. Otherwise they are merged in memory before. The first
// convolution reads tensors of 16 and 16 channels, and the second one tensors of 16 and 32
// channels.
TEST_F(DLFPassTest, ReadsPartsOfAConcatenationOnTheChipOrMergesThem) {
  for (const uint32_t channels : {16, 32}) {
    const Value x = AddInput({1, 16, 16, 16}), y = AddInput({1, 16, 16, channels});
    AddOutput(AddPointwise(x, y));
  }
  EXPECT_EQ(JoinAndCountFlows(/*level=*/3), 2u);
  EXPECT_EQ(FindAll<test::FusedConcatOp>().size(), 0u);  // the pass has replaced both
  EXPECT_EQ(FindAll<test::FusedCbActOp>().size(), 1u);   // the first convolution reads on the chip
  EXPECT_EQ(FindAll<test::TensorMergeOp>().size(), 1u);  // the second one reads a merged tensor
}

}  // namespace
}  // namespace quiren::zuna::V3_0
