#include <sstream>

#include "proprietary/backends/zuna/v3/legalization/Pipeline.h"
#include "qir/passes/Pass.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaConversion.h"
#include "tests/support/ZunaNetworks.h"
#include "tests/support/ZunaSupport.h"

namespace quiren::zuna::V3_0 {
namespace {

using namespace qir;  // NOLINT: a list of its layers

constexpr auto kTarget = compiler::TargetId::ZUNA_3_0;

// Runs all passes. Everything fits, and `asked` counts the trials.
bool RunPipeline(test::ZunaGraph& graph, int* asked = nullptr) {
  FitCache answers;
  const LayerFit fit(
      [&](const Layer&) {
        if (asked) ++*asked;
        return "";
      },
      answers);
  PassPipeline pipeline = MakeQirPipeline(graph.options, fit);
  return PassManager::Run(pipeline, graph.graph).ok;
}

// "Conv2DLayer UInt8-Asymmetric<1 x 112 x 112 x 32>"
std::string List(const Graph& graph) {
  std::ostringstream text;
  for (const Layer& layer : graph) {
    if (layer.Is<OutputLayer>()) continue;
    text << layer.GetKindName() << " " << layer.GetOutput()->shape.type
         << layer.GetOutput()->shape.dims() << "\n";
  }
  return text.str();
}

TEST(Pipeline, MobileNet) {
  test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
  AddMobileNetV1(graph);
  ASSERT_TRUE(RunPipeline(graph));
  test::ExpectText(List(graph.graph), QUIREN_TEST_DATA "/MobileNet.txt");
}

// Every layer that is taken, behind all passes: still the same numbers, and only layers that have a
// conversion.
TEST(Pipeline, EveryLayer) {
  for (const test::ZunaLayer& row : test::kLayers) {
    for (const DataType type : {DataType::Float16, DataType::UInt8Asymmetric,
                                DataType::Int8Asymmetric, DataType::Int16Symmetric}) {
      test::ZunaGraph graph(type, kTarget);
      Tensor* result = row.add(graph);
      if (!result) continue;
      graph.AddOutput(result);
      if (llvm::is_contained(test::CheckZunaSupport(graph)->GetVerdicts(), false)) continue;
      SCOPED_TRACE(row.name + graph.Print());
      const auto before = test::GraphRunner::Run(graph.graph);
      ASSERT_TRUE(RunPipeline(graph));
      ASSERT_TRUE(graph.graph.Verify());
      for (const Layer& layer : graph.graph) {
        EXPECT_TRUE(test::HasZunaFlows(layer)) << layer.GetKindName();
      }
      graph.ExpectNumbers(before, 2 * row.steps);
    }
  }
}

// Layers that change the type of the elements end as conversions that there are.
TEST(Pipeline, ReLUFromHalvesToIntegers) {
  test::ZunaGraph graph(DataType::Int16Symmetric, kTarget);
  Tensor* x = graph.AddInput({DataType::Float16, {1, 4, 4, 8}});
  graph.AddOutput(graph.Add<ReLULayer>(graph.Type({1, 4, 4, 8}), {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "ReLULayer DepthwiseConv2DLayer");
}

TEST(Pipeline, FullWindows) {
  const auto run = [](const Dimensions& picture, uint32_t window) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
    graph.AddOutput(graph.Convolve<Conv2DLayer>(graph.AddInput(picture), 16, {window, window}));
    EXPECT_TRUE(RunPipeline(graph));
    return graph.Kinds();
  };
  EXPECT_THAT(run({1, 1, 1, 1000}, 1), testing::HasSubstr("FullyConnectedLayer"));
  EXPECT_THAT(run({1, 7, 7, 32}, 7), testing::HasSubstr("FullyConnectedLayer"));
  EXPECT_EQ(run({3, 1, 1, 1000}, 1), "Conv2DLayer");
  EXPECT_EQ(run({1, 7, 7, 24}, 7), "Conv2DLayer");
}

// The stage holds no factor of 1 or more for products.
TEST(Pipeline, ProductsThatAreTooLarge) {
  test::ZunaGraph graph(DataType::Int8Symmetric, kTarget);
  Tensor* x = graph.AddInput({graph.type, {1, 4, 4, 8}, 0.1f});
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, 0.005f}, {x}));
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, 0.05f}, {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "SquareLayer SquareLayer RequantizeLayer");
}

// The same block ten times.
TEST(Pipeline, AsksOnceForEachKindOfLayer) {
  int asked = 0;
  test::ZunaGraph graph(DataType::Float16, kTarget);
  Tensor* x = graph.AddInput({1, 8, 8, 16});
  for (int i = 0; i < 10; ++i) {
    x = graph.Add<ReLULayer>({graph.Convolve<Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}})});
  }
  graph.AddOutput(x);
  ASSERT_TRUE(RunPipeline(graph, &asked));
  EXPECT_EQ(asked, 1);  // rewrites ask for convolutions alone
}

// Two parts of a picture that are as large as each other, but lie elsewhere in the whole.
TEST(LayerFit, KnowsPartsByTheirPlaces) {
  test::ZunaGraph graph(DataType::Float16, kTarget);
  const auto describe = [&](double start) {
    Layer* resize = graph
                        .Add<ResizeLayer>(graph.Type({1, 8, 8, 4}), {graph.AddInput({1, 4, 4, 4})},
                                          ResizeMode::kBilinear, false, false)
                        ->GetProducer();
    const auto* place = graph.context.CreateAnnotation(start);
    resize->annotations.Set(graph.context.InternString(kResizeParameter),
                            graph.context.CreateAnnotation(llvm::ArrayRef(place)));
    return DescribeForFit(*resize);
  };
  EXPECT_EQ(describe(0.25), describe(0.25));
  EXPECT_NE(describe(0.25), describe(0.5));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
