
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/passes/Pipeline.h"
#include "tests/support/CommandText.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna::V1_X {
namespace {

using namespace qir;  // NOLINT: a list of its layers
using compiler::TargetId;

std::string GetCommands(test::ZunaGraph& graph) {
  PassPipeline pipeline = MakeQirPipeline(graph.target, graph.options);
  const PassRunResult result = PassManager::Run(pipeline, graph.graph);
  if (!result.ok) return "failed";
  return test::ToText(FindCompletedPass<ci::LowerQirToCommandInfoPass>(result.completed)->commands);
}

TEST(Pipeline, CommandsOfMobileNet) {
  std::string text;
  for (const auto target : {TargetId::ZUNA_1_5, TargetId::ZUNA_2_0}) {
    test::ZunaGraph graph(DataType::UInt8Asymmetric, target);
    AddMobileNetV1(graph);
    text += fmt::format("# {}\n{}", compiler::TargetId::KindName(target), GetCommands(graph));
  }
  test::ExpectText(text, QUIREN_TEST_DATA "/MobileNet.txt");
}

std::string Fuse(test::ZunaGraph& graph) {
  BaselineOperationFusionPass({graph.target, graph.options, {}}).Run(graph.graph);
  EXPECT_TRUE(graph.graph.Verify());
  return graph.Kinds();
}

TEST(OperationFusion, WhatAChainAloneUses) {
  const auto convolve = [](test::ZunaGraph& graph) {
    return graph.Convolve<Conv2DLayer>(graph.AddInput({1, 8, 8, 16}), 16, {1, 1});
  };
  {
    test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_1_7);
    Tensor* x = convolve(graph);
    graph.AddOutput(graph.Add<ElementWiseMulLayer>({x, x}));
    EXPECT_EQ(Fuse(graph), "Conv2DLayer ElementWiseMulLayer");
  }
  {
    test::ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    Tensor* x = graph.Add<ReLULayer>({convolve(graph)});
    graph.AddOutput(graph.Add<AbsLayer>({x}));
    graph.AddOutput(x);
    EXPECT_EQ(Fuse(graph), "CompositeLayer AbsLayer");
  }
}

TEST(LoadFusion, OffsetsAddUp) {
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

// A pool reads what is also an output: no layout suits both.
TEST(PitchBridging, OutputsThatOthersRead) {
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
