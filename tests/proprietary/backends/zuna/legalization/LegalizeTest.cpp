#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using test::ZunaGraph;

TEST(Legalize, SquaresNeedANewGeneration) {
  for (const auto& [target, kinds] : {std::pair(TargetId::ZUNA_1_7, "ElementWiseMulLayer"),
                                      {TargetId::ZUNA_2_0, "SquareLayer"}}) {
    ZunaGraph graph(DataType::UInt8Asymmetric, target);
    graph.AddOutput(graph.Add<qir::SquareLayer>({graph.AddInput(graph.Type({1, 4, 4, 8}))}));
    graph.LegalizeAndCompare();
    EXPECT_EQ(graph.Kinds(), kinds);
  }
}

TEST(Legalize, WhatHasNoCommandIsRefused) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  graph.AddOutput(graph.Add<qir::RoundLayer>({graph.AddInput(graph.Type({1, 4, 4, 8}))}));
  EXPECT_FALSE(graph.Legalize());
}

}  // namespace
}  // namespace quiren::zuna
