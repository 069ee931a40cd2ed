#include "compiler/graphite/GNOPass.h"
#include "tests/support/RandomPlans.h"
#include "tests/support/SeparateConversions.h"
#include "tests/support/TiledNetworks.h"

namespace quiren::zuna {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

// Plans for ZUNA 3.0 are made before the compiler chooses targets. The older generations take what
// comes out, too.
class TiledBeforehandTest : public test::TiledNetworksTest {
 protected:
  void Run(uint32_t count, uint32_t side, std::vector<std::string> arguments) {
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
  test::SeparateConversions separate_;
};

TEST_P(TiledBeforehandTest, RunInTilesOfAnySize) { Run(100, 0, {"--gno=Config"}); }

class TiledOnZuna30Test : public TiledBeforehandTest {};

TEST_P(TiledOnZuna30Test, RunInTilesOfAnySize) {
  Run(100, 0, {"--gno=Config"});
  Run(100, 0, {"--gno=Config", "--num-zuna=2"});
}

TEST_P(TiledOnZuna30Test, RunAsEachAgentPlans) {
  for (const char* agents : {"NDF", "SMP", "BMP", "SMP,NDF,BMP"}) {
    SCOPED_TRACE(agents);
    for (const char* cores : {"--num-zuna=1", "--num-zuna=2"}) {
      if (agents == std::string("SMP") && cores == std::string("--num-zuna=1")) continue;
      Run(20, 60, {std::string("--gno=") + agents, "--l1-size-kb=48", cores});
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, TiledBeforehandTest, kPhones);
INSTANTIATE_TEST_SUITE_P(Generation, TiledOnZuna30Test,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna
