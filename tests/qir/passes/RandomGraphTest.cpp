// Runs passes one after another over random graphs, which must compute the same numbers after each.
// This finds combinations of layers that no other test has.

#include "qir/Validation.h"
#include "qir/passes/Passes.h"
#include "tests/support/DerivedExtents.h"
#include "tests/support/RandomGraph.h"

namespace quiren::qir {
namespace {

// Answers to questions that passes ask. kOnlyReplacements says that a target supports all layers
// that could replace others, but none as they are.
constexpr auto kAlways = [](auto&&...) { return true; };
constexpr auto kNever = [](auto&&...) { return false; };
constexpr auto kOnlyReplacements = [](auto replaced, auto&&) { return !replaced.empty(); };

// Returns the seeds of the graphs. QUIREN_RANDOM_GRAPHS says how many there are, QUIREN_FIRST which
// one is the first.
auto GetSeeds() {
  const auto read = [](const char* name, uint32_t otherwise) -> uint32_t {
    const char* given = std::getenv(name);
    return given ? std::atoi(given) : otherwise;
  };
  const uint32_t first = read("QUIREN_FIRST", 0);
  return testing::Range(first, first + read("QUIREN_RANDOM_GRAPHS", 1500));
}

class RandomGraphTest : public test::RandomGraph, public testing::WithParamInterface<uint32_t> {
 protected:
  explicit RandomGraphTest(uint32_t seed = GetParam()) : RandomGraph(seed) {}
};

// Runs the passes of every compilation.
TEST_P(RandomGraphTest, PassesKeepTheNumbers) {
  for (int i = 0; i < 12; ++i) AddLayers();
  ASSERT_NO_FATAL_FAILURE(AddOutputs());
  // Runs a pass, and shows the graph before and after it if the numbers differ by more than
  // `tolerance`. A few passes need one, since they replace layers by others that round floats
  // differently.
  const auto run = [&]<typename T>(T pass, float tolerance = 0) {
    SCOPED_TRACE(util::GetClassName<T>());
    const std::string before = Print();
    RunAndCompare(std::move(pass), tolerance);
    EXPECT_TRUE(graph.Verify());
    test::ExpectDerivedExtents(graph);
    if (HasFailure()) GTEST_FAIL() << before << "became\n" << Print();
  };
  // All new layers must be valid. One in four is refused at random, as by targets.
  const auto isSupported = [this](auto&&, const Graph& candidate) {
    for (const Layer& layer : candidate) EXPECT_TRUE(ValidateLayer(layer)) << GetLayerLabel(layer);
    return Pick(4) != 0;
  };
  ASSERT_NO_FATAL_FAILURE(run(LinearizeGraphPass()));
  ASSERT_NO_FATAL_FAILURE(run(SimplifyGraphPass(isSupported)));
  ASSERT_NO_FATAL_FAILURE(run(RephraseLayersPass(isSupported), 1e-3f));
  ASSERT_NO_FATAL_FAILURE(run(DeadCodeEliminationPass()));
  ASSERT_NO_FATAL_FAILURE(run(MergePadIntoUsersPass(isSupported)));
  ASSERT_NO_FATAL_FAILURE(run(ConstantReductionPass()));
  ASSERT_NO_FATAL_FAILURE(run(RewritePatternPass(isSupported), 1e-4f));
  ASSERT_NO_FATAL_FAILURE(run(SinkMemoryOpPass(isSupported)));
  ASSERT_NO_FATAL_FAILURE(run(SimplifyGraphPass()));
  ASSERT_NO_FATAL_FAILURE(run(ConvertAsymInt8ToAsymUInt8Pass()));
  ASSERT_NO_FATAL_FAILURE(run(PostponeConversionsPass()));
  ASSERT_NO_FATAL_FAILURE(run(NormalizeShapePass()));
}

INSTANTIATE_TEST_SUITE_P(Graphs, RandomGraphTest, GetSeeds());

// Graphs in which each quantised tensor has another range, and cuts off numbers beyond. Passes must
// keep these limits: tools that quantise a network leave out a ReLU if the type cuts off the same.
class RandomRangesTest : public RandomGraphTest {
 protected:
  // There are no normalisations, since these could turn a difference of half a step into a large
  // one.
  explicit RandomRangesTest(uint32_t seed = GetParam()) : RandomGraphTest(seed) {
    normalises_ = false;
  }

