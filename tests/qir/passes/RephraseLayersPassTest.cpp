#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

// Stands for targets that support no layer as it is, but everything that a single layer can be
// replaced by. The pass asks with an empty `replaced` whether a layer is supported as it is.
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
  // A soft-max over the last axis becomes one over the rows of a matrix.
  EXPECT_EQ(Rephrase(Add<SoftMaxLayer>({x}, /*beta=*/2.0f, /*axis=*/3u)),
            "ReshapeLayer SoftMaxLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Add<SoftMaxLayer>({x}, /*beta=*/2.0f, /*axis=*/1u)), "SoftMaxLayer");

  // Layers that take a part of a tensor, or reverse it, become slices. Of the pieces that Cut
  // makes, only the last one is used, so there is one slice.
  EXPECT_EQ(Rephrase(Cut<SplitLayer>({2, 4, 2, 3}, /*count=*/3, /*axis=*/2u, /*equalSize=*/true)),
            "StridedSliceLayer");
  EXPECT_EQ(Rephrase(Cut<UnpackLayer>({2, 6, 3}, /*count=*/4, /*axis=*/1u)),
            "StridedSliceLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<SliceLayer>(
                {1, 4, 2, 3}, {x, MakeInts({1, 0, 3, 0}), MakeInts({1, /*to the end*/ -1, 2, 3})})),
            "StridedSliceLayer");
  EXPECT_EQ(Rephrase(Add<ReverseLayer>({x, MakeInts({-2, 0})})), "StridedSliceLayer");

  // A transpose of three axes becomes one of four.
  Tensor* const rows = AddInput({5, 2, 3});
  EXPECT_EQ(Rephrase(Make<TransposeLayer>({3, 5, 2}, {rows, MakeInts({2, 0, 1})})),
            "ReshapeLayer TransposeLayer ReshapeLayer");

  // A bilinear resize with half-pixel centres becomes one without them, and an average pool. If a
  // side becomes more than twice as long, its first pixel is repeated before, and a slice cuts off
  // what is too much.
  const auto resize = [&](const Dimensions& result, Tensor* image) {
    return Make<ResizeLayer>(result, {image}, ResizeMode::kBilinear, /*alignCorners=*/false,
                             /*halfPixelCenters=*/true);
  };
  EXPECT_EQ(Rephrase(resize({2, 8, 3, 3}, x)), "ResizeLayer AvgPool2DLayer");
  EXPECT_EQ(Rephrase(resize({2, 12, 24, 3}, x)),
            "ResizeLayer ResizeLayer StridedSliceLayer AvgPool2DLayer");

  // Means and maxima become pools, and sums become convolutions whose filters consist of ones. The
  // reduced axes must be neighbours for that: axes 0 and 2 aren't, so the last layer stays.
  EXPECT_EQ(Rephrase(Make<MeanLayer>({}, {x, MakeInts({0, 1, 2, 3})}, /*keepDims=*/false)),
            "ReshapeLayer AvgPool2DLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<SumLayer>({2, 1, 1, 3}, {x, MakeInts({1, -2})}, /*keepDims=*/true)),
            "ReshapeLayer DepthwiseConv2DLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<ReduceMaxLayer>({2, 1, 1, 3}, {x, MakeInts({2, 1})}, /*keepDims=*/true)),
            "ReshapeLayer MaxPool2DLayer ReshapeLayer");
  EXPECT_EQ(Rephrase(Make<ReduceMaxLayer>({1, 4, 1, 3}, {x, MakeInts({2, 0})}, /*keepDims=*/true)),
            "ReduceMaxLayer");

  // Long sums are made in two steps: the first convolution adds up windows of the rows, and the
  // second one adds up their sums. Windows are up to 25 long in a large tensor with several
  // channels, and else up to 65536.
  for (const Dimensions& large : {Dimensions{120, 50}, Dimensions{1 << 17, 1}}) {
    EXPECT_EQ(
        Rephrase(Make<SumLayer>({large[1]}, {AddInput(large), MakeInts({0})}, /*keepDims=*/false),
                 kSupportsReplacements, /*tolerance=*/1e-3f),
        "ReshapeLayer DepthwiseConv2DLayer DepthwiseConv2DLayer ReshapeLayer");
  }

  // If an image is a single pixel, its resize needs no average pool.
  EXPECT_EQ(Rephrase(resize({2, 5, 4, 3}, AddInput({2, 1, 1, 3}))), "ResizeLayer");

  // Layers behind the normalisation multiply by the factors and add the offsets of the channels.
  EXPECT_EQ(
      Rephrase(Add<InstanceNormLayer>({x, MakeFloats({3}), MakeFloats({3})}, /*epsilon=*/1e-3f)),
      "InstanceNormLayer ElementWiseMulLayer ElementWiseAddLayer");

  // A cast ignores scale and zero point, so it only equals a DequantizeLayer if they are 1 and 0.
  const Shape bytes(DataType::UInt8Asymmetric, {2, 3}, /*scale=*/1, /*zeroPoint=*/0);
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

  // Reshapes `x` to six axes.
  const auto blocks = [&] { return Make<ReshapeLayer>({2, 2, 2, 3, 2, 3}, {x}); };
  // Reshapes `x` to six axes, and brings them into another order.
  const auto transposed = [&] {
    return Make<TransposeLayer>({2, 3, 2, 3, 2, 2}, {blocks(), MakeInts({0, 5, 1, 3, 2, 4})});
  };

  // If a target supports six axes, the layer that replaces another one keeps them.
  EXPECT_EQ(Rephrase(Add<ReverseLayer>({blocks(), MakeInts({0})})),
            "ReshapeLayer StridedSliceLayer");

  // This order keeps the axes 0 and 1 together, and also 3 and 4. Merged, these six axes are four,
  // so that a single transpose is enough.
  EXPECT_EQ(
      Rephrase(Make<TransposeLayer>({3, 3, 2, 2, 2, 2}, {blocks(), MakeInts({5, 3, 4, 2, 0, 1})}),
               supportsFourAxes),
      "ReshapeLayer TransposeLayer ReshapeLayer");

  // Four layers with six axes, whose results the network reshapes to a single axis.
  Tensor* const joined =
      Make<ConcatLayer>({2, 3, 4, 3, 2, 2}, {transposed(), transposed()}, /*axis=*/2u);
  Tensor* const cut = Make<StridedSliceLayer>(
      {2, 1, 2, 2, 2, 3}, {blocks(), MakeInts({0, 1, 0, 0, 0, 0}), MakeInts({1, 1, 1, 2, 1, 1})});
  Tensor* const columns = Make<ReshapeLayer>({2, 1, 4, 6, 1, 3}, {x});
  // This transpose only moves an axis with the extent 1.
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
      Make<ConcatLayer>({4, 3, 2, 3, 2, 2}, {transposed(), transposed()}, /*axis=*/0u);
  AddOutput(Make<ReshapeLayer>({otherJoined->shape.GetNumElements()}, {otherJoined}));
  RunAndCompare(RephraseLayersPass(prefersFourAxes));
  DeadCodeEliminationPass().Run(graph);
  EXPECT_TRUE(hasAtMostFourAxes(graph));
}

