#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;

class DLFPassTest : public test::EnginePassTest {
 protected:
  // How many flows are left, all of them with tiles.
  size_t Fuse(uint32_t level) {
    EXPECT_TRUE(Run(CreateDLFPass(level)) && Run(CreateDCEPass()));
    const auto flows = FindAll<test::FlowIndicatorOp>();
    for (test::FlowIndicatorOp flow : flows) EXPECT_TRUE(flow->hasAttr(notes::FirstTileC));
    return flows.size();
  }
  // Convolutions with an activation each.
  Value AddChain(Value x, int count) {
    for (int i = 0; i < count; ++i) x = Activate(Convolve(x, 1, 1, 0, 16));
    return x;
  }
};

struct DLFLevelTest : DLFPassTest, testing::WithParamInterface<std::pair<uint32_t, size_t>> {};

TEST_P(DLFLevelTest, JoinsFlows) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  EXPECT_EQ(Fuse(GetParam().first), GetParam().second);
}
INSTANTIATE_TEST_SUITE_P(Levels, DLFLevelTest,
                         testing::Values(std::pair(0, 8), std::pair(1, 4), std::pair(2, 2),
                                         std::pair(3, 1)));

TEST_F(DLFPassTest, StartsAnewAtAHead) {
  AddOutput(AddChain(AddInput({1, 16, 16, 16}), 4));
  flows[4]->back().setAttr(notes::FusionHead, builder.getBoolAttr(true));
  EXPECT_EQ(Fuse(3), 2u);
}

// A convolution reads a concatenation from where its parts are, if one of them is on the chip and
// both have pixels of one size.
TEST_F(DLFPassTest, JoinsConcatenationsOrMergesThem) {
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