  void AddGraph() {
    for (int i = 0; i < 12; ++i) AddQuantisedLayer();
    AddOutputs();
  }

  // Returns a random 8-bit type with a scale from 1/32 to 1/16. Up to three quarters of its numbers
  // are negative.
  Shape PickBytes(const Dimensions& dims) override {
    const float scale = (2 + Pick(3)) * 0x1p-6f;
    const int32_t zeroPoint = Pick(4) * 64;
    return Pick(2) ? Shape(DataType::UInt8Asymmetric, dims, scale, zeroPoint)
                   : Shape(DataType::Int8Asymmetric, dims, scale, zeroPoint - 128);
  }

  // Adds layers of a random kind, which read a random tensor. If it is quantised, most of their
  // results have ranges of their own. Otherwise, adds layers as RandomGraph does.
  void AddQuantisedLayer() {
    Tensor* x = PickTensor();
    if (!x->shape.IsQuantized()) return AddLayers();
    Shape result = PickBytes(x->shape);
    if (Pick(9) == 0) return Keep(Add<CastLayer>(result, {x}));

    // From here on, `result` has the same type as `x`, and only a range of its own.
    while (result.type != x->shape.type) result = PickBytes(x->shape);
    switch (Pick(10)) {
      case 0:
        return Keep(Add<ReLULayer>(result, {x}));
      case 1:
        return Keep(Add<ReLU1Layer>(result, {x}));
      case 2:
        return Keep(Add<NegLayer>(result, {x}));
      case 3:
        return Keep(Add<AbsLayer>(result, {x}));
      case 4:
        return Keep(Add<ElementWiseMinLayer>(result, {x, Add<RequantizeLayer>(result, {x})}));
      case 5:
        return x->shape.GetRank() == 4 ? AddPointwiseConvolution(x) : void();
      case 6:  // to another type and back
        return Keep(Add<RequantizeLayer>(x->shape, {Add<RequantizeLayer>(result, {x})}));
      case 7:  // a pooling of single pixels only converts them
        return x->shape.GetRank() == 4
                   ? Keep(Add<MaxPool2DLayer>(result, {x}, NNSize{1, 1}, NNSize{1, 1}, NNPadding{}))
                   : void();
      case 8:
        return x->shape.GetRank() == 4 ? AddResize(x) : void();
      default:
        return Keep(Add<RequantizeLayer>(result, {x}));
    }
  }

  // Adds a resize that makes height and width 0.5, 1, 1.5, 2, 2.5 or 3 times as long.
  void AddResize(Tensor* x) {
    Shape result = x->shape;
    for (uint32_t axis : {1, 2}) result[axis] = (result[axis] * (1 + Pick(6)) + 1) / 2;
    Keep(Add<ResizeLayer>(result, {x}, ResizeMode::kBilinear, /*alignCorners=*/false,
                          /*halfPixelCenters=*/true));
  }

