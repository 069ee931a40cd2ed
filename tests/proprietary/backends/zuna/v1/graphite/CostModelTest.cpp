#include <gmock/gmock.h>

#include "compiler/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "tests/support/TestTarget.h"
#include "tests/support/TiledLatency.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;

// A target that takes every layer, with the cost model of ZUNA 2.0.
struct Zuna20 : test::TestTarget {
  using TestTarget::TestTarget;
  std::unique_ptr<graphite::CostModel> MakeCostModel() const override {
    return std::make_unique<V1_X::CostModel>(GetKind(), options, options.l1Bandwidth);
  }
};

// Seven convolutions in a row, each with a ReLU, are faster in tiles, since the results of a tile
// stay on the chip. The cost model must estimate that, and the planner must choose such tiles.
TEST(CostModelV1Test, TilesAreCheaperWhenTheirResultsStayOnTheChip) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSevenConvolutions(network);  // of an image with 360 x 640 pixels
  const std::vector<std::string> arguments = {"test", "--gno=NDF", "--l1-size-kb=2048"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {TargetId::ZUNA_2_0};

  // Whole results are too large for the 2 MB on the chip, so they go through ordinary memory. Each
  // layer takes as long as its multiplications or its transfers, whichever is slower. That is
  // 13.7 ms for the convolutions and 8.9 ms for the ReLUs. In tiles, the ReLUs take about half as
  // long, and the convolutions a little longer than before, since their tiles overlap.
  V1_X::CostModel model(TargetId::ZUNA_2_0, options, options.l1Bandwidth);
  // The number of tiles along the batch, the height, the width and the channels.
  constexpr graphite::Grid kWhole{1, 1, 1, 1}, kTwoRowsOfFourTiles{1, 2, 4, 1};
  constexpr double kMilliseconds = 1e-6;  // in a nanosecond
  EXPECT_NEAR(test::GetLatency(network, model, kWhole) * kMilliseconds, 22.66, 0.005);
  EXPECT_NEAR(test::GetLatency(network, model, kTwoRowsOfFourTiles) * kMilliseconds, 18.93, 0.005);

  // The planner chooses two rows of four tiles, too. This shows in the layers that join the tiles
  // again: each row of four is joined along the width, then both rows along the height.
  test::TestTargets targets;
  targets.Add<Zuna20>(TargetId::ZUNA_2_0);
  ASSERT_TRUE(graphite::GNOPass(options).Run(network.graph));
  std::vector<std::pair<uint32_t, uint32_t>> joined;  // the axis, and the number of parts
  for (const qir::Layer& layer : network.graph) {
    const auto* concat = layer.As<qir::ConcatLayer>();
    if (concat) joined.emplace_back(concat->axis, layer.GetNumInputs());
  }
  constexpr auto H = qir::Dimensions::H, W = qir::Dimensions::W;
  EXPECT_THAT(joined, testing::ElementsAre(std::pair(W, 4), std::pair(W, 4), std::pair(H, 2)));
}

}  // namespace
}  // namespace quiren::zuna
