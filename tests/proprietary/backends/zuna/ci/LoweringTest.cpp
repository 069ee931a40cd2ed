/*
 * Builds single layers from a short text, lowers them for ZUNA 2.0 and compares the printed
 * commands with the expected text.
 */
#include "proprietary/backends/zuna/ci/LowerQirToCommandInfoPass.h"
#include "tests/support/CommandText.h"
#include "tests/support/GraphTest.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X::ci {
namespace {

using testing::ElementsAre;

class LoweringTest : public test::GraphTest {
 protected:
  // The commands of a layer in half precision; nothing when there are none.
  template <typename T, typename F = void (*)(T&)>
  std::string Lower(const std::string& text, F configure = [](T&) {}) {
    CommandInfoList commands(compiler::TargetId::ZUNA_2_0);
    T* layer = test::MakeLayer<T>(builder, text);
    configure(*layer);
    if (!LowerLayer(*layer, commands)) return "none";
    // The expected raw strings start on a new line, so the result needs a line break in front too.
    return "\n" + test::ToText(commands);
  }
};

TEST_F(LoweringTest, OneCommandReadsAndWritesWholeTensors) {
  EXPECT_EQ(Lower<qir::ReLULayer>("f16[?,8,9,16] -> f16[?,8,9,16]"), R"(
ReLULayer 1x8x9x16 -> 1x8x9x16
)");
  // Shapes with fewer than four dimensions get ones in front: [3,5] becomes 1x1x3x5.
  EXPECT_EQ(Lower<qir::ElementWiseAddLayer>("f16[3,5] f16[3,5] -> f16[3,5]"), R"(
ElementWiseAddLayer 1x1x3x5 second -> 1x1x3x5
)");
  EXPECT_EQ(Lower<qir::ChannelWiseMulLayer>("f16[1,2,2,8] f16[8] -> f16[1,2,2,8]"), R"(
ChannelWiseMulLayer 1x2x2x8 second -> 1x2x2x8
)");
  // The second operand is given by its values here, and the command shows no second input for it.
  EXPECT_EQ(Lower<qir::ChannelWiseMulLayer>("f32[1,2,2,2] f32{1,2} -> f32[1,2,2,2]"), R"(
ChannelWiseMulLayer 1x2x2x2 -> 1x2x2x2
)");
}

}  // namespace
}  // namespace quiren::zuna::V1_X::ci
