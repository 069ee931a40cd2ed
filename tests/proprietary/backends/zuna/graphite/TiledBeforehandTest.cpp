#include "compiler/graphite/GNOPass.h"
#include "tests/support/RandomPlans.h"
#include "tests/support/SeparateConversions.h"
#include "tests/support/TiledNetworks.h"

namespace quiren::zuna {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

// The planner for ZUNA 3.0 cuts networks into tiles before the compiler chooses targets. The older
// generations must be able to run these tiles, too. Tiled networks must give the numbers of plain
// ones.
class TiledBeforehandTest : public test::TiledNetworksTest {
 protected:
  // Cuts `count` random networks into tiles, as the compiler's `arguments` say, and runs them.
  // Expects the same results as without tiles. Images have up to `side` rows and columns, or few
  // when it is 0.
  void RunInTiles(uint32_t count, uint32_t side, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {target};
    const auto backend = TargetRegistry::Get().CreateTarget(options, target);
    const std::vector<std::string> cores = {"test",
                                            fmt::format("--num-zuna={}", options.zunaCores)};
    CompareWithPlainNetworks(count, side, [&](Network& network, uint32_t seed) {
      const size_t layers = network.graph.size();
      std::mt19937 random(seed);
      compiler::graphite::GNOPass pass(options,
                                       [&](auto, const qir::Graph& tiles) {
                                         return llvm::all_of(backend->GetSupportedOperations(tiles),
                                                             [](bool is) { return is; });
                                       },
                                       {.config = test::DrawPlan(network.graph, random)});
      EXPECT_TRUE(pass.Run(network.graph));
      NoteTiles(network.graph, layers);
      return Compile(network, cores).runtime;
    });
  }

 private:
  test::SeparateConversions separateConversions_;  // plain networks would round less often
};

// With "--gno=Config", the planner carries out the random plan that RunInTiles has drawn.
TEST_P(TiledBeforehandTest, NetworksRunInTilesOfAnySize) {
  RunInTiles(/*count=*/100, /*side=*/0, {"--gno=Config"});
}

class TiledOnZuna30Test : public TiledBeforehandTest {};

TEST_P(TiledOnZuna30Test, NetworksRunInTilesOfAnySize) {
  RunInTiles(/*count=*/100, /*side=*/0, {"--gno=Config"});
  RunInTiles(/*count=*/100, /*side=*/0, {"--gno=Config", "--num-zuna=2"});
}

// An agent is one of the planner's strategies. NDF cuts runs of layers along height and width, SMP
// makes a tile for each core, and BMP makes one for each image of a batch.
TEST_P(TiledOnZuna30Test, NetworksRunAsEachAgentPlansThem) {
  for (const char* agents : {"NDF", "SMP", "BMP", "SMP,NDF,BMP"}) {
    SCOPED_TRACE(agents);
    for (const char* cores : {"--num-zuna=1", "--num-zuna=2"}) {
      // With one core, SMP has nothing to plan.
      if (agents == std::string("SMP") && cores == std::string("--num-zuna=1")) continue;
      RunInTiles(/*count=*/20, /*side=*/60,
                 {std::string("--gno=") + agents, "--l1-size-kb=48", cores});
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, TiledBeforehandTest, kPhones);
INSTANTIATE_TEST_SUITE_P(Generation, TiledOnZuna30Test,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, /*version=*/3000000)));

}  // namespace
}  // namespace quiren::zuna
