#include "tests/support/LayerChanger.h"
#include "tests/support/ZunaLayers.h"
#include "tests/support/ZunaRun.h"

// Networks of a single layer on the simulated accelerator.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using qir::DataType;
using test::ZunaGraph;

constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                               DataType::Int8Asymmetric, DataType::Int8Symmetric,
                               DataType::Int16Symmetric};

// Adds a layer of class T with one operand, whose numbers lie between -1 and 1, or between 1 and 3
// if `isPositive`. The type of the result is for numbers between -range and range. `parameters` are
// those of the layer.
template <typename T, typename... Parameters>
qir::Tensor* Apply(ZunaGraph& g, float range, bool isPositive, Parameters... parameters) {
  const qir::Dimensions dims{1, 4, 6, 8};
  qir::Tensor* x = g.AddInput(dims);
  if (isPositive) {
    x = g.Add<qir::ElementWiseAddLayer>(
        g.Type(dims, 3), {x, g.MakeConstant(g.Type({1}, 3), [](size_t) { return 2; })});
  }
  return g.Add<T>(g.Type(dims, range), {x}, parameters...);
}

// Adds a layer of class T that reads an input with the extents {1, 4, 6, 8} and one with the
// extents `other`. The type of the result is for numbers between -range and range.
template <typename T>
qir::Tensor* Combine(ZunaGraph& g, const qir::Dimensions& other, float range = 1) {
  const qir::Dimensions dims{1, 4, 6, 8};
  return g.Add<T>(g.Type(dims, range), {g.AddInput(dims), g.AddInput(other)});
}

// Adds a layer that raises an input to the power of `exponent`.
qir::Tensor* Raise(ZunaGraph& g, float exponent) {
  const qir::Dimensions dims{1, 4, 6, 8};
  qir::Tensor* power = g.MakeConstant(g.Type({1}), [&](size_t) { return exponent; });
  return g.Add<qir::PowLayer>(g.Type(dims, 2), {g.AddInput(dims), power});
}

// Returns a convolution of which most weights are 0, so that its filter is worth compressing.
template <typename T>
qir::Tensor* ConvolveSparsely(ZunaGraph& g, const qir::Dimensions& filter,
                              const ZunaGraph::Window& window) {
  qir::Tensor* weights = g.MakeConstant(
      g.Type(filter), [](size_t i) { return i % 7 == 0 ? std::sin(i * 1.7f) : 0.0f; });
  return g.Convolve<T>(g.AddInput({1, 9, 8, 24}), weights,
                       g.MakeBias(g.context.CreateTensor(g.Type({1})), weights, 24), window,
                       /*range=*/9);
}

// Layers that aren't in the table of ZunaLayers.h.
const test::ZunaLayer kOthers[] = {
    // Functions of one operand. The arguments of Apply are the graph, `range`, `isPositive`, and
    // the parameters of the layer.
    {"Abs", [](auto& g) { return Apply<qir::AbsLayer>(g, 1, false); }},
    {"Clip",
     [](auto& g) { return Apply<qir::ClipLayer>(g, 1, false, /*ceiling=*/0.3f, /*floor=*/-0.5f); }},
    {"Elu", [](auto& g) { return Apply<qir::EluLayer>(g, 1, false, /*alpha=*/0.7f); }},
    {"Exp", [](auto& g) { return Apply<qir::ExpLayer>(g, 3, false); }},
    {"Neg", [](auto& g) { return Apply<qir::NegLayer>(g, 1, false); }},
    {"Recip", [](auto& g) { return Apply<qir::RecipLayer>(g, 1, true); }},
    {"RSqrt", [](auto& g) { return Apply<qir::RSqrtLayer>(g, 1, true); }},
    {"Sqrt", [](auto& g) { return Apply<qir::SqrtLayer>(g, 2, true); }},
    {"ReLU", [](auto& g) { return Apply<qir::ReLULayer>(g, 1, false); }},
    {"ReLU1", [](auto& g) { return Apply<qir::ReLU1Layer>(g, 1, true); }},
    {"ReLU6", [](auto& g) { return Apply<qir::ReLU6Layer>(g, 3, true); }},
    {"Sigmoid", [](auto& g) { return Apply<qir::SigmoidLayer>(g, 1, false); }},
    {"Tanh", [](auto& g) { return Apply<qir::TanhLayer>(g, 1, false); }},

    // Functions of two operands
    {"Min", [](auto& g) { return Combine<qir::ElementWiseMinLayer>(g, {1, 4, 6, 8}); }},
    {"Mul", [](auto& g) { return Combine<qir::ElementWiseMulLayer>(g, {1, 4, 6, 8}); }},
    {"RSub", [](auto& g) { return Combine<qir::ElementWiseRSubLayer>(g, {1, 4, 6, 8}, 2); }},
    {"ChannelWiseAdd", [](auto& g) { return Combine<qir::ChannelWiseAddLayer>(g, {8}, 2); }},
    {"Pow 0", [](auto& g) { return Raise(g, 0); }},
    {"Pow 1, in other steps", [](auto& g) { return Raise(g, 1); }},
    {"Cast to numbers with a sign",
     [](auto& g) -> qir::Tensor* {
       if (g.type != DataType::UInt8Asymmetric) return nullptr;
       const qir::Dimensions dims{1, 4, 6, 8};
       return g.template Add<qir::CastLayer>({DataType::Int8Symmetric, dims, 0.5f},
                                             {g.AddInput({g.type, dims, 1.0f / 64})});
     }},

    {"MinPool2D",
     [](auto& g) {
       return g.template Pool<qir::MinPool2DLayer>(g.AddInput({1, 9, 8, 16}), {3, 3, {2, 2}});
     }},
    {"MinPool3D",
     [](auto& g) {
       return g.template Add<qir::MinPool3DLayer>(g.Type({1, 2, 4, 4, 3}),
                                                  {g.AddInput({1, 4, 8, 8, 3})}, NNSize3D{2, 2, 2},
                                                  NNSize3D{2, 2, 2}, NNPadding3D{});
     }},

    {"CropAndResize of two boxes",
     [](auto& g) {
       qir::Tensor* boxes = g.context.template CreateConstant<float>(
           {DataType::Float32, {2, 4}},
           std::vector<float>{0, 0, 1, 1, 0.1f, 0.2f, 0.7f, 0.9f});  // y, x, y, x
       return g.template Add<qir::CropAndResizeLayer>(
           g.Type({2, 5, 6, 16}), {g.AddInput({1, 9, 11, 16}), boxes, g.MakeInts({0, 0})}, 0.0f,
           qir::ResizeMode::kBilinear);
     }},
    {"Conv2D, dilated as far as it is padded",
     [](auto& g) {
       return g.template Convolve<qir::Conv2DLayer>(g.AddInput({1, 13, 12, 16}), 16,
                                                    {3, 3, /*stride=*/{1, 1},
                                                     /*padding=*/{20, 20, 20, 20},
                                                     /*dilation=*/{10, 10}});
     }},
    {"Conv2D, mostly zeros",
     [](auto& g) { return ConvolveSparsely<qir::Conv2DLayer>(g, {24, 3, 3, 24}, {}); }},
    {"DepthwiseConv2D, mostly zeros",
     [](auto& g) { return ConvolveSparsely<qir::DepthwiseConv2DLayer>(g, {1, 3, 3, 24}, {}); }},
};

