#include <gmock/gmock.h>

#include "compiler/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/graphite/CostModelV1.h"
#include "tests/support/TestTarget.h"
#include "tests/support/TiledLatency.h"
#include "tests/support/ZunaNetworks.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
struct Zuna20 : test::TestTarget {
  using TestTarget::TestTarget;
  std::unique_ptr<graphite::CostModel> MakeCostModel() const override {
    return std::make_unique<V1_X::CostModel>(GetKind(), options, options.l1Bandwidth);
  }
};

TEST(CostModelV1Test, TilesKeepResultsOnTheChip) {
  test::ZunaGraph network(qir::DataType::UInt8Asymmetric, TargetId::ZUNA_2_0);
  AddSevenConvolutions(network);
  const std::vector<std::string> arguments = {"test", "--gno=NDF", "--l1-size-kb=2048"};
  CompilerOptions options(*GlobalOptions().Parse(arguments));
  options.targets = {TargetId::ZUNA_2_0};
  V1_X::CostModel model(TargetId::ZUNA_2_0, options, options.l1Bandwidth);
  EXPECT_NEAR(test::GetLatency(network, model, {1, 1, 1, 1}) * 1e-6, 22.66, 0.005);
  EXPECT_NEAR(test::GetLatency(network, model, {1, 2, 4, 1}) * 1e-6, 18.93, 0.005);

  // That is what the planner chooses: two rows of four.
  test::TestTargets targets;
  targets.Add<Zuna20>(TargetId::ZUNA_2_0);
  ASSERT_TRUE(graphite::GNOPass(options).Run(network.graph));
  std::vector<std::pair<uint32_t, uint32_t>> joined;
  for (const qir::Layer& layer : network.graph) {
    const auto* concat = layer.As<qir::ConcatLayer>();
    if (concat) joined.emplace_back(concat->axis, layer.GetNumInputs());
  }
  EXPECT_THAT(joined, testing::ElementsAre(std::pair(2, 4), std::pair(2, 4), std::pair(1, 2)));
}

}  // namespace
}  // namespace quiren::zuna
