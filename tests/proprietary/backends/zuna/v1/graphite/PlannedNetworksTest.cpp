#include "proprietary/backends/zuna/v1/graphite/AgentsV1.h"
#include "proprietary/backends/zuna/v1/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/target/ZunaBackend.h"
#include "tests/support/TestTarget.h"
#include "tests/support/TiledNetworks.h"

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

// The planner of ZUNA 1.5 to 2.0 cuts networks into tiles. In tiles, a network must compute the
// same numbers as without. Each test plans random networks, runs them on the simulated accelerator
// in both ways, and compares the results.

// Makes plans that no other agent would: takes random runs of layers, and cuts them at random.
struct RandomAgent : AgentV1 {
  RandomAgent(const Surroundings& surroundings, std::mt19937& randomNumbers)
      : AgentV1(surroundings), random(randomNumbers) {}

  void Run() override {
    constexpr int kAttempts = 20;
    const uint32_t count = nodeGraph.nodes.size();
    for (int i = 0; i < kAttempts; ++i) {
      // Take up to six layers in a row. Not all of them can be computed together.
      const uint32_t first = random() % count, last = first + random() % 6;
      auto node = nodeGraph.MakeSuperNode(nodeGraph.nodes[first].dominator, first, last);
      if (!node) continue;

      // Cut each axis into up to four tiles, or leave it whole.
      graphite::Grid tileCounts;
      for (uint32_t& tiles : tileCounts) tiles = random() % 2 ? 1 : 2 + random() % 3;
      Agent::Plan(std::move(*node), [&](const qir::Layer& layer, graphite::Axis axis) {
        std::mt19937 sameNumbers(i);  // every layer of the run has to be cut in the same way
        std::vector<uint32_t> sizes = graphite::SplitWithGranule(
            layer.GetOutput()->shape[axis], 1 + sameNumbers() % 3, tileCounts[axis]);
        // Tiles of different sizes can come in any order.
        std::shuffle(sizes.begin(), sizes.end(), sameNumbers);
        return graphite::MakeRanges(sizes);
      });
    }
  }

  std::mt19937& random;
};

// Lets the random agent make the plans for --gno=Config, and shows the planned graph to `watcher`.
class WatchedPass : public GNOPass {
 public:
  using Watcher = std::function<void(const qir::Graph&, size_t layersBefore)>;
  WatchedPass(TargetId::Kind target, const CompilerOptions& options, std::mt19937& random,
              Watcher watcher)
      : GNOPass(target, options), random_(random), watcher_(std::move(watcher)) {}

  bool Run(qir::Graph& graph) override {
    const size_t layers = graph.size();
    const bool isDone = GNOPass::Run(graph);
    watcher_(graph, layers);
    return isDone;
  }

 private:
  std::unique_ptr<graphite::Agent> MakeAgent(
      const std::string& name, const graphite::Agent::Surroundings& surroundings) const override {
    if (name != "Config") return GNOPass::MakeAgent(name, surroundings);
    return std::make_unique<RandomAgent>(surroundings, random_);
  }

  std::mt19937& random_;
  const Watcher watcher_;
};

// Compiles as ZunaBackend does, but with a WatchedPass as its planner.
struct WatchedBackend : ZunaBackend {
  WatchedBackend(TargetId::Kind kind, const CompilerOptions& compilerOptions, std::mt19937* random,
                 WatchedPass::Watcher watcher)
      : ZunaBackend(kind, compilerOptions), random_(*random), watcher_(std::move(watcher)) {}

  qir::PassPipeline BuildQirPipeline() const override {
    qir::PassPipeline pipeline = ZunaBackend::BuildQirPipeline();
    for (auto& pass : pipeline.passes) {
      if (pass->name != "GNOPass") continue;
      pass = std::make_unique<WatchedPass>(GetKind(), options, random_, watcher_);
    }
    return pipeline;
  }

  std::mt19937& random_;
  const WatchedPass::Watcher watcher_;
};

class PlannedNetworksTest : public test::TiledNetworksTest {
 protected:
  // Plans `count` random networks with the compiler's `arguments`, and expects them to compute the
  // same numbers as without a plan. Images have up to `side` rows and columns, or few if it is 0.
  void Run(uint32_t count, uint32_t side, std::vector<std::string> arguments) {
    std::mt19937 random;
    const WatchedPass::Watcher watcher = [this](const qir::Graph& graph, size_t layersBefore) {
      NoteTiles(graph, layersBefore);
    };
    arguments.insert(arguments.begin(), "test");
    CompareWithPlainNetworks(count, side, [&](Network& network, uint32_t seed) {
      random.seed(seed);
      const TargetRegistry allTargets = TargetRegistry::Get();
      test::TestTargets targets;
      targets.Add<WatchedBackend>(target, &random, watcher);
      TargetRegistry::Get().Register(TargetId::QVM, [&](auto kind, const CompilerOptions& options) {
        return allTargets.CreateTarget(options, kind);
      });
      return Compile(network, arguments).runtime;
    });
  }
};

// Here, RandomAgent makes the plans: WatchedPass uses it for `--gno=Config`.
TEST_P(PlannedNetworksTest, RunInTilesOfAnySize) {
  Run(/*count=*/100, /*side=*/0, {"--gno=Config"});
}

// An agent is one of the planner's strategies. With 48 KB of memory on the chip, tiles are worth it
// more often.
TEST_P(PlannedNetworksTest, RunAsEachAgentPlans) {
  for (const char* agents : {"NDF", "LS", "BMP", "LS,NDF,BMP"}) {
    SCOPED_TRACE(agents);
    Run(/*count=*/12, /*side=*/100, {std::string("--gno=") + agents, "--l1-size-kb=48"});
  }
}

// The agent SMP cuts large layers into tiles, at most one for each core.
TEST_P(PlannedNetworksTest, RunOnTwoCores) {
  Run(/*count=*/20, /*side=*/80, {"--gno=SMP", "--num-zuna=2", "--l1-size-kb=48"});
}

// Each accelerator, with its version in the configuration of the simulated phone.
INSTANTIATE_TEST_SUITE_P(Generations, PlannedNetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
