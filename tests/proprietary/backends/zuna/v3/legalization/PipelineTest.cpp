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

// Runs all passes that prepare a graph for ZUNA 3.0, and returns whether they succeed. Some passes
// ask whether a layer fits the accelerator. Here the answer is always yes. `*asked` counts the
// questions that aren't answered from `answers`.
bool RunPipeline(test::ZunaGraph& graph, int* asked = nullptr) {
  FitCache answers;
  const LayerFit fit(
      [&](const Layer&) {
        if (asked) ++*asked;
        return "";  // no reason why the layer wouldn't fit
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

// The expected file lists the layers of a MobileNet after all passes. For instance, the convolution
// at its end has become a fully connected layer.
TEST(Pipeline, GivesTheExpectedLayersOfMobileNet) {
  test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
  AddMobileNetV1(graph);
  ASSERT_TRUE(RunPipeline(graph));
  test::ExpectText(List(graph.graph), QUIREN_TEST_DATA "/MobileNet.txt");
}

// Runs all passes over each example of a layer that ZUNA 3.0 supports, with each type of elements.
// The layers that come out must compute the same as before, but for rounding, and the compiler must
// be able to convert them to operations of ZUNA's engines.
TEST(Pipeline, KeepsTheResultsOfEveryLayer) {
  for (const test::ZunaLayer& row : test::kLayers) {
    for (const DataType type : {DataType::Float16, DataType::UInt8Asymmetric,
                                DataType::Int8Asymmetric, DataType::Int16Symmetric}) {
      test::ZunaGraph graph(type, kTarget);
      Tensor* result = row.add(graph);
      if (!result) continue;  // there is no such layer for this type
      graph.AddOutput(result);
      if (llvm::is_contained(test::CheckZunaSupport(graph)->GetVerdicts(), false)) continue;

      SCOPED_TRACE(row.name + graph.Print());
      const auto before = test::GraphRunner::Run(graph.graph);
      ASSERT_TRUE(RunPipeline(graph));
      ASSERT_TRUE(graph.graph.Verify());
      for (const Layer& layer : graph.graph) {
        EXPECT_TRUE(test::HasZunaFlows(layer)) << layer.GetKindName();
      }
      graph.ExpectNumbers(before, /*steps=*/2 * row.steps);  // how far results may be off
    }
  }
}

// The ReLU has an input in half precision and a 16-bit integer result. It can't convert its result
// to integers by itself, so a depthwise convolution is added behind it, which does that.
TEST(Pipeline, ConvertsTheTypeBehindALayerThatCannot) {
  test::ZunaGraph graph(DataType::Int16Symmetric, kTarget);
  Tensor* x = graph.AddInput({DataType::Float16, {1, 4, 4, 8}});
  graph.AddOutput(graph.Add<ReLULayer>(graph.Type({1, 4, 4, 8}), {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "ReLULayer DepthwiseConv2DLayer");
}

// The window of each convolution covers its whole image, so that the result has a single pixel.
// A fully connected layer can compute the same if the input is one row of numbers without gaps.
TEST(Pipeline, ConvolutionsOfTheWholeImageBecomeFullyConnectedLayers) {
  // Returns the layers that a convolution with 16 output channels becomes.
  const auto getLayers = [](const Dimensions& image, uint32_t window) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, kTarget);
    graph.AddOutput(graph.Convolve<Conv2DLayer>(graph.AddInput(image), 16, {window, window}));
    EXPECT_TRUE(RunPipeline(graph));
    return graph.Kinds();
  };

  EXPECT_THAT(getLayers({1, 1, 1, 1000}, /*window=*/1), testing::HasSubstr("FullyConnectedLayer"));
  EXPECT_THAT(getLayers({1, 7, 7, 32}, /*window=*/7), testing::HasSubstr("FullyConnectedLayer"));
  // Stays a convolution, because it has three images.
  EXPECT_EQ(getLayers({3, 1, 1, 1000}, /*window=*/1), "Conv2DLayer");
  // Stays a convolution, because there are gaps between pixels: in memory, a pixel of 24 channels
  // takes the room of 32.
  EXPECT_EQ(getLayers({1, 7, 7, 24}, /*window=*/7), "Conv2DLayer");
}

// The engine brings each product to the scale of the result, but can't multiply it by a factor
// above 1 for that. The products have the scale 0.1 * 0.1 = 0.01. So the first square has the
// factor 0.01 / 0.005 = 2, and another layer must rescale its result. The second one has the factor
// 0.2.
TEST(Pipeline, RescalesProductsThatAreTooLargeForTheEngine) {
  test::ZunaGraph graph(DataType::Int8Symmetric, kTarget);
  Tensor* x = graph.AddInput({graph.type, {1, 4, 4, 8}, /*scale=*/0.1f});
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, /*scale=*/0.005f}, {x}));
  graph.AddOutput(graph.Add<SquareLayer>({graph.type, {1, 4, 4, 8}, /*scale=*/0.05f}, {x}));
  ASSERT_TRUE(RunPipeline(graph));
  EXPECT_EQ(graph.Kinds(), "SquareLayer SquareLayer RequantizeLayer");
}

// The network has ten convolutions with the same parameters and extents. Whether such a layer fits
// the accelerator takes long to find out, so the answer for the first one is used for all.
TEST(Pipeline, AsksOnlyOnceWhetherEqualLayersFit) {
  int asked = 0;
  test::ZunaGraph graph(DataType::Float16, kTarget);
  Tensor* x = graph.AddInput({1, 8, 8, 16});
  for (int i = 0; i < 10; ++i) {
    // A window of 3 x 3 pixels, with a padding of 1, keeps the extents of the image.
    x = graph.Add<ReLULayer>({graph.Convolve<Conv2DLayer>(x, 16, {3, 3, {1, 1}, {1, 1, 1, 1}})});
  }
  graph.AddOutput(x);
  ASSERT_TRUE(RunPipeline(graph, &asked));
  EXPECT_EQ(asked, 1);  // the passes don't ask about a ReLU
}

// DescribeForFit returns a key, under which it is remembered whether a layer fits the accelerator.
// So layers that can have different answers need different keys. These resizes compute a part of a
// larger image, and only differ in the position where this part begins.
TEST(LayerFit, DistinguishesPartsOfAResizeByTheirPosition) {
  test::ZunaGraph graph(DataType::Float16, kTarget);
  // Returns the key of a resize that begins at `start`.
  const auto describe = [&](double start) {
    Layer* resize = graph
                        .Add<ResizeLayer>(graph.Type({1, 8, 8, 4}), {graph.AddInput({1, 4, 4, 4})},
                                          ResizeMode::kBilinear, /*alignCorners=*/false,
                                          /*halfPixelCenters=*/false)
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
