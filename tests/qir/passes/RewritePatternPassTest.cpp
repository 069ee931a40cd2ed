#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

// A SupportQuery that allows the pass to make all replacements.
bool AllowAll(llvm::ArrayRef<const Layer*>, const Graph&) { return true; }

class RewritePatternPassTest : public test::GraphTest {
 protected:
  // The layers that Normalize adds.
  static constexpr char kUnchanged[] =
      "MeanLayer ElementWiseSubLayer ElementWiseMulLayer MeanLayer ElementWiseAddLayer RSqrtLayer "
      "ElementWiseMulLayer";

  // How a normalisation is computed. It is the one that the pass looks for if all members have
  // their default values.
  struct Variant {
    std::vector<int32_t> axes = {-1};
    bool isReversed = false;    // subtracts the input from its mean
    bool isSquared = true;      // the variance is the mean of the squared differences
    Tensor* epsilon = nullptr;  // what is added to the variance, by default 1e-6
  };

  static Shape WithoutAxes(const Shape& shape, const std::vector<int32_t>& axes) {
    Shape result = shape;
    for (int32_t axis : axes) result[axis < 0 ? axis + shape.GetRank() : axis] = 1;
    return result;
  }
  Tensor* Mean(Tensor* y, const std::vector<int32_t>& axes) {
    return Add<MeanLayer>(WithoutAxes(y->shape, axes), {y, MakeInts(axes)}, /*keepDims=*/true);
  }
  // Computes means of five elements, or as many as `window` covers, by a pooling: over an image
  // with one channel that is as wide as the window.
  Tensor* PooledMean(Tensor* y, NNSize window = {5, 1}) {
    const uint32_t height = y->shape.GetNumElements() / window.width;
    Tensor* image = Add<ReshapeLayer>({y->shape.type, {1, height, window.width, 1}}, {y});
    return Add<AvgPool2DLayer>(WithoutAxes(y->shape, {-1}), {image}, NNSize{window},
                               NNSize{1, window.height}, NNPadding{});
  }
  Tensor* Epsilon(float value) {
    return context.CreateConstant<float>({DataType::Float32, {1}}, value);
  }

  // Subtracts the mean of `y`, and divides by the square root of the variance.
  Tensor* Normalize(Tensor* y, const Variant& variant) {
    Tensor* mean = Mean(y, variant.axes);
    Tensor* difference = variant.isReversed ? Add<ElementWiseSubLayer>(y->shape, {mean, y})
                                            : Add<ElementWiseSubLayer>(y->shape, {y, mean});
    Tensor* square = Add<ElementWiseMulLayer>({difference, variant.isSquared ? difference : y});
    Tensor* variance = Mean(square, variant.axes);
    Tensor* epsilon = variant.epsilon ? variant.epsilon : Epsilon(1e-6f);
    Tensor* root = Add<RSqrtLayer>({Add<ElementWiseAddLayer>({variance, epsilon})});
    return Add<ElementWiseMulLayer>({difference, root});
  }

  Tensor* x = AddInput({1, 3, 1, 5});
};

TEST_F(RewritePatternPassTest, FindsALayerNormalisation) {
  AddOutput(Normalize(x, {}));
  // Axis 3 is the last one, as is -1, the default.
  AddOutput(Normalize(x, {.axes = {3}, .epsilon = Epsilon(1)}));
  RunAndCompare(RewritePatternPass(AllowAll), /*tolerance=*/1e-4f);
  EXPECT_EQ(Kinds(), "LayerNormLayer LayerNormLayer");
}

// 1 / sqrt(v) is either a division or an RSqrtLayer.
TEST_F(RewritePatternPassTest, FindsALayerNormalisationWhoseMeansArePoolings) {
  for (bool divides : {false, true}) {
    Tensor* difference = Add<ElementWiseSubLayer>({x, PooledMean(x)});
    Tensor* variance = PooledMean(Add<SquareLayer>({difference}));
    Tensor* sum = Add<ElementWiseAddLayer>({variance, Epsilon(1e-6f)});
    Tensor* root = divides
                       ? Add<ElementWiseDivLayer>(sum->shape, {Epsilon(1), Add<SqrtLayer>({sum})})
                       : Add<RSqrtLayer>({sum});
    AddOutput(Add<ElementWiseMulLayer>(x->shape, {root, difference}));
  }
  RunAndCompare(RewritePatternPass(AllowAll), /*tolerance=*/1e-4f);
  EXPECT_EQ(Kinds(), "LayerNormLayer LayerNormLayer");
}

