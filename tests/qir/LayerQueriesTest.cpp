#include "qir/LayerQueries.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using LayerQueriesTest = test::GraphTest;

// The composite holds a ReLU and two pools, of which the first is found.
TEST_F(LayerQueriesTest, FindLayerAlsoLooksIntoComposites) {
  Tensor* x = AddInput({1, 2, 2, 4});
  auto* composite = builder.Create<CompositeLayer>({}, {});
  Layer* relu = composite->layers.PushBack(context.CreateLayer<ReLULayer>(x->shape, x));
  Layer* pool = composite->layers.PushBack(context.CreateLayer<MaxPool2DLayer>(x->shape, x));
  composite->layers.PushBack(context.CreateLayer<AvgPool2DLayer>(x->shape, x));
  EXPECT_EQ(FindLayer<Pool2DBase>(*composite), pool);
  EXPECT_EQ(FindLayer<ConvolutionBase>(*composite), nullptr);
  EXPECT_EQ(FindLayer<ActivationBase>(*relu), relu);
  EXPECT_EQ(FindLayer<Pool2DBase>(*relu), nullptr);
}

// The graph computes the same numbers twice: it negates a constant and takes a slice, and it
// negates a slice that was cut from the constant in advance.
TEST_F(LayerQueriesTest, SlicingTheChannelsOfAConstantNeedsNoLayer) {
  Constant* constant = MakeFloats({1, 2, 3, 8});
  Tensor* computed = Add<NegLayer>({constant});
  AddOutput(SliceChannels(builder, computed, /*first=*/3, /*count=*/4));
  Tensor* cut = SliceChannels(builder, constant, /*first=*/3, /*count=*/4);
  AddOutput(Add<NegLayer>({cut}));
  EXPECT_EQ(Kinds(), "NegLayer SliceLayer NegLayer");  // only the first slice needs a layer
  const auto values = test::GraphRunner::Run(graph);
  EXPECT_EQ(values[0], values[1]);
  // Element 4 of the slice is the first one of the second pixel, which was channel 3 of 8.
  EXPECT_EQ(values[0][4], -GetConstantValues<float>(constant)[8 + 3]);
}

// IsSecondOperandFromLaterConv returns true if a convolution computes the second operand of an
// addition, and the first operand exists before this convolution runs. Layers are in the order in
// which they are added, so the convolution comes after the ReLU and before the tanh.
TEST_F(LayerQueriesTest, FindsOutWhetherTheSecondOperandIsALaterConvolution) {
  Tensor* x = AddInput({1, 2, 2, 4});
  Tensor* relu = Add<ReLULayer>({x});
  Tensor* convolution = Add<Conv2DLayer>({x, MakeFloats({4, 1, 1, 4}), MakeFloats({4})});
  Tensor* tanh = Add<TanhLayer>({x});
  Tensor* small = AddInput({1, 1, 1, 4});  // must be refused: its extents are different
  const struct {
    Tensor *first, *second;
    bool isLater;
  } cases[] = {{relu, convolution, true},         {x, convolution, true},
               {tanh, convolution, false},        {convolution, relu, false},
               {convolution, convolution, false}, {small, convolution, false}};
  for (const auto& c : cases) {
    const Tensor* sum = Add<ElementWiseAddLayer>(x->shape, {c.first, c.second});
    EXPECT_EQ(IsSecondOperandFromLaterConv(*sum->GetProducer()->As<ElementWiseBase>()), c.isLater)
        << &c - cases;
  }
}

// IsWithinRange tells whether a type can hold all numbers of another one.
TEST(LayerQueries, ComparesTheRangesOfTypes) {
  const auto make = [](DataType type, float scale, int32_t zeroPoint) {
    return Shape(type, {4}, scale, zeroPoint);
  };
  // The numbers that a type can hold are scale * (integer - zeroPoint):
  //
  //   positive   0 to 25.5          large   -98304 to 98301
  //   both      -1 to 24.5          half    -65504 to 65504
  //   wide     -14 to 113.5         real    infinite
  //   words   -327.68 to 327.67
  const Shape positive = make(DataType::UInt8Asymmetric, 0.1f, 0),
              both = make(DataType::UInt8Asymmetric, 0.1f, 10),
              wide = make(DataType::Int8Asymmetric, 0.5f, -100),
              words = make(DataType::Int16Symmetric, 0.01f, 0),
              large = make(DataType::Int16Symmetric, 3, 0), half(DataType::Float16, {4}),
              real(DataType::Float32, {4});
  // Expects that each type has a wider range than the one before.
  const auto expectWiderRanges = [](const std::vector<Shape>& types) {
    for (size_t i = 1; i < types.size(); ++i) {
      EXPECT_TRUE(IsWithinRange(types[i - 1], types[i])) << i;
      EXPECT_FALSE(IsWithinRange(types[i], types[i - 1])) << i;
    }
  };
  expectWiderRanges({positive, wide, words, half, real});
  expectWiderRanges({both, wide, large, real});

  // Neither of these ranges includes the other one.
  EXPECT_FALSE(IsWithinRange(positive, both));
  EXPECT_FALSE(IsWithinRange(both, positive));
  EXPECT_FALSE(IsWithinRange(large, half));
  // This range ends slightly above 25.5, but by less than half of the scale, which is allowed.
  EXPECT_TRUE(IsWithinRange(make(DataType::Int8Asymmetric, 0.1000001f, -128), positive));
}

}  // namespace
}  // namespace quiren::qir