class LayersTest : public ZunaPhoneTest {};

// Runs each layer with each type that the accelerator supports for it, and compares the results
// with those of the plain kernels. Then compiles the layer again with one of `kSettings`, in turn,
// which mustn't change its results.
TEST_P(LayersTest, GiveTheResultsOfPlainKernels) {
  const std::vector<std::string> kSettings[] = {
      {"test", "--opt=0"},      {"test", "--opt=1"},  {"test", "--opt=3"},
      {"test", "--num-zuna=2"}, {"test", "--opt-bw"}, {"test", "--num-zuna=4", "--opt=3"}};
  uint32_t count = 0;
  std::vector<test::ZunaLayer> layers(std::begin(test::kLayers), std::end(test::kLayers));
  layers.insert(layers.end(), std::begin(kOthers), std::end(kOthers));
  for (const test::ZunaLayer& layer : layers) {
    for (const DataType type : kTypes) {
      SCOPED_TRACE(fmt::format("{}, {}", layer.name, type));
      // Returns a new network with the layer, or nullptr if the layer can't have this type.
      const auto make = [&] {
        auto graph = std::make_unique<ZunaGraph>(type, target);
        qir::Tensor* result = layer.add(*graph);
        if (result) graph->AddOutput(result);
        return result ? std::move(graph) : nullptr;
      };
      const auto graph = make();
      if (!graph || !IsTaken(*graph)) continue;

      // Results may be `layer.steps` steps off. For 16-bit integers, 64 steps count as one, since
      // some functions of them are computed in half precision, which is less exact.
      const Results results = CompileAndRun(*graph);
      const float unit = type == DataType::Int16Symmetric ? 64 : 1.01f;
      EXPECT_LE(Compare(results), layer.steps * unit);

      const auto& setting = kSettings[count++ % std::size(kSettings)];
      EXPECT_EQ(CompileAndRun(*make(), setting).computed, results.computed) << setting.back();
    }
  }
  // If the compiler refused many layers, hardly anything would have been compared.
  EXPECT_GT(count, 470u);
}

// Makes a random change to each layer, for instance to its extents or parameters. Each changed
// layer that the backend says it supports must also compile, run, and give the results of the plain
// kernels. The environment variable QUIREN_RANDOM_LAYERS says how many changes are tried for each
// layer.
TEST_P(LayersTest, RunWhenTheyAreSupported) {
  const char* given = std::getenv("QUIREN_RANDOM_LAYERS");
  const uint32_t seeds = given ? std::atoi(given) : 4;
  uint32_t count = 0;
  for (uint32_t i = 0; i < seeds * std::size(test::kLayers); ++i) {
    const test::ZunaLayer& layer = test::kLayers[i % std::size(test::kLayers)];
    test::LayerChanger changer(i);
    ZunaGraph graph(kTypes[changer.Pick(std::size(kTypes))], target);
    qir::Tensor* result = layer.add(graph);
    if (!result) continue;
    graph.AddOutput(result);
    changer.Change(graph);

    // Skip layers that have become invalid or unsupported, or too large for the plain kernels.
    if (!graph.graph.Verify() || !IsTaken(graph)) continue;
    ++count;
    if (llvm::any_of(graph.graph, test::IsTooLarge)) continue;

    SCOPED_TRACE(fmt::format("{}: {}\n{}", i, layer.name, graph.Print()));
    // Results may be 16 steps off, since some are sums of hundreds of numbers in half precision.
    // The test above explains the unit for 16-bit integers.
    const float unit = graph.type == DataType::Int16Symmetric ? 64 : 1.01f;
    EXPECT_LE(RunAndCompare(graph), 16 * unit);
  }
  // More than a quarter of the changes must have led to a valid and supported layer.
  EXPECT_GT(count, seeds * std::size(test::kLayers) / 4);
}

INSTANTIATE_TEST_SUITE_P(Generation, LayersTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
