// Tests of the passes that prepare a graph for an accelerator: they make conversions between types
// separate layers or a part of others, and give images the proportions that suit an accelerator.

#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

using compiler::TargetId;

class AcceleratorPassesTest : public test::GraphTest {
 protected:
  // Adds a convolution that has as many filters as `x` has channels.
  template <typename T = Conv2DLayer>
  Tensor* Convolve(Tensor* x, const Shape& result, uint32_t window = 1) {
    const uint32_t channels = x->shape.Back();
    const Dimensions filter{std::is_same_v<T, DepthwiseConv2DLayer> ? 1 : channels, window, window,
                            channels};
    Tensor* weights = MakeFloats(filter);
    if (x->shape.IsQuantized()) {
      weights = context.CreateFilledConstant({DataType::Int8Symmetric, filter, 0.01f}, 1);
    }
    Tensor* bias = MakeFloats({channels});
    return Add<T>(result, {x, weights, bias}, NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
  }
  // Returns what the hardware of a ZUNA can do with the sums of a convolution.
  static OutputStage GetOutputStage(TargetId::Kind target) {
    return {[=](auto&... shapes) { return zuna::CanScaleSums(target, shapes...); },
            [](auto&... shapes) { return zuna::ComputeAccumulatorExtraBits(shapes...).overflows; }};
  }

  const Shape real{DataType::Float32, {1, 4, 4, 8}};
  const Shape uint8{DataType::UInt8Asymmetric, {1, 4, 4, 8}, 0.02f, 128};   // from -2.56 to 2.54
  const Shape positive{DataType::UInt8Asymmetric, {1, 4, 4, 8}, 0.01f, 0};  // from 0 to 2.55
  const Shape finer{DataType::UInt8Asymmetric, {1, 4, 4, 8}, 0.01f, 100};   // from -1 to 1.55
};

// One ReLU reads 8-bit data and writes floats, and the other one does the opposite.
TEST_F(AcceleratorPassesTest, AConversionWithinALayerBecomesASeparateLayer) {
  Tensor* floats = AddInput(real);
  Tensor* bytes = AddInput(uint8);
  AddOutput(Add<ReLULayer>(real, {bytes}));
  AddOutput(Add<ReLULayer>(uint8, {floats}));
  RunAndCompare(DequantizationPass(TargetId::ZUNA_1_5), 1e-6f);
  RunAndCompare(QuantizationPass(TargetId::ZUNA_1_5));
  EXPECT_EQ(Kinds(), "ReLULayer DequantizeLayer ReLULayer QuantizeLayer");
  EXPECT_EQ(graph.front().GetOutput()->shape, uint8);  // the type of the first ReLU's operand
}

// The first three layers don't turn 8-bit data into floats, or floats into 8-bit data. A
// convolution does, but the hardware can convert its result while it computes the layer.
TEST_F(AcceleratorPassesTest, LayersThatNeedNoSeparateConversionStay) {
  Tensor* bytes = AddInput(uint8);
  Tensor* indexes = Add<ArgMaxLayer>({DataType::Int32, {1, 4, 4}}, {bytes}, /*axis=*/3u);
  Add<EqualLayer>({DataType::Boolean, uint8}, {bytes, bytes});
  Add<GatherLayer>(uint8, {indexes, bytes}, /*axis=*/0u);
  Convolve(bytes, real);
  const std::string before = Print();
  DequantizationPass(TargetId::ZUNA_1_5).Run(graph);
  QuantizationPass(TargetId::ZUNA_1_5).Run(graph);
  EXPECT_EQ(Print(), before);

  // Of the ZUNAs, version 3.0 can also convert the result of a depthwise convolution, 2.1 can't.
  Convolve<DepthwiseConv2DLayer>(bytes, real);
  const std::string kinds = Kinds();
  DequantizationPass(TargetId::ZUNA_3_0).Run(graph);
  EXPECT_EQ(Kinds(), kinds);
  DequantizationPass(TargetId::ZUNA_2_1).Run(graph);
  EXPECT_EQ(Kinds(), kinds + " DequantizeLayer");
}

// Each output is a convolution and a conversion of its result. The first two conversions can go,
// and the others must stay.
TEST_F(AcceleratorPassesTest, AConvolutionTakesOverTheConversionOfItsResult) {
  constexpr TargetId::Kind kTarget = TargetId::ZUNA_1_5;
  Tensor* x = AddInput(uint8);
  AddOutput(Add<RequantizeLayer>(finer, {Convolve(x, uint8)}));
  AddOutput(Add<QuantizeLayer>(uint8, {Convolve(AddInput(real), real)}));

  // The convolution's result has no numbers below 0, as behind a ReLU. `uint8` would not cut them
  // off.
  AddOutput(Add<RequantizeLayer>(uint8, {Convolve(x, positive)}));
  // `uint8` cuts off large numbers, and floats would not.
  AddOutput(Add<DequantizeLayer>(real, {Convolve(x, uint8)}));
  // The hardware can't scale a result by a factor as large as this conversion needs.
  const Shape tiny(DataType::UInt8Asymmetric, uint8, 1e-8f, 0);
  AddOutput(Add<RequantizeLayer>(tiny, {Convolve(x, uint8)}));
  // For versions before 3.0, the pass leaves depthwise convolutions as they are.
  AddOutput(Add<RequantizeLayer>(finer, {Convolve<DepthwiseConv2DLayer>(x, uint8)}));

  // If the accumulator were too narrow for the sums, no convolution could take over a conversion.
  OutputStage narrow = GetOutputStage(kTarget);
  narrow.exceedsAccumulator = [](auto&...) { return true; };
  const std::string before = Kinds();
  MergeQuantizationRelatedOpsIntoConvPass(kTarget, narrow).Run(graph);
  EXPECT_EQ(Kinds(), before);

  // Results may differ by a step of `uint8`, since they are no longer rounded twice.
  RunAndCompare(MergeQuantizationRelatedOpsIntoConvPass(kTarget, GetOutputStage(kTarget)),
                /*tolerance=*/uint8.GetScale());
  EXPECT_EQ(Kinds(),
            "Conv2DLayer Conv2DLayer Conv2DLayer RequantizeLayer Conv2DLayer DequantizeLayer "
            "Conv2DLayer RequantizeLayer DepthwiseConv2DLayer RequantizeLayer");
  EXPECT_EQ(graph.outputs[0]->GetInput(0)->shape, finer);
  EXPECT_EQ(graph.outputs[1]->GetInput(0)->shape, uint8);
}

// Only the first RequantizeLayer can go. The second one makes larger elements, and the third one
// follows a sigmoid, which can't take over a conversion.
TEST_F(AcceleratorPassesTest, AnElementWiseLayerTakesOverTheRequantizationOfItsResult) {
  Tensor* x = AddInput(uint8);
  const Shape wide(DataType::Int16Symmetric, uint8, 0.001f);
  AddOutput(Add<RequantizeLayer>(finer, {Add<ReLULayer>({x})}));
  AddOutput(Add<RequantizeLayer>(wide, {Add<ReLULayer>({x})}));
  AddOutput(Add<RequantizeLayer>(finer, {Add<SigmoidLayer>({x})}));
  RunAndCompare(MergeRequantizeIntoEwePass(), finer.GetScale());
  EXPECT_EQ(Kinds(), "ReLULayer ReLULayer RequantizeLayer SigmoidLayer RequantizeLayer");
}

// A result whose type has no numbers below 0 is cut off there, as by a ReLU. Then the conversion to
// a type with negative numbers must stay, unless the result can't be negative anyway.
TEST_F(AcceleratorPassesTest, AnElementWiseLayerKeepsATypeThatCutsOffItsResult) {
  Tensor *x = AddInput(uint8), *y = AddInput(positive);
  AddOutput(Add<RequantizeLayer>(uint8, {Add<ReLULayer>({y})}));  // the only one that can go
  AddOutput(Add<RequantizeLayer>(uint8, {Add<ElementWiseMinLayer>(positive, {x, y})}));
  AddOutput(Add<RequantizeLayer>(uint8, {Add<NegLayer>({y})}));
  RunAndCompare(MergeRequantizeIntoEwePass(), uint8.GetScale());
  EXPECT_EQ(Kinds(), "ReLULayer ElementWiseMinLayer RequantizeLayer NegLayer RequantizeLayer");
}

// ZUNA prefers images that are neither flat nor long. Global pools, whose window is the whole
// image, and 1 x 1 convolutions compute the same for any height and width with as many pixels. So
// the pass reshapes their images.
TEST_F(AcceleratorPassesTest, NarrowImagesGetBetterProportions) {
  // Returns whether the layer is a global pool of up to 1024 pixels.
  const auto isGlobal = [](const Layer& layer) {
    const auto* pool = layer.As<Pool2DBase>();
    return pool && zuna::IsSupportedGlobalPool2D(
                       *pool, [](bool, const Layer&) { return std::pair(1u, 1024u); });
  };
  // The width and height of an image, before and after the pass. One side becomes the first of 8,
  // 4, 2, 3, 5 and 7 that divides the number of pixels and is smaller. For 11 pixels, there is
  // none.
  const struct {
    NNSize from, to;
  } cases[] = {
      {{49, 1}, {7, 7}},  {{4, 8}, {8, 4}}, {{12, 1}, {4, 3}}, {{25, 1}, {5, 5}},
      {{11, 1}, {11, 1}}, {{8, 2}, {8, 2}}, {{16, 1}, {8, 2}}, {{96, 1}, {12, 8}},
  };
  // Each image goes into a global pool and a convolution, which become two outputs.
  for (const auto& [from, to] : cases) {
    Tensor* x = AddInput({1, from.height, from.width, 16});
    AddOutput(Add<AvgPool2DLayer>({DataType::Float32, {1, 1, 1, 16}}, {x}, from, NNSize{1, 1},
                                  NNPadding{}));
    AddOutput(Convolve(x, x->shape));
  }
  // A pool stays as it is if a layer with a number for each channel reads its result.
  const Shape pixel(DataType::Float32, {1, 1, 1, 16});
  Tensor* pooled = Add<AvgPool2DLayer>(pixel, {AddInput({1, 1, 49, 16})}, NNSize{49, 1},
                                       NNSize{1, 1}, NNPadding{});
  AddOutput(Add<ChannelWiseAddLayer>({pooled, MakeFloats({16})}));

  RunAndCompare(ReshapeHeightAndWidthPass(isGlobal), 1e-6f);
  EXPECT_EQ(pooled->GetProducer()->As<AvgPool2DLayer>()->filterShape, (NNSize{49, 1}));
  for (size_t i = 0; i < std::size(cases); ++i) {
    const Layer* pool = graph.outputs[2 * i]->GetInput(0)->GetProducer();
    EXPECT_EQ(pool->As<AvgPool2DLayer>()->filterShape, cases[i].to) << i;
    // Behind a convolution whose image has changed, a reshape restores the old height and width.
    const Layer* last = graph.outputs[2 * i + 1]->GetInput(0)->GetProducer();
    EXPECT_EQ(last->Is<ReshapeLayer>(), !(cases[i].from == cases[i].to)) << i;
  }
}

}  // namespace
}  // namespace quiren::qir
