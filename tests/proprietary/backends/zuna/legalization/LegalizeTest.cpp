#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using test::ZunaGraph;

// Only ZUNA 2.0 and later versions have a command for squares. Earlier ones compute x * x.
TEST(Legalize, SquaresBecomeProductsBeforeZuna20) {
  for (const auto& [target, kinds] : {std::pair(TargetId::ZUNA_1_7, "ElementWiseMulLayer"),
                                      {TargetId::ZUNA_2_0, "SquareLayer"}}) {
    ZunaGraph graph(DataType::UInt8Asymmetric, target);
    graph.AddOutput(graph.Add<qir::SquareLayer>({graph.AddInput(graph.Type({1, 4, 4, 8}))}));
    graph.LegalizeAndCompare();
    EXPECT_EQ(graph.Kinds(), kinds);
  }
}

// Normalisations add up squares. The square of 1,500 is too large for half precision, which ends at
// 65,504, so the layers that replace a normalisation must scale such numbers down first.
TEST(Legalize, NormalisesTinyAndLargeNumbers) {
  const qir::Dimensions dims{2, 6, 6, 8};
  for (const float range : {0.01f, 1500.0f}) {
    ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
    // The inputs of a test lie between -1 and 1. Multiply them to get numbers up to `range`.
    qir::Tensor* x = graph.Add<qir::ElementWiseMulLayer>(
        {graph.AddInput(dims), graph.MakeConstant(graph.Type({1}), [&](size_t) { return range; })});
    qir::Tensor *scale = graph.MakeConstant({8}), *offset = graph.MakeConstant({8});
    graph.AddOutput(graph.Add<qir::InstanceNormLayer>({x, scale, offset}, /*epsilon=*/1e-5f));
    graph.AddOutput(graph.Add<qir::LayerNormLayer>({x, scale, offset}, /*beginNormAxis=*/-1,
                                                   /*beginParamsAxis=*/-1));
    graph.LegalizeAndCompare(/*steps=*/4);
  }
}

// ZUNA has no command for a RoundLayer, and the compiler doesn't replace it by other layers.
TEST(Legalize, RefusesLayersWithoutCommandOrRewrite) {
  ZunaGraph graph(DataType::Float16, TargetId::ZUNA_2_0);
  graph.AddOutput(graph.Add<qir::RoundLayer>({graph.AddInput(graph.Type({1, 4, 4, 8}))}));
  EXPECT_FALSE(graph.Legalize());
}

}  // namespace
}  // namespace quiren::zuna
