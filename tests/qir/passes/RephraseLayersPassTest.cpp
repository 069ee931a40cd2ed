#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

// Nothing takes a layer as it is, but everything that it can give way to. Several don't become one.
constexpr auto kTakesOtherWords = [](auto replaced, auto&&) { return replaced.size() == 1; };

class RephraseLayersPassTest : public test::GraphTest {
 protected:
  std::string Rephrase(Tensor* result, SupportQuery isSupported = kTakesOtherWords,
                       float tolerance = 1e-6f) {
    AddOutput(result);
    RunAndCompare(RephraseLayersPass(std::move(isSupported)), tolerance);
    EXPECT_TRUE(graph.Verify());
    DeadCodeEliminationPass().Run(graph);
    std::string kinds = Kinds();
    graph.Clear();
    graph.outputs.clear();
    return kinds;
  }
  template <typename T, typename... Parameters>
  Tensor* Make(const Dimensions& result, std::vector<Tensor*> inputs, Parameters... parameters) {
    return Add<T>({inputs[0]->shape.type, result, inputs[0]->shape.quant}, inputs, parameters...);
  }
  // The last of several equal pieces.
  template <typename T, typename... Parameters>
  Tensor* Cut(const Dimensions& piece, uint32_t count, Parameters... parameters) {
    const std::vector<Shape> results(count, {DataType::Float32, piece});
    return builder.Create<T>(results, {x}, parameters...)->GetOutput(count - 1);
  }

  Tensor* x = AddInput({2, 4, 6, 3});
};

TEST_F(RephraseLayersPassTest, SaysTheSameInOtherWords) {
  Tensor* const rows = AddInput({5, 2, 3});

  EXPECT_EQ(Rephrase(Add<SoftMaxLayer>({x}, 2.0f, 3u)), "ReshapeLayer SoftMaxLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Add<SoftMaxLayer>({x}, 2.0f, 1u)), "SoftMaxLayer");
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, 3, 2u, true)), "StridedSliceLayer");
  EXPECT_EQ(Rephrase(Cut<UnpackLayer>({2, 6, 3}, 4, 1u)), "StridedSliceLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<SliceLayer>({1, 4, 2, 3},
                                      {x, MakeInts({1, 0, 3, 0}), MakeInts({1, -1, 2, 3})})),
            "StridedSliceLayer");
  EXPECT_EQ(Rephrase(Add<ReverseLayer>({x, MakeInts({-2, 0})})), "StridedSliceLayer");
  EXPECT_EQ(Rephrase(Make<TransposeLayer>({3, 5, 2}, {rows, MakeInts({2, 0, 1})})),
            "ReshapeLayer TransposeLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<ResizeLayer>({2, 8, 3, 3}, {x}, ResizeMode::kBilinear, false, true)),
            "ResizeLayer AvgPool2DLayer");
  EXPECT_EQ(Rephrase(Make<ResizeLayer>({2, 12, 24, 3}, {x}, ResizeMode::kBilinear, false, true)),
            "ResizeLayer ResizeLayer StridedSliceLayer AvgPool2DLayer");
  EXPECT_EQ(Rephrase(Make<MeanLayer>({}, {x, MakeInts({0, 1, 2, 3})}, false)),
            "ReshapeLayer AvgPool2DLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<SumLayer>({2, 1, 1, 3}, {x, MakeInts({1, -2})}, true)),
            "ReshapeLayer DepthwiseConv2DLayer ReshapeLayer");
  for (const Dimensions& large : {Dimensions{120, 50}, Dimensions{1 << 17, 1}}) {
    EXPECT_EQ(Rephrase(Make<SumLayer>({large[1]}, {AddInput(large), MakeInts({0})}, false),
                       kTakesOtherWords, 1e-3f),
              "ReshapeLayer DepthwiseConv2DLayer DepthwiseConv2DLayer ReshapeLayer");
  }
  EXPECT_EQ(Rephrase(Make<ReduceMaxLayer>({2, 1, 1, 3}, {x, MakeInts({2, 1})}, true)),
            "ReshapeLayer MaxPool2DLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<ReduceMaxLayer>({1, 4, 1, 3}, {x, MakeInts({2, 0})}, true)),
            "ReduceMaxLayer");
  EXPECT_EQ(Rephrase(Make<ResizeLayer>({2, 5, 4, 3}, {AddInput({2, 1, 1, 3})},
                                       ResizeMode::kBilinear, false, true)),
            "ResizeLayer");
  EXPECT_EQ(Rephrase(Add<InstanceNormLayer>({x, MakeFloats({3}), MakeFloats({3})}, 1e-3f)),
            "InstanceNormLayer ElementWiseMulLayer ElementWiseAddLayer");
  const Shape bytes(DataType::UInt8Asymmetric, {2, 3}, 1, 0);
  EXPECT_EQ(Rephrase(Add<CastLayer>({DataType::Float32, bytes}, {AddInput(bytes)})),
            "DequantizeLayer");
}

