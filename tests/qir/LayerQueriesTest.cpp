#include "qir/LayerQueries.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using LayerQueriesTest = test::GraphTest;

TEST_F(LayerQueriesTest, LayersAreFoundInComposites) {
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

TEST_F(LayerQueriesTest, ChannelsAreCutFromConstantsAtOnce) {
  Constant* constant = MakeFloats({1, 2, 3, 8});
  Tensor* computed = Add<NegLayer>({constant});
  AddOutput(SliceChannels(builder, computed, 3, 4));
  Tensor* cut = SliceChannels(builder, constant, 3, 4);
  AddOutput(Add<NegLayer>({cut}));
  EXPECT_EQ(Kinds(), "NegLayer SliceLayer NegLayer");
  const auto values = test::GraphRunner::Run(graph);
  EXPECT_EQ(values[0], values[1]);
  EXPECT_EQ(values[0][4], -GetConstantValues<float>(constant)[8 + 3]);
}

TEST_F(LayerQueriesTest, TheLaterOperandMayBeAConvolution) {
  Tensor* x = AddInput({1, 2, 2, 4});
  Tensor* relu = Add<ReLULayer>({x});
  Tensor* convolution = Add<Conv2DLayer>({x, MakeFloats({4, 1, 1, 4}), MakeFloats({4})});
  Tensor* tanh = Add<TanhLayer>({x});
  Tensor* small = AddInput({1, 1, 1, 4});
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

}  // namespace
}  // namespace quiren::qir