// In half precision, 1e-12 becomes the smallest number that isn't 0. The layer that replaces the
// others then needs no epsilon, which the vision DSP couldn't add.
TEST_F(RewritePatternPassTest, ATinyEpsilonDoesntCountInHalfPrecision) {
  AddOutput(Normalize(x, {.epsilon = Epsilon(1e-12f)}));
  ConvertFloat32ToFloat16Pass().Run(graph);
  RewritePatternPass(AllowAll).Run(graph);
  ASSERT_EQ(Kinds(), "LayerNormLayer");
  EXPECT_EQ(GetEpsilon(*graph.front().As<LayerNormLayer>()), 0);
}

// Each variant differs from a layer normalisation in one respect.
TEST_F(RewritePatternPassTest, KeepsLayersThatComputeSomethingElse) {
  const Variant variants[] = {
      {.axes = {1}},     // not the last axis
      {.axes = {1, 3}},  // another axis besides the last one
      {.isReversed = true},
      {.isSquared = false},
      {.epsilon = Epsilon(-1)},
      {.epsilon = MakeFloats({1, 3, 1, 1})},  // three numbers instead of one
  };
  for (const Variant& variant : variants) {
    Normalize(x, variant);
    RewritePatternPass(AllowAll).Run(graph);
    EXPECT_EQ(Kinds(), kUnchanged);
    graph.Clear();
  }

  // Quantised data.
  Normalize(AddInput({DataType::Int8Asymmetric, {1, 3, 1, 5}, 0.1f, 0}), {});
  RewritePatternPass(AllowAll).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);
  graph.Clear();

  // No target supports the new layer.
  Normalize(x, {});
  RewritePatternPass([](auto&&...) { return false; }).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);

  // The mean is also an output, so it must still be computed.
  AddOutput(graph.front().GetOutput());
  RewritePatternPass(AllowAll).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);
}

// Each case differs from a layer normalisation in one way: in what the mean is subtracted from, in
// the number that is divided by the root, or in the elements that a mean covers.
TEST_F(RewritePatternPassTest, KeepsPoolingsThatComputeSomethingElse) {
  const std::tuple<Tensor*, float, NNSize> cases[] = {
      {AddInput(x->shape), 1, {5, 1}},
      {x, 2, {5, 1}},
      {x, 1, {1, 4}},  // three means of four elements each: three of 15 are missing
  };
  for (const auto& [minuend, numerator, window] : cases) {
    Tensor* difference = Add<ElementWiseSubLayer>({minuend, PooledMean(x, window)});
    Tensor* variance = PooledMean(Add<SquareLayer>({difference}));
    Tensor* root = Add<SqrtLayer>({Add<ElementWiseAddLayer>({variance, Epsilon(1e-6f)})});
    Tensor* factor = Add<ElementWiseDivLayer>(root->shape, {Epsilon(numerator), root});
    AddOutput(Add<ElementWiseMulLayer>(x->shape, {factor, difference}));
  }
  const std::string before = Print();
  RewritePatternPass(AllowAll).Run(graph);
  EXPECT_EQ(Print(), before);
}

// The tanh of the logarithm of x is 1 - 2 / (x * x + 1).
TEST_F(RewritePatternPassTest, ReplacesTheTanhOfALogarithm) {
  // The curve bends below 2, so one case has inputs up to 2, and the other one up to 1000. The
  // square of 1000 is infinite in half precision, and the result must be 1 nevertheless.
  for (const float highest : {2, 1000}) {
    AddOutput(Add<TanhLayer>({Add<LogLayer>({AddInput({DataType::Float16, {4, 8}})})}));
    RunAndCompare(RewritePatternPass(AllowAll), /*tolerance=*/2e-3f, /*low=*/0.01f,
                  /*high=*/highest);
    EXPECT_EQ(Kinds(),
              "ElementWiseMulLayer ElementWiseAddLayer ElementWiseDivLayer ElementWiseSubLayer");
    graph.Clear();
    graph.outputs.clear();
  }
}

}  // namespace
}  // namespace quiren::qir
