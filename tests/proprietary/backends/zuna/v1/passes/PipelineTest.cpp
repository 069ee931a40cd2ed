
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "tests/support/CommandText.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna::V1_X {
namespace {

using namespace qir;  // NOLINT: a list of its layers
using compiler::TargetId;

// Returns the commands that the whole pipeline makes of a network.
std::string GetCommands(test::ZunaGraph& graph) {
  PassPipeline pipeline = MakeQirPipeline(graph.target, graph.options);
  const PassRunResult result = PassManager::Run(pipeline, graph.graph);
  if (!result.ok) return "failed";
  return test::ToText(FindCompletedPass<ci::LowerQirToCommandInfoPass>(result.completed)->commands);
}

// MobileNet.txt shows them.
TEST(Pipeline, MakesTheCommandsOfAMobileNet) {
  std::string text;
  for (const auto target : {TargetId::ZUNA_1_5, TargetId::ZUNA_2_0}) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, target);
    AddMobileNetV1(graph);
    text += fmt::format("# {}\n{}", compiler::TargetId::KindName(target), GetCommands(graph));
  }
  test::ExpectText(text, QUIREN_TEST_DATA "/MobileNet.txt");
}

// Puts layers that can run in one command into composites. Returns the kinds that come out.
std::string Fuse(test::ZunaGraph& graph) {
  BaselineOperationFusionPass({graph.target, graph.options, {}}).Run(graph.graph);
  EXPECT_TRUE(graph.graph.Verify());
  return graph.Kinds();
}

// Layers run in one command as long as each result has a single use.
TEST(OperationFusion, JoinsLayersWhoseResultIsReadOnce) {
  const auto convolve = [](test::ZunaGraph& graph) {
    return graph.Convolve<Conv2DLayer>(graph.AddInput({1, 8, 8, 16}), 16, {1, 1});
  };
  {  // The product reads the result of the convolution twice.
    test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_1_7);
    Tensor* x = convolve(graph);
    graph.AddOutput(graph.Add<ElementWiseMulLayer>({x, x}));
    EXPECT_EQ(Fuse(graph), "Conv2DLayer ElementWiseMulLayer");
  }
  {  // The result of the ReLU is also an output.
    test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    Tensor* x = graph.Add<ReLULayer>({convolve(graph)});
    graph.AddOutput(graph.Add<AbsLayer>({x}));
    graph.AddOutput(x);
    EXPECT_EQ(Fuse(graph), "CompositeLayer AbsLayer");
  }
}

// A LoadLayer copies a part of a tensor. Two in a row become one, which begins at the sum of their
// offsets.
TEST(LoadFusion, AddsUpTheOffsetsOfTwoCopies) {
  test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  Tensor* x = graph.AddInput({1, 8, 8, 16});
  Tensor* part = graph.Add<LoadLayer>(graph.Type({1, 6, 8, 16}), {x}, NNTesseract{0, 2, 0, 0},
                                      NNMultiplier{}, false);
  graph.AddOutput(graph.Add<LoadLayer>(graph.Type({1, 3, 4, 16}), {part}, NNTesseract{0, 1, 4, 0},
                                       NNMultiplier{}, false));
  LoadFusionPass().Run(graph.graph);
  EXPECT_EQ(graph.Kinds(), "LoadLayer");
  EXPECT_EQ(graph.graph.front().As<LoadLayer>()->offset, (NNTesseract{0, 3, 4, 0}));
  EXPECT_EQ(graph.graph.front().GetInput(0), x);
}

// The result is an output of the network, and a pool reads it. These need different distances of
// pixels in memory, so a reshape that only copies comes between them.
TEST(PitchBridging, CopiesAnOutputThatAPoolReads) {
  test::ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  Tensor* x =
      graph.Add<DepthToSpaceLayer>(graph.Type({1, 16, 16, 4}), {graph.AddInput({1, 8, 8, 16})}, 2);
  graph.AddOutput(x);
  graph.AddOutput(graph.Pool<MaxPool2DLayer>(x, {2, 2}));
  InsertPitchBridgingLayersPass({graph.target, graph.options, {}}).Run(graph.graph);
  EXPECT_EQ(graph.Kinds(), "DepthToSpaceLayer ReshapeLayer MaxPool2DLayer");
}

}  // namespace
}  // namespace quiren::zuna::V1_X
