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

// Runs all passes. Each layer that they ask about fits the accelerator; `asked` counts the
// questions.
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

// Returns a line for each layer: "Conv2DLayer UInt8-Asymmetric<1 x 112 x 112 x 32>".
std::string List(const Graph& graph) {
  std::ostringstream text;
  for (const Layer& layer : graph) {
    if (layer.Is<OutputLayer>()) continue;
    text << layer.GetKindName() << " " << layer.GetOutput()->shape.type
         << layer.GetOutput()->shape.dims() << "\n";
  }
  return text.str();
}

TEST(Pipeline, GivesTheExpectedLayersOfMobileNet) {
  test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
  AddMobileNetV1(graph);
  ASSERT_TRUE(RunPipeline(graph));
  test::ExpectText(List(graph.graph), QUIREN_TEST_DATA "/MobileNet.txt");
}

// Runs all passes over each layer that ZUNA 3.0 takes. The results must stay the same but for
// rounding, and all layers must have a conversion then.
TEST(Pipeline, KeepsTheResultsOfEveryLayer) {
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

// A ReLU can't convert from half precision to integers. A depthwise convolution does that behind
// it.
TEST(Pipeline, ConvertsTheTypeBehindALayerThatCannot) {
  test::ZunaGraph graph(DataType::Int16Symmetric, kTarget);
  Tensor* x = graph.AddInput({DataType::Float16, {1, 4, 4, 8}});
  graph.AddOutput(graph.Add<ReLULayer>(graph.Type({1, 4, 4, 8}), {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "ReLULayer DepthwiseConv2DLayer");
}

// The window of each convolution covers its whole image, so that the result has a single pixel.
TEST(Pipeline, ConvolutionsOfTheWholeImageBecomeFullyConnectedLayers) {
  const auto run = [](const Dimensions& image, uint32_t window) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
    graph.AddOutput(graph.Convolve<Conv2DLayer>(graph.AddInput(image), 16, {window, window}));
    EXPECT_TRUE(RunPipeline(graph));
    return graph.Kinds();
  };
  EXPECT_THAT(run({1, 1, 1, 1000}, 1), testing::HasSubstr("FullyConnectedLayer"));
  EXPECT_THAT(run({1, 7, 7, 32}, 7), testing::HasSubstr("FullyConnectedLayer"));
  EXPECT_EQ(run({3, 1, 1, 1000}, 1), "Conv2DLayer");
  EXPECT_EQ(run({1, 7, 7, 24}, 7), "Conv2DLayer");
}

// The engine can't multiply products by a factor above 1. The first square has one, and is rescaled
// by a layer of its own.
TEST(Pipeline, RescalesProductsThatAreTooLargeForTheEngine) {
  test::ZunaGraph graph(DataType::Int8Symmetric, kTarget);
  Tensor* x = graph.AddInput({graph.type, {1, 4, 4, 8}, 0.1f});
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, 0.005f}, {x}));
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, 0.05f}, {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "SquareLayer SquareLayer RequantizeLayer");
}

// The network has ten equal convolutions.
TEST(Pipeline, AsksOnlyOnceWhetherEqualLayersFit) {
  int asked = 0;
  test::ZunaGraph graph(DataType::Float16, kTarget);
  Tensor* x = graph.AddInput({1, 8, 8, 16});
  for (int i = 0; i < 10; ++i) {
    x = graph.Add<ReLULayer>({graph.Convolve<Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}})});
  }
  graph.AddOutput(x);
  ASSERT_TRUE(RunPipeline(graph, &asked));
  EXPECT_EQ(asked, 1);  // the passes don't ask about a ReLU
}

// Two resizes are parts of larger ones. They are equal but for the position where they begin.
TEST(LayerFit, DistinguishesPartsOfAResizeByTheirPosition) {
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
