#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

class PostponeConversionsPassTest : public test::GraphTest {
 protected:
  // Adds a conversion of `x` to another scale, and returns its result.
  Tensor* Requantize(Tensor* x, float scale) {
    return Add<RequantizeLayer>({x->shape.type, x->shape, scale, 0}, {x});
  }

  Tensor* x = AddInput({DataType::UInt8Asymmetric, {8}, 0.5f, 0});
};

// At first, three conversions of `x` stand together in front of all layers that read them. Each one
// should run just before its first reader, so that its result takes up memory no earlier.
TEST_F(PostponeConversionsPassTest, MovesAConversionToItsFirstReader) {
  Tensor *first = Requantize(x, 1), *second = Requantize(x, 2), *third = Requantize(x, 3);
  AddOutput(Add<AbsLayer>({first}));
  AddOutput(Add<NegLayer>({second}));
  AddOutput(Add<ReLULayer>({second}));
  AddOutput(Add<SquareLayer>({third}));
  RunAndCompare(PostponeConversionsPass());
  EXPECT_EQ(Kinds(),
            "RequantizeLayer AbsLayer RequantizeLayer NegLayer ReLULayer RequantizeLayer "
            "SquareLayer");
}

// No layer but the conversion reads `x`. If the conversion moved to its reader, the NegLayer, `x`
// would have to stay in memory until then.
TEST_F(PostponeConversionsPassTest, KeepsTheOnlyConversionOfATensorAtItsPlace) {
  Tensor* converted = Requantize(x, 1);
  AddOutput(Add<AbsLayer>({AddInput(x->shape)}));
  AddOutput(Add<NegLayer>({converted}));
  RunAndCompare(PostponeConversionsPass());
  EXPECT_EQ(Kinds(), "RequantizeLayer AbsLayer NegLayer");
}

// The second conversion would move to the NegLayer, but no layer may cross a WaitLayer.
TEST_F(PostponeConversionsPassTest, MovesNoConversionBehindAWaitLayer) {
  Tensor *first = Requantize(x, 1), *second = Requantize(x, 2);
  AddOutput(Add<AbsLayer>({first}));
  builder.Create<WaitLayer>({}, {});
  AddOutput(Add<NegLayer>({second}));
  PostponeConversionsPass().Run(graph);
  EXPECT_EQ(Kinds(), "RequantizeLayer RequantizeLayer AbsLayer WaitLayer NegLayer");
}

}  // namespace
}  // namespace quiren::qir
