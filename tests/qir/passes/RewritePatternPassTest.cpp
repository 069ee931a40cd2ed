#include "qir/LayerQueries.h"
#include "qir/passes/Passes.h"
#include "tests/support/GraphTest.h"

namespace quiren::qir {
namespace {

bool TakeAll(llvm::ArrayRef<const Layer*>, const Graph&) { return true; }

class RewritePatternPassTest : public test::GraphTest {
 protected:
  static constexpr char kUnchanged[] =
      "MeanLayer ElementWiseSubLayer ElementWiseMulLayer MeanLayer ElementWiseAddLayer RSqrtLayer "
      "ElementWiseMulLayer";

  // What the spelling of one normalisation may get wrong.
  struct Spelling {
    std::vector<int32_t> axes = {-1};
    bool isReversed = false;  // the mean less x
    bool isSquared = true;
    Tensor* epsilon = nullptr;
  };

  static Shape WithoutAxes(const Shape& shape, const std::vector<int32_t>& axes) {
    Shape result = shape;
    for (int32_t axis : axes) result[axis < 0 ? axis + shape.GetRank() : axis] = 1;
    return result;
  }
  Tensor* Mean(Tensor* y, const std::vector<int32_t>& axes) {
    return Add<MeanLayer>(WithoutAxes(y->shape, axes), {y, MakeInts(axes)}, true);
  }
  // The mean of every five elements, or of as many as another window covers. The picture has one
  // channel, and is as wide as the window.
  Tensor* PooledMean(Tensor* y, NNSize window = {5, 1}) {
    const uint32_t height = y->shape.GetNumElements() / window.width;
    Tensor* picture = Add<ReshapeLayer>({y->shape.type, {1, height, window.width, 1}}, {y});
    return Add<AvgPool2DLayer>(WithoutAxes(y->shape, {-1}), {picture}, NNSize{window},
                               NNSize{1, window.height}, NNPadding{});
  }
  Tensor* Epsilon(float value) {
    return context.CreateConstant<float>({DataType::Float32, {1}}, value);
  }

  Tensor* Normalize(Tensor* y, const Spelling& spelling) {
    Tensor* mean = Mean(y, spelling.axes);
    Tensor* d = spelling.isReversed ? Add<ElementWiseSubLayer>(y->shape, {mean, y})
                                    : Add<ElementWiseSubLayer>(y->shape, {y, mean});
    Tensor* square = Add<ElementWiseMulLayer>({d, spelling.isSquared ? d : y});
    Tensor* variance = Mean(square, spelling.axes);
    Tensor* epsilon = spelling.epsilon ? spelling.epsilon : Epsilon(1e-6f);
    Tensor* root = Add<RSqrtLayer>({Add<ElementWiseAddLayer>({variance, epsilon})});
    return Add<ElementWiseMulLayer>({d, root});
  }

  Tensor* x = AddInput({1, 3, 1, 5});
};

TEST_F(RewritePatternPassTest, FindsLayerNorm) {
  AddOutput(Normalize(x, {}));
  AddOutput(Normalize(x, {.axes = {3}, .epsilon = Epsilon(1)}));
  RunAndCompare(RewritePatternPass(TakeAll), 1e-4f);
  EXPECT_EQ(Kinds(), "LayerNormLayer LayerNormLayer");
}

TEST_F(RewritePatternPassTest, FindsLayerNormMadeOfPools) {
  for (bool divides : {false, true}) {
    Tensor* d = Add<ElementWiseSubLayer>({x, PooledMean(x)});
    Tensor* variance = PooledMean(Add<SquareLayer>({d}));
    Tensor* sum = Add<ElementWiseAddLayer>({variance, Epsilon(1e-6f)});
    Tensor* root = divides
                       ? Add<ElementWiseDivLayer>(sum->shape, {Epsilon(1), Add<SqrtLayer>({sum})})
                       : Add<RSqrtLayer>({sum});
    AddOutput(Add<ElementWiseMulLayer>(x->shape, {root, d}));
  }
  RunAndCompare(RewritePatternPass(TakeAll), 1e-4f);
  EXPECT_EQ(Kinds(), "LayerNormLayer LayerNormLayer");
}

// The vision processor adds nothing to a variance.
TEST_F(RewritePatternPassTest, ATinyEpsilonIsNoneInHalves) {
  AddOutput(Normalize(x, {.epsilon = Epsilon(1e-12f)}));
  ConvertFloat32ToFloat16Pass().Run(graph);
  RewritePatternPass(TakeAll).Run(graph);
  ASSERT_EQ(Kinds(), "LayerNormLayer");
  EXPECT_EQ(GetEpsilon(*graph.front().As<LayerNormLayer>()), 0);
}

TEST_F(RewritePatternPassTest, LeavesEverythingElse) {
  const Spelling spellings[] = {
      {.axes = {1}},        {.axes = {1, 3}},         {.isReversed = true},
      {.isSquared = false}, {.epsilon = Epsilon(-1)}, {.epsilon = MakeFloats({1, 3, 1, 1})},
  };
  for (const Spelling& spelling : spellings) {
    Normalize(x, spelling);
    RewritePatternPass(TakeAll).Run(graph);
    EXPECT_EQ(Kinds(), kUnchanged);
    graph.Clear();
  }

  Normalize(AddInput({DataType::Int8Asymmetric, {1, 3, 1, 5}, 0.1f, 0}), {});
  RewritePatternPass(TakeAll).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);
  graph.Clear();

  Normalize(x, {});
  RewritePatternPass([](auto&&...) { return false; }).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);
  AddOutput(graph.front().GetOutput());  // somebody wants the mean
  RewritePatternPass(TakeAll).Run(graph);
  EXPECT_EQ(Kinds(), kUnchanged);
}

TEST_F(RewritePatternPassTest, LeavesOtherDifferencesQuotientsAndMeans) {
  const std::tuple<Tensor*, float, NNSize> cases[] = {
      {AddInput(x->shape), 1, {5, 1}},
      {x, 2, {5, 1}},
      {x, 1, {1, 4}},  // three means of four elements each: the last three are left out
  };
  for (const auto& [minuend, numerator, window] : cases) {
    Tensor* d = Add<ElementWiseSubLayer>({minuend, PooledMean(x, window)});
    Tensor* variance = PooledMean(Add<SquareLayer>({d}));
    Tensor* root = Add<SqrtLayer>({Add<ElementWiseAddLayer>({variance, Epsilon(1e-6f)})});
    Tensor* factor = Add<ElementWiseDivLayer>(root->shape, {Epsilon(numerator), root});
    AddOutput(Add<ElementWiseMulLayer>(x->shape, {factor, d}));
  }
  const std::string before = Print();
  RewritePatternPass(TakeAll).Run(graph);
  EXPECT_EQ(Print(), before);
}

TEST_F(RewritePatternPassTest, SpellsTanhOfLogWithoutEither) {
  // The curve bends below 2, and the square of 1000 is beyond Float16.
  for (const float highest : {2, 1000}) {
    AddOutput(Add<TanhLayer>({Add<LogLayer>({AddInput({DataType::Float16, {4, 8}})})}));
    RunAndCompare(RewritePatternPass(TakeAll), 2e-3f, 0.01f, highest);
    EXPECT_EQ(Kinds(),
              "ElementWiseMulLayer ElementWiseAddLayer ElementWiseDivLayer ElementWiseSubLayer");
    graph.Clear();
    graph.outputs.clear();
  }
}

}  // namespace
}  // namespace quiren::qir
