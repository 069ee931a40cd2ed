#include "proprietary/backends/zuna/Requantization.h"
#include "tests/support/GraphTest.h"

namespace quiren::zuna {
namespace {

using qir::DataType;
using testing::ElementsAre;

class RequantizationTest : public test::GraphTest {
 protected:
  // Returns the type of an image of 2 x 2 pixels, with unsigned 8-bit integers.
  static qir::Shape Type(float scale, int32_t zeroPoint = 128, uint32_t channels = 4) {
    return {DataType::UInt8Asymmetric, {1, 2, 2, channels}, scale, zeroPoint};
  }

  // Expects that `change` leaves the graph's last output as it is, but for `tolerance`: the graph
  // rounds once more then.
  template <typename F>
  void ExpectSameNumbers(float tolerance, F change) {
    const auto before = test::GraphRunner::Run(graph);
    change();
    const auto after = test::GraphRunner::Run(graph);
    EXPECT_THAT(after.back(), testing::Pointwise(testing::FloatNear(tolerance), before.back()));
  }
};

// `x` is an operand twice, and needs only one conversion. `y` has the result's quantisation
// already.
TEST_F(RequantizationTest, AnOperandThatIsReadTwiceIsConvertedOnce) {
  qir::Tensor *x = AddInput(Type(0.01f)), *y = AddInput(Type(0.02f));
  qir::Tensor* result = Add<qir::ConcatLayer>(Type(0.02f, /*zeroPoint=*/128, /*channels=*/12),
                                              {x, y, x}, /*axis=*/3u);
  AddOutput(result);
  ExpectSameNumbers(/*tolerance=*/0.011f,
                    [&] { RequantizeInputsToOutput(context, *result->GetProducer()); });
  EXPECT_EQ(Kinds(), "RequantizeLayer ConcatLayer");
  const qir::Tensor* converted = graph.front().GetOutput();
  EXPECT_THAT(result->GetProducer()->GetInputTensors(), ElementsAre(converted, y, converted));
}

// The operands of a concatenation and its result need the same quantisation. When all operands have
// the same one, it is enough to convert the result.
TEST_F(RequantizationTest, ConcatenationsConvertTheirResultOrElseTheirOperands) {
  const struct {
    float x, y, output;  // scales
    const char* kinds;   // of the layers that come out
  } cases[] = {
      {0.01f, 0.01f, 0.01f, "ConcatLayer"},
      {0.01f, 0.01f, 0.02f, "ConcatLayer RequantizeLayer"},
      {0.01f, 0.02f, 0.02f, "RequantizeLayer ConcatLayer"},
  };
  std::string kinds;  // of all layers in the graph, which grows with each case
  for (const auto& c : cases) {
    qir::Tensor *x = AddInput(Type(c.x)), *y = AddInput(Type(c.y));
    qir::Tensor* result = Add<qir::ConcatLayer>(Type(c.output, /*zeroPoint=*/128, /*channels=*/8),
                                                {x, y}, /*axis=*/3u);
    AddOutput(result);
    ExpectSameNumbers(/*tolerance=*/0.011f, [&] {
      // `last` must be the layer that now computes the output: the conversion, if there is one
      // behind the concatenation.
      const qir::Layer& last = RequantizeOutputAfter(context, *result->GetProducer());
      EXPECT_EQ(last.GetOutput(), graph.outputs.back()->GetInput(0));
    });
    kinds += (kinds.empty() ? "" : " ") + std::string(c.kinds);
    EXPECT_EQ(Kinds(), kinds);
  }
}

// The output stage multiplies sums by input scale * filter scale / output scale, and some
// generations need a factor below 1. Here, it would be 0.5 * 0.3 / 0.1 = 1.5. So the convolution
// gets a larger output scale, and a conversion behind it.
TEST_F(RequantizationTest, ConvolutionsGetAScaleJustAboveThatOfTheirProducts) {
  const float scales[] = {0.1f, 0.3f, 0.2f};
  const qir::Shape filter(DataType::Int8Symmetric, {3, 1, 1, 4}, qir::QuantInfo(scales, {}));
  const std::vector<int8_t> weights{1, 2, 3, 4, 1, -1, 1, -1, 5, 0, 0, 0};
  qir::Tensor* x = AddInput(Type(0.5f));
  qir::Tensor* w = context.CreateConstant<int8_t>(filter, weights);
  const qir::Shape type = Type(0.1f, /*zeroPoint=*/128, /*channels=*/3);
  qir::Tensor* result =
      Add<qir::Conv2DLayer>(type, {x, w, MakeBiasTensor(context, type, x, w, nullptr)},
                            NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
  AddOutput(result);
  ExpectSameNumbers(/*tolerance=*/0.13f,
                    [&] { RequantizeOutputAfter(context, *result->GetProducer()); });
  EXPECT_EQ(Kinds(), "Conv2DLayer RequantizeLayer");

  // 0.5 is the scale of the input, 0.3 the largest one of the filter. The new scale must be larger
  // than their product, but only by a rounding error.
  EXPECT_GT(result->shape.GetScale(), 0.5f * 0.3f);
  EXPECT_FLOAT_EQ(result->shape.GetScale(), 0.5f * 0.3f);
  // The conversion gives the output the type that it had before.
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->shape, type);
}

// RequantizeMinMaxInputs returns true for every maximum and minimum, even if it has nothing to
// convert, and false for other kinds of layers.
TEST_F(RequantizationTest, MaximumAndMinimumNeedOperandsOfTheSameQuantisation) {
  qir::Tensor *x = AddInput(Type(0.01f)), *y = AddInput(Type(0.02f));
  qir::Tensor* same = Add<qir::ElementWiseMaxLayer>(Type(0.02f), {x, x});
  qir::Tensor* other = Add<qir::ElementWiseMinLayer>(Type(0.02f), {x, y});
  EXPECT_TRUE(RequantizeMinMaxInputs(context, *same->GetProducer()));
  EXPECT_TRUE(RequantizeMinMaxInputs(context, *other->GetProducer()));
  // Only the minimum has operands with different scales.
  EXPECT_EQ(Kinds(), "ElementWiseMaxLayer RequantizeLayer ElementWiseMinLayer");
  EXPECT_FALSE(RequantizeMinMaxInputs(context, *Add<qir::ReLULayer>({x})->GetProducer()));
}

}  // namespace
}  // namespace quiren::zuna