// What a network reshapes to six axes and back needs no more than four in between.
TEST_F(RephraseLayersPassTest, MergesAxes) {
  const auto isFour = [](const OpResult& result) { return result.shape.GetRank() <= 4; };
  const auto hasFour = [&](const Graph& layers) {
    return llvm::all_of(layers, [&](const Layer& layer) {
      return layer.GetInput(0)->shape.GetRank() <= 4 && llvm::all_of(layer.GetOutputs(), isFour);
    });
  };
  const auto takesFour = [&](auto&&, const Graph& layers) { return hasFour(layers); };
  const auto blocks = [&] { return Make<ReshapeLayer>({2, 2, 2, 3, 2, 3}, {x}); };
  const auto turned = [&] {
    return Make<TransposeLayer>({2, 3, 2, 3, 2, 2}, {blocks(), MakeInts({0, 5, 1, 3, 2, 4})});
  };
  EXPECT_EQ(Rephrase(Add<ReverseLayer>({blocks(), MakeInts({0})})),
            "ReshapeLayer StridedSliceLayer");  // by a target that takes all six
  EXPECT_EQ(
      Rephrase(Make<TransposeLayer>({3, 3, 2, 2, 2, 2}, {blocks(), MakeInts({5, 3, 4, 2, 0, 1})}),
               takesFour),
      "ReshapeLayer TransposeLayer ReshapeLayer");

  Tensor* const joined = Make<ConcatLayer>({2, 3, 4, 3, 2, 2}, {turned(), turned()}, 2u);
  Tensor* const cut = Make<StridedSliceLayer>(
      {2, 1, 2, 2, 2, 3}, {blocks(), MakeInts({0, 1, 0, 0, 0, 0}), MakeInts({1, 1, 1, 2, 1, 1})});
  Tensor* const columns = Make<ReshapeLayer>({2, 1, 4, 6, 1, 3}, {x});
  Tensor* const still =
      Make<TransposeLayer>({2, 4, 1, 6, 1, 3}, {columns, MakeInts({0, 2, 1, 3, 4, 5})});
  for (Tensor* result : {turned(), joined, cut, still}) {
    AddOutput(Make<ReshapeLayer>({result->shape.GetNumElements()}, {result}));
  }
  RunAndCompare(RephraseLayersPass(takesFour));
  DeadCodeEliminationPass().Run(graph);
  EXPECT_TRUE(hasFour(graph));

  // One target turns and joins all axes, a better one four.
  const auto prefersFour = [&](auto replaced, const Graph& layers) {
    return replaced.empty() || hasFour(layers);
  };
  Tensor* const others = Make<ConcatLayer>({4, 3, 2, 3, 2, 2}, {turned(), turned()}, 0u);
  AddOutput(Make<ReshapeLayer>({288}, {others}));
  RunAndCompare(RephraseLayersPass(prefersFour));
  DeadCodeEliminationPass().Run(graph);
  EXPECT_TRUE(hasFour(graph));
}

TEST_F(RephraseLayersPassTest, RepeatedPixelsNeedNoCentres) {
  const auto hasCentres = [&](const Dimensions& result) {
    AddOutput(Make<ResizeLayer>(result, {x}, ResizeMode::kNearest, false, true));
    RunAndCompare(RephraseLayersPass(kTakesOtherWords));
    return graph.outputs.back()->GetInput(0)->GetProducer()->As<ResizeLayer>()->halfPixelCenters;
  };
  EXPECT_FALSE(hasCentres({2, 8, 18, 3}));
  EXPECT_TRUE(hasCentres({2, 8, 9, 3}));
}

TEST_F(RephraseLayersPassTest, ConvertsBytesByFloats) {
  const Shape bytes(DataType::Int8Asymmetric, {2, 8}, 0.5f, -1);
  const Shape coarse(DataType::Int8Asymmetric, {2, 8}, 2, 3);
  EXPECT_EQ(Rephrase(Add<RequantizeLayer>(coarse, {AddInput(bytes)})),
            "DequantizeLayer QuantizeLayer");
}

TEST_F(RephraseLayersPassTest, MultipliesByComputedWeights) {
  const Shape bytes(DataType::Int8Asymmetric, {2, 8}, 0.5f, -1);
  const Shape weights(DataType::Int8Asymmetric, {3, 8}, 0.25f, 5);
  Tensor* const bias =
      context.CreateConstant<int32_t>({DataType::Int32Symmetric, {3}, 0.125f}, {4, -9, 16});
  const auto multiply = [&] {
    return Add<FullyConnectedLayer>({DataType::Int8Asymmetric, {2, 3}, 0.125f, 7},
                                    {AddInput(bytes), AddInput(weights), bias});
  };
  const auto isConstant = [](const Layer& layer) {
    return !layer.Is<FullyConnectedLayer>() || layer.GetInput(1)->IsConstant();
  };
  const auto takesConstants = [&](auto&&, const Graph& layers) {
    return llvm::all_of(layers, isConstant);
  };
  EXPECT_EQ(Rephrase(multiply()),
            "ReshapeLayer PadLayer ReshapeLayer ReshapeLayer PadLayer ReshapeLayer "
            "FullyConnectedLayer SliceLayer");
  EXPECT_EQ(Rephrase(multiply(), takesConstants),
            "DequantizeLayer ReshapeLayer DequantizeLayer ElementWiseMulLayer MeanLayer "
            "ElementWiseMulLayer ElementWiseAddLayer QuantizeLayer");
}

TEST_F(RephraseLayersPassTest, KeepsWhatATargetTakesAndWhatNobodyTakesOtherwise) {
  const auto takesAll = [](auto&&...) { return true; };
  const auto takesNothing = [](auto&&...) { return false; };
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, 3, 2u, true), takesAll), "SplitLayer");
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, 3, 2u, true), takesNothing), "SplitLayer");

  // Once the transposition of constants is folded, many a target takes these weights.
  Tensor* const constant = context.CreateFilledConstant({DataType::Float32, {3, 5}}, 2);
  Tensor* const bias = context.CreateFilledConstant({DataType::Float32, {5}}, 1);
  Tensor* const weights = Make<TransposeLayer>({5, 3}, {constant, MakeInts({1, 0})});
  EXPECT_THAT(Rephrase(Make<FullyConnectedLayer>({48, 5}, {x, weights, bias})),
              testing::EndsWith("TransposeLayer ReshapeLayer FullyConnectedLayer"));
}

}  // namespace
}  // namespace quiren::qir
