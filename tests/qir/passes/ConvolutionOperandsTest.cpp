// Tests of the passes that bring filters and biases into the form that backends compute with.

#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

class ConvolutionOperandsTest : public test::GraphTest {
 protected:
  static constexpr float kInputScale = 0.5f, kOutputScale = 0.1f;

  // Adds a convolution of 1 x 1 taps with three output channels.
  Layer& Convolve(Tensor* x, Tensor* filter, Tensor* bias) {
    const Shape result(x->shape.type, {1, 2, 2, 3}, kOutputScale, x->shape.GetZeroPoint());
    return *Add<Conv2DLayer>(result, {x, filter, bias}, NNSize{1, 1}, NNPadding{}, NNSize{1, 1})
                ->GetProducer();
  }
  // Return a filter and a bias for the three output channels. `scales` has a scale for each
  // channel, or a single one for all.
  Constant* MakeFilter(llvm::ArrayRef<float> scales) {
    const int8_t values[] = {-128, 0, 127};
    return context.CreateConstant<int8_t>(
        {DataType::Int8Symmetric, {3, 1, 1, 1}, QuantInfo(scales, {})}, values);
  }
  Constant* MakeBias(llvm::ArrayRef<float> scales) {
    const int32_t values[] = {-1000, 7, 123456};
    return context.CreateConstant<int32_t>({DataType::Int32Symmetric, {3}, QuantInfo(scales, {})},
                                           values);
  }

  Tensor* x = AddInput({DataType::UInt8Asymmetric, {1, 2, 2, 1}, kInputScale, 128});
  std::vector<float> filterScales = {0.5f, 0.25f, 0.125f};
};

// The exact scale of a bias is the input's scale times that of the filter, mostly 0.5 * 0.5 = 0.25
// here. A bias gets it if its own scale differs from it, but by no more than 2 % of the output's
// scale.
TEST_F(ConvolutionOperandsTest, ABiasWithNearlyTheRightScaleGetsTheExactOne) {
  const struct {
    std::vector<float> filter, bias;  // their scales
    bool changes;                     // whether the bias gets the exact scale
  } cases[] = {
      {{0.5f}, {0.25f}, false},                         // already exact
      {{0.5f}, {0.25f + 0.01f * kOutputScale}, true},   // wrong by 1 %
      {{0.5f}, {0.25f + 0.03f * kOutputScale}, false},  // wrong by 3 %
      // The exact scales are 0.25, 0.251 and 0.2505, so 0.25 is wrong by up to 0.001, which is 1 %.
      {{0.5f, 0.502f, 0.501f}, {0.25f}, true},
      {{0.5f, 0.502f}, {0.25f}, false},  // no scale for the third channel
  };
  for (const auto& c : cases) {
    Constant* bias = MakeBias(c.bias);
    const Layer& layer = Convolve(x, MakeFilter(c.filter), bias);
    RelaxBiasScalePass().Run(graph);
    const Constant* changed = layer.GetConstBias();
    ASSERT_EQ(changed != bias, c.changes);

    // The bias still stands for the same numbers, rounded to a multiple of the new scale.
    const float step = kInputScale * c.filter[0];
    EXPECT_THAT(test::GraphRunner::Read(*changed),
                Pointwise(FloatNear(step / 2 * 1.01f), test::GraphRunner::Read(*bias)));
    if (!c.changes) continue;

    const auto scales = changed->shape.quant.GetScales();
    ASSERT_EQ(scales.size(), c.filter.size());
    for (size_t i = 0; i < scales.size(); ++i) EXPECT_EQ(scales[i], kInputScale * c.filter[i]);
  }
}

// If the output consists of floats, the bias can have any scale. The exact one is 0.25 here.
TEST_F(ConvolutionOperandsTest, ABiasOfALayerWithFloatsAsOutputGetsTheExactScale) {
  const Tensor* y =
      Add<Conv2DLayer>({DataType::Float32, {1, 2, 2, 3}}, {x, MakeFilter({0.5f}), MakeBias({3})},
                       NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
  RelaxBiasScalePass().Run(graph);
  EXPECT_THAT(y->GetProducer()->GetConstBias()->GetValues<int32_t>(),
              ElementsAre(-12000, 84, 1481472));
}

// Three convolutions have the same Int8 filter. Two of them read UInt8 data, so they get a UInt8
// filter, which they share. The third one reads Int8 data and keeps the old filter.
TEST_F(ConvolutionOperandsTest, AFilterGetsTheTypeOfTheData) {
  Constant* filter = MakeFilter(filterScales);
  const Layer& first = Convolve(x, filter, MakeBias(filterScales));
  const Layer& second = Convolve(x, filter, MakeBias(filterScales));
  const Layer& signedLayer = Convolve(AddInput({DataType::Int8Asymmetric, {1, 2, 2, 1}, 0.5f, 0}),
                                      filter, MakeBias(filterScales));
  for (const Layer* layer : {&first, &second, &signedLayer}) AddOutput(layer->GetOutput());
  RunAndCompare(LegalizeWeightPass());
  // The elements -128, 0 and 127 and the zero point 0 have all become larger by 128, so they stand
  // for the same numbers.
  EXPECT_THAT(GetConstantValues<uint8_t>(first.GetInput(1)), ElementsAre(0x00, 0x80, 0xFF));
  EXPECT_EQ(first.GetInput(1)->shape,
            Shape(DataType::UInt8Asymmetric, {3, 1, 1, 1}, QuantInfo(filterScales, 128)));
  EXPECT_EQ(second.GetInput(1), first.GetInput(1));
  EXPECT_EQ(signedLayer.GetInput(1), filter);
}

}  // namespace
}  // namespace quiren::qir
