
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "tests/support/CommandText.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna::V1_X {
namespace {

using namespace qir;  // NOLINT: a list of its layers
using compiler::TargetId;

// Returns the commands that the whole pipeline makes of a network, one a line.
std::string GetCommands(test::ZunaGraph& graph) {
  PassPipeline pipeline = MakeQirPipeline(graph.target, graph.options);
  const PassRunResult result = PassManager::Run(pipeline, graph.graph);
  if (!result.ok) return "failed";
  return test::ToText(FindCompletedPass<ci::LowerQirToCommandInfoPass>(result.completed)->commands);
}

// MobileNet.txt has the expected commands, with the layers that each one computes.
TEST(Pipeline, MakesTheCommandsOfAMobileNet) {
  std::string text;
  for (const auto target : {TargetId::ZUNA_1_5, TargetId::ZUNA_2_0}) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, target);
    AddMobileNetV1(graph);
    text += fmt::format("# {}\n{}", compiler::TargetId::KindName(target), GetCommands(graph));
  }
  test::ExpectText(text, QUIREN_TEST_DATA "/MobileNet.txt");
}

// Lets BaselineOperationFusionPass replace layers that can run in one command by a CompositeLayer.
// Returns the kinds of all layers that the graph has then.
std::string Fuse(test::ZunaGraph& graph) {
  BaselineOperationFusionPass({graph.target, graph.options, {}}).Run(graph.graph);
  EXPECT_TRUE(graph.graph.Verify());
  return graph.Kinds();
}

// A command can compute several layers in a row. The result of each layer but the last must have a
// single use: the next layer.
TEST(OperationFusion, JoinsOnlyLayersWhoseResultIsReadOnce) {
  const auto convolve = [](test::ZunaGraph& graph) {
    return graph.Convolve<Conv2DLayer>(graph.AddInput({1, 8, 8, 16}), 16, {1, 1});
  };
  {  // The product reads the result of the convolution twice, so both stay apart.
    test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_1_7);
    Tensor* x = convolve(graph);
    graph.AddOutput(graph.Add<ElementWiseMulLayer>({x, x}));
    EXPECT_EQ(Fuse(graph), "Conv2DLayer ElementWiseMulLayer");
  }
  {  // The ReLU joins the convolution. Its result is also an output, so the Abs layer stays apart.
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
  // The offsets have a number for the batch, the rows, the columns and the channels.
  Tensor* part = graph.Add<LoadLayer>(graph.Type({1, 6, 8, 16}), {x}, NNTesseract{0, 2, 0, 0},
                                      NNMultiplier{}, /*volatility=*/false);
  graph.AddOutput(graph.Add<LoadLayer>(graph.Type({1, 3, 4, 16}), {part}, NNTesseract{0, 1, 4, 0},
                                       NNMultiplier{}, /*volatility=*/false));
  LoadFusionPass().Run(graph.graph);
  EXPECT_EQ(graph.Kinds(), "LoadLayer");
  EXPECT_EQ(graph.graph.front().As<LoadLayer>()->offset, (NNTesseract{0, 3, 4, 0}));
  EXPECT_EQ(graph.graph.front().GetInput(0), x);
}

// A DepthToSpaceLayer can only write an image of up to 4 channels with certain gaps between the
// pixels in memory. The pool that reads the image may need other gaps. So the pass inserts a
// reshape between them, which keeps the shape and only copies.
TEST(PitchBridging, CopiesAnOutputThatAPoolReads) {
  test::ZunaGraph graph(DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  Tensor* x =
      graph.Add<DepthToSpaceLayer>(graph.Type({1, 16, 16, 4}), {graph.AddInput({1, 8, 8, 16})},
                                   /*blockSize=*/2);
  graph.AddOutput(x);
  graph.AddOutput(graph.Pool<MaxPool2DLayer>(x, {2, 2}));
  InsertPitchBridgingLayersPass({graph.target, graph.options, {}}).Run(graph.graph);
  EXPECT_EQ(graph.Kinds(), "DepthToSpaceLayer ReshapeLayer MaxPool2DLayer");
}

}  // namespace
}  // namespace quiren::zuna::V1_X
