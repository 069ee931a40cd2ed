#include "compiler/graphite/GNOPass.h"
#include "tests/support/RandomPlans.h"
#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaRun.h"

// Networks that are computed tile by tile, on the accelerator.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

class TiledNetworksTest : public ZunaPhoneTest {};

// Layers that are computed tile by tile give the bytes of those that aren't.
TEST_P(TiledNetworksTest, GivesTheSameNumbersInTiles) {
  const char* given = std::getenv("QUIREN_RANDOM_PLANS");
  const uint32_t networks = given ? std::atoi(given) : 100;
  uint32_t planned = 0;
  for (uint32_t i = 0; i < networks; ++i) {
    const auto purpose = test::RandomZunaNetwork::Purpose::kNumbers;
    test::RandomZunaNetwork plain(i, target, purpose), tiled(i, target, purpose);
    if (!plain.IsTaken()) continue;
    const std::string layers = test::command_proof::ToText(tiled.graph);
    std::mt19937 random(i);
    CompilerOptions options(
        *GlobalOptions().Parse(std::vector<std::string>{"test", "--gno=Config"}));
    const auto backend = TargetRegistry::Get().CreateTarget(options, target);
    compiler::graphite::GNOPass pass(
        options, [&](const qir::Graph& graph) { return backend->GetSupportedOperations(graph); },
        {.config = test::DrawPlan(tiled.graph, random)});
    ASSERT_TRUE(pass.Run(tiled.graph));
    const std::string tiles = test::command_proof::ToText(tiled.graph);
    if (tiles.size() == layers.size()) continue;

    const test::NetworkExample example(plain.graph);
    const auto [status, expected] = Compile(plain);
    if (status == CompileStatus::kNoExecPlan) continue;
    const auto computed = Compile(tiled).runtime;
    ASSERT_TRUE(expected && computed) << layers << "became\n" << tiles;
    EXPECT_EQ(example.Infer(*computed), example.Infer(*expected)) << "network " << i << "\n"
                                                                  << layers << "became\n"
                                                                  << tiles;
    ++planned;
  }
  if (given) std::printf("%u of %u planned\n", planned, networks);
  EXPECT_GT(planned, networks / 20);
}

INSTANTIATE_TEST_SUITE_P(Generations, TiledNetworksTest, kPhones);

}  // namespace
}  // namespace quiren::zuna::V1_X