  // Adds a 1 x 1 convolution with random weights. One in four adds a row of padding above the
  // image.
  void AddPointwiseConvolution(Tensor* x) {
    const uint32_t channels = x->shape.Back(), filters = 2 + 4 * Pick(2);
    std::vector<int8_t> weights(filters * channels);
    for (int8_t& weight : weights) weight = Pick(256);
    const Shape filter(DataType::Int8Symmetric, {filters, 1, 1, channels}, 0x1p-7f);
    const Shape bias(DataType::Int32Symmetric, {filters}, x->shape.GetScale() * filter.GetScale());
    const uint32_t rowsAbove = Pick(4) == 0;
    Dimensions result = x->shape;
    result[1] += rowsAbove;
    result[3] = filters;
    Keep(Add<Conv2DLayer>(PickBytes(result),
                          {x, context.CreateConstant<int8_t>(filter, weights),
                           context.CreateFilledConstant(bias, 100)},
                          /*stride=*/NNSize{1, 1}, NNPadding{.top = rowsAbove},
                          /*dilationRate=*/NNSize{1, 1}));
  }
};

// Returns a function that creates a pass of class T.
template <typename T, typename... Arguments>
std::function<std::unique_ptr<Pass>()> MakeFactory(Arguments... arguments) {
  return [=] {
    PassPipeline pipeline;
    pipeline.Add<T>(arguments...);
    return std::move(pipeline.passes.front());
  };
}

// The passes that the tests below run.
const std::function<std::unique_ptr<Pass>()> kPasses[] = {
    MakeFactory<LinearizeGraphPass>(),
    MakeFactory<DeadCodeEliminationPass>(),
    MakeFactory<MergePadIntoUsersPass>(),
    MakeFactory<ConstantReductionPass>(),
    MakeFactory<SinkMemoryOpPass>(),
    MakeFactory<ConvertAsymInt8ToAsymUInt8Pass>(),
    MakeFactory<MergeRequantizeIntoEwePass>(),
    MakeFactory<MergeQuantizationRelatedOpsIntoConvPass>(compiler::TargetId::ZUNA_3_0,
                                                         OutputStage{kAlways, kNever}),
    MakeFactory<LegalizeWeightPass>(),
    MakeFactory<NormalizeShapePass>(),
    MakeFactory<ReshapeHeightAndWidthPass>(kNever),
    MakeFactory<PostponeConversionsPass>(),
    MakeFactory<SimplifyGraphPass>(),
    MakeFactory<RephraseLayersPass>(kOnlyReplacements),
};

// Quantised types also limit numbers to their range, and the network may rely on that. So after
// each pass, the graph must cut off the same numbers as before.
TEST_P(RandomRangesTest, PassesKeepTheRangesOfTypes) {
  ASSERT_NO_FATAL_FAILURE(AddGraph());
  // The inputs lie between -9 and 9. None of the types from PickBytes holds all of these numbers,
  // since its range is at most 16 wide.
  const auto compute = [&] { return test::GraphRunner::RunWithinRanges(graph, -9, 9); };
  const auto expected = compute();

  for (int i = 0; i < 12; ++i) {
    const auto pass = kPasses[Pick(std::size(kPasses))]();
    const std::string before = Print();
    ASSERT_TRUE(pass->Run(graph));
    const auto computed = compute();
    for (size_t j = 0; j < expected.size(); ++j) {
      // A type may take the place of another one whose range is larger by up to half a step.
      EXPECT_THAT(computed[j], testing::Pointwise(testing::FloatNear(0.1f), expected[j]));
    }
    if (HasFailure()) GTEST_FAIL() << pass->name << ":\n" << before << "became\n" << Print();
  }
}

INSTANTIATE_TEST_SUITE_P(Graphs, RandomRangesTest, GetSeeds());

// PassesKeepTheRangesOfTypes only tests a pass if it changes some of the graphs. So for each pass,
// this test makes such graphs until the pass changes one.
TEST(RandomGraphs, HaveLayersForEveryPassToChange) {
  struct Graph : RandomRangesTest {
    explicit Graph(uint32_t seed) : RandomRangesTest(seed) { AddGraph(); }
    void TestBody() override {}  // must exist, but never runs
    bool IsChangedBy(Pass& pass) {
      const std::string before = Print();
      return pass.Run(graph) && Print() != before;
    }
  };
  constexpr uint32_t kMostGraphs = 500;
  for (const auto& makePass : kPasses) {
    const auto pass = makePass();
    uint32_t seed = 0;
    while (seed < kMostGraphs && !Graph(seed).IsChangedBy(*pass)) ++seed;
    EXPECT_LT(seed, kMostGraphs)
        << pass->name << " changes no graph: add the layers that it looks for to RandomGraph.h";
  }
}

}  // namespace
}  // namespace quiren::qir