// A nearest-neighbour resize by a whole number repeats pixels, with half-pixel centres and without.
// So it can be replaced by one without them, which more targets support.
TEST_F(RephraseLayersPassTest, AResizeByAWholeNumberNeedsNoHalfPixelCentres) {
  // Resizes `x`, and returns whether the resize still has half-pixel centres after the pass.
  const auto keepsCentres = [&](const Dimensions& result) {
    AddOutput(Make<ResizeLayer>(result, {x}, ResizeMode::kNearest, /*alignCorners=*/false,
                                /*halfPixelCenters=*/true));
    RunAndCompare(RephraseLayersPass(kSupportsReplacements));
    return graph.outputs.back()->GetInput(0)->GetProducer()->As<ResizeLayer>()->halfPixelCenters;
  };
  EXPECT_FALSE(keepsCentres({2, 8, 18, 3}));  // twice as high, three times as wide
  EXPECT_TRUE(keepsCentres({2, 8, 9, 3}));    // 1.5 times as wide
}

TEST_F(RephraseLayersPassTest, RequantizesByWayOfFloats) {
  const Shape bytes(DataType::Int8Asymmetric, {2, 8}, /*scale=*/0.5f, /*zeroPoint=*/-1);
  const Shape coarse(DataType::Int8Asymmetric, {2, 8}, /*scale=*/2, /*zeroPoint=*/3);
  EXPECT_EQ(Rephrase(Add<RequantizeLayer>(coarse, {AddInput(bytes)})),
            "DequantizeLayer QuantizeLayer");
}

// Computed weights are padded to the size that a FullyConnectedLayer with such weights needs. If no
// target supports one, an element-wise layer multiplies, and another layer adds up the products.
TEST_F(RephraseLayersPassTest, MultipliesByWeightsThatAreNotConstant) {
  const Shape bytes(DataType::Int8Asymmetric, {2, 8}, /*scale=*/0.5f, /*zeroPoint=*/-1);
  const Shape weights(DataType::Int8Asymmetric, {3, 8}, /*scale=*/0.25f, /*zeroPoint=*/5);
  const float biasScale = 0.125f;  // that of the input times that of the weights
  Tensor* const bias =
      context.CreateConstant<int32_t>({DataType::Int32Symmetric, {3}, biasScale}, {4, -9, 16});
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

  // The weights of <3 x 8> are padded to <16 x 32>, and the input of <2 x 8> to <2 x 32>. The slice
  // cuts off the additional results.
  EXPECT_EQ(Rephrase(multiply()),
            "ReshapeLayer PadLayer ReshapeLayer ReshapeLayer PadLayer ReshapeLayer "
            "FullyConnectedLayer SliceLayer");

  // A MeanLayer averages the products. Multiplied by their number, the means are the sums.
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

// By mistake, a model can state that the result of a fully connected layer consists of booleans. No
// other layers compute that, even if the weights are computed.
TEST_F(RephraseLayersPassTest, KeepsSumsThatAreSaidToBeBooleans) {
  Tensor *const rows = AddInput({16, 8}), *const bias = MakeFloats({16});
  AddOutput(Add<FullyConnectedLayer>({DataType::Boolean, {16, 16}}, {rows, rows, bias}));
  EXPECT_TRUE(RephraseLayersPass(kSupportsReplacements).Run(graph));
  EXPECT_EQ(Kinds(), "FullyConnectedLayer");
}

TEST_F(RephraseLayersPassTest, KeepsALayerThatIsSupportedOrWhoseReplacementIsNot) {
  const auto supportsAll = [](auto&&...) { return true; };
  const auto supportsNothing = [](auto&&...) { return false; };
  const auto split = [&] {
    return Cut<SplitLayer>({2, 4, 2, 3}, /*count=*/3, /*axis=*/2u, /*equalSize=*/true);
  };
  EXPECT_EQ(Rephrase(split(), supportsAll), "SplitLayer");
  EXPECT_EQ(Rephrase(split(), supportsNothing), "SplitLayer");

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
