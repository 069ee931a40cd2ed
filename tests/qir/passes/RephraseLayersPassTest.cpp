#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

// Stands for targets that support no layer as it is, but everything that a single layer can be
// replaced by.
constexpr auto kSupportsReplacements = [](auto replaced, auto&&) { return replaced.size() == 1; };

class RephraseLayersPassTest : public test::GraphTest {
 protected:
  // Runs the pass over a graph with this result, and checks that it still computes the same.
  // Returns the kinds of layers in it, and clears the graph.
  std::string Rephrase(Tensor* result, SupportQuery isSupported = kSupportsReplacements,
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
  // Adds a layer whose result has these extents, and the type of the first operand.
  template <typename T, typename... Parameters>
  Tensor* Make(const Dimensions& result, std::vector<Tensor*> inputs, Parameters... parameters) {
    return Add<T>({inputs[0]->shape.type, result, inputs[0]->shape.quant}, inputs, parameters...);
  }
  // Adds a layer that cuts `x` into `count` equal pieces, and returns the last one.
  template <typename T, typename... Parameters>
  Tensor* Cut(const Dimensions& piece, uint32_t count, Parameters... parameters) {
    const std::vector<Shape> results(count, {DataType::Float32, piece});
    return builder.Create<T>(results, {x}, parameters...)->GetOutput(count - 1);
  }

  Tensor* x = AddInput({2, 4, 6, 3});
};

// Each line has a layer, and the kinds of the layers that replace it. A layer that the pass can't
// replace stays.
TEST_F(RephraseLayersPassTest, ReplacesUnsupportedLayersByOthers) {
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
  // Long sums are made in two steps.
  for (const Dimensions& large : {Dimensions{120, 50}, Dimensions{1 << 17, 1}}) {
    EXPECT_EQ(Rephrase(Make<SumLayer>({large[1]}, {AddInput(large), MakeInts({0})}, false),
                       kSupportsReplacements, 1e-3f),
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

// Targets can only transpose four axes. Some orders of six axes need several of these transposes.
TEST_F(RephraseLayersPassTest, TransposesSixAxesInEveryOrder) {
  const Dimensions input = {2, 3, 2, 2, 3, 2};
  Tensor* const sixAxes = AddInput(input);
  std::vector<int32_t> order = {0, 1, 2, 3, 4, 5};
  while (std::ranges::next_permutation(order).found) {
    Dimensions result;
    for (const int32_t axis : order) result.push_back(input[axis]);
    const std::string kinds = Rephrase(Make<TransposeLayer>(result, {sixAxes, MakeInts(order)}));
    EXPECT_NE(kinds, "TransposeLayer") << testing::PrintToString(order) << " isn't replaced";
  }
}

// A network may reshape a tensor to six axes, move some of them, and reshape it back. No target
// needs to support more than four axes for that.
TEST_F(RephraseLayersPassTest, MergesAxesThatStayTogether) {
  const auto hasFourAxesOrLess = [](const OpResult& result) { return result.shape.GetRank() <= 4; };
  const auto hasAtMostFourAxes = [&](const Graph& layers) {
    return llvm::all_of(layers, [&](const Layer& layer) {
      return layer.GetInput(0)->shape.GetRank() <= 4 &&
             llvm::all_of(layer.GetOutputs(), hasFourAxesOrLess);
    });
  };
  const auto supportsFourAxes = [&](auto&&, const Graph& layers) {
    return hasAtMostFourAxes(layers);
  };
  const auto blocks = [&] { return Make<ReshapeLayer>({2, 2, 2, 3, 2, 3}, {x}); };
  const auto transposed = [&] {
    return Make<TransposeLayer>({2, 3, 2, 3, 2, 2}, {blocks(), MakeInts({0, 5, 1, 3, 2, 4})});
  };
  EXPECT_EQ(Rephrase(Add<ReverseLayer>({blocks(), MakeInts({0})})),
            "ReshapeLayer StridedSliceLayer");  // here a target supports six axes
  EXPECT_EQ(
      Rephrase(Make<TransposeLayer>({3, 3, 2, 2, 2, 2}, {blocks(), MakeInts({5, 3, 4, 2, 0, 1})}),
               supportsFourAxes),
      "ReshapeLayer TransposeLayer ReshapeLayer");

  Tensor* const joined = Make<ConcatLayer>({2, 3, 4, 3, 2, 2}, {transposed(), transposed()}, 2u);
  Tensor* const cut = Make<StridedSliceLayer>(
      {2, 1, 2, 2, 2, 3}, {blocks(), MakeInts({0, 1, 0, 0, 0, 0}), MakeInts({1, 1, 1, 2, 1, 1})});
  Tensor* const columns = Make<ReshapeLayer>({2, 1, 4, 6, 1, 3}, {x});
  // Only moves an extent of 1.
  Tensor* const sameOrder =
      Make<TransposeLayer>({2, 4, 1, 6, 1, 3}, {columns, MakeInts({0, 2, 1, 3, 4, 5})});
  for (Tensor* result : {transposed(), joined, cut, sameOrder}) {
    AddOutput(Make<ReshapeLayer>({result->shape.GetNumElements()}, {result}));
  }
  RunAndCompare(RephraseLayersPass(supportsFourAxes));
  DeadCodeEliminationPass().Run(graph);
  EXPECT_TRUE(hasAtMostFourAxes(graph));

  // All layers are supported as they are, but a better target supports those of four axes.
  const auto prefersFourAxes = [&](auto replaced, const Graph& layers) {
    return replaced.empty() || hasAtMostFourAxes(layers);
  };
  Tensor* const otherJoined =
      Make<ConcatLayer>({4, 3, 2, 3, 2, 2}, {transposed(), transposed()}, 0u);
  AddOutput(Make<ReshapeLayer>({288}, {otherJoined}));
  RunAndCompare(RephraseLayersPass(prefersFourAxes));
  DeadCodeEliminationPass().Run(graph);
  EXPECT_TRUE(hasAtMostFourAxes(graph));
}

// A nearest-neighbour resize by a whole number repeats pixels, with half-pixel centres and without.
TEST_F(RephraseLayersPassTest, AResizeByAWholeNumberNeedsNoHalfPixelCentres) {
  const auto keepsCentres = [&](const Dimensions& result) {
    AddOutput(Make<ResizeLayer>(result, {x}, ResizeMode::kNearest, false, true));
    RunAndCompare(RephraseLayersPass(kSupportsReplacements));
    return graph.outputs.back()->GetInput(0)->GetProducer()->As<ResizeLayer>()->halfPixelCenters;
  };
  EXPECT_FALSE(keepsCentres({2, 8, 18, 3}));
  EXPECT_TRUE(keepsCentres({2, 8, 9, 3}));
}

TEST_F(RephraseLayersPassTest, RequantizesByWayOfFloats) {
  const Shape bytes(DataType::Int8Asymmetric, {2, 8}, 0.5f, -1);
  const Shape coarse(DataType::Int8Asymmetric, {2, 8}, 2, 3);
  EXPECT_EQ(Rephrase(Add<RequantizeLayer>(coarse, {AddInput(bytes)})),
            "DequantizeLayer QuantizeLayer");
}

// Computed weights are padded to the size that a FullyConnectedLayer with such weights needs. If no
// target supports one, an element-wise layer multiplies, and another layer adds up the products.
TEST_F(RephraseLayersPassTest, MultipliesByWeightsThatAreNotConstant) {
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
  const auto supportsConstantWeights = [&](auto&&, const Graph& layers) {
    return llvm::all_of(layers, isConstant);
  };
  EXPECT_EQ(Rephrase(multiply()),
            "ReshapeLayer PadLayer ReshapeLayer ReshapeLayer PadLayer ReshapeLayer "
            "FullyConnectedLayer SliceLayer");
  EXPECT_EQ(Rephrase(multiply(), supportsConstantWeights),
            "DequantizeLayer ReshapeLayer DequantizeLayer ElementWiseMulLayer MeanLayer "
            "ElementWiseMulLayer ElementWiseAddLayer QuantizeLayer");

  // Here an accelerator multiplies, but doesn't support a mean. The products stay there if a fully
  // connected layer adds them up.
  const auto wouldMoveMean = [&](llvm::ArrayRef<const Layer*> replaced, const Graph& layers) {
    const bool isMean = layers.size() == 1 && layers.front().Is<MeanLayer>();
    return !isMean && supportsConstantWeights(replaced, layers);
  };
  EXPECT_EQ(Rephrase(multiply(), wouldMoveMean),
            "DequantizeLayer ReshapeLayer DequantizeLayer ElementWiseMulLayer FullyConnectedLayer "
            "ReshapeLayer ElementWiseAddLayer QuantizeLayer");
}

TEST_F(RephraseLayersPassTest, KeepsALayerThatIsSupportedOrWhoseReplacementIsNot) {
  const auto supportsAll = [](auto&&...) { return true; };
  const auto supportsNothing = [](auto&&...) { return false; };
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, 3, 2u, true), supportsAll), "SplitLayer");
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, 3, 2u, true), supportsNothing), "SplitLayer");

  // The weights are the transpose of a constant. Once that is folded, many targets support the
  // layer, so it isn't replaced.
  Tensor* const constant = context.CreateFilledConstant({DataType::Float32, {3, 5}}, 2);
  Tensor* const bias = context.CreateFilledConstant({DataType::Float32, {5}}, 1);
  Tensor* const weights = Make<TransposeLayer>({5, 3}, {constant, MakeInts({1, 0})});
  EXPECT_THAT(Rephrase(Make<FullyConnectedLayer>({48, 5}, {x, weights, bias})),
              testing::EndsWith("TransposeLayer ReshapeLayer FullyConnectedLayer"));
}

}  // namespace
}  // namespace quiren::qir
