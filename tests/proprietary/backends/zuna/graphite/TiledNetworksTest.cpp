/*
 * Runs random networks whole and in tiles, and expects the outputs to agree.
 * CompareWithPlainNetworks builds a network from a seed, checks its plain run against a reference,
 * and lets a callback cut and compile a second copy. The callback reports cuts through NoteTiles,
 * and only networks with cuts are compared. Tiles come about in two ways: TiledBeforehandTest runs
 * the planner before compilation, while PlannedNetworksTest puts a watched pass in place of the
 * one in the backend's pipeline.
 */
#include "compiler/graphite/GNOPass.h"
#include "proprietary/backends/zuna/graphite/AgentsV1.h"
#include "proprietary/backends/zuna/graphite/GNOPass.h"
#include "proprietary/backends/zuna/target/ZunaBackend.h"
#include "tests/support/RandomPlans.h"
#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/TestTarget.h"
#include "tests/support/ZunaRun.h"

// Networks that are computed tile by tile, on the accelerator: they give the bytes of those that
// aren't.

namespace quiren::zuna::V1_X {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about

// Where the first number is that differs by more than its output may.
std::string FindDifference(const std::optional<std::vector<Values>>& a,
                           const std::optional<std::vector<Values>>& b,
                           const std::vector<float>& tolerances) {
  // An empty answer means that both agree. A missing result on either side counts as a difference,
  // which is how the caller also skips networks without a plain result.
  if (!a || !b || a->size() != b->size()) return "there are no results";
  for (size_t i = 0; i < a->size(); ++i) {
    // With a tolerance of 0, numbers have to be equal. NaN is reported even when both sides have
    // it, because comparisons with NaN are false.
    const auto [x, y] = std::ranges::mismatch(
        (*a)[i], (*b)[i], [&](float v, float w) { return std::abs(v - w) <= tolerances[i]; });
    if (x != (*a)[i].end()) {
      return fmt::format("output {} has {} in place of {} at {}", i, *x, *y, x - (*a)[i].begin());
    }
  }
  return "";
}

class TiledNetworksTest : public ZunaPhoneTest {
 protected:
  using Network = test::RandomZunaNetwork;

  // `count` networks, or as many as QUIREN_RANDOM_PLANS says. `compile` takes a seed and answers
  // whether there were tiles, and what to compare with the plain network.
  template <typename F>
  void CompareWithPlainNetworks(uint32_t count, uint32_t side, F compile) {
    // The two variables choose the seeds: QUIREN_FIRST=500 with QUIREN_RANDOM_PLANS=20 takes 500
    // to 519. A failure names its network by the seed, so a count of 1 runs that one alone.
    const char* given = std::getenv("QUIREN_RANDOM_PLANS");
    const char* start = std::getenv("QUIREN_FIRST");
    const uint32_t first = start ? std::atoi(start) : 0;
    if (given) count = std::atoi(given);
    uint32_t taken = 0;
    for (uint32_t i = first; i < first + count; ++i) {
      Network plain(i, target, Network::Purpose::kNumbers, {}, side);
      if (!plain.IsTaken()) continue;
      const std::string layers = test::command_proof::ToText(plain.graph);
      const test::NetworkExample example(plain.graph, test::GraphRunner::Functions::kInLines);
      // The accelerator resizes by scales that are a little too large, as much as extents need it.
      const bool resizes =
          llvm::any_of(plain.graph, [](const qir::Layer& l) { return l.Is<qir::ResizeLayer>(); });
      // There are two limits for each output. The plain run may differ from the reference by the
      // tolerance of the network and 1% more. Tiles are compared with the plain run on the same
      // target, and must match it exactly unless the network has a resize.
      std::vector<float> roundings, tolerances;
      for (const qir::OutputLayer* output : plain.graph.outputs) {
        roundings.push_back(1.01f * plain.GetTolerance(*output->GetInput(0)));
        tolerances.push_back(resizes ? roundings.back() : 0);
      }
      const auto runtime = Compile(plain).runtime;
      const auto expected = runtime ? example.Infer(*runtime) : std::nullopt;
      // Where that is wrong already, tiles aren't to blame.
      if (FindDifference(expected, example.outputs, roundings) != "") continue;
      ++taken;
      // Cleared before compile is called, because NoteTiles sets both during that call.
      hasTiles = false;
      tiles.clear();
      // The same seed gives the same network again. It takes a second one because cutting changes
      // the graph, while the example was made from the plain one.
      Network network(i, target, Network::Purpose::kNumbers, {}, side);
      const auto computed = compile(network, i);
      // So compile has to report its cuts with NoteTiles, or its result is ignored. Once there are
      // tiles, a missing runtime is a failure and no longer a reason to skip the network.
      if (!hasTiles) continue;
      ++planned;
      ASSERT_TRUE(computed) << "network " << i << "\n" << layers << "became\n" << tiles;
      ASSERT_EQ(FindDifference(example.Infer(*computed), expected, tolerances), "")
          << "network " << i << "\n"
          << layers << "became\n"
          << tiles;
    }
    if (given) std::printf("%u planned so far; %u networks in this round\n", planned, taken);
  }

  // Compares the graph with what it was.
  void NoteTiles(const qir::Graph& graph, size_t layersBefore) {
    // Cuts are recognised by the number of layers alone. The text is appended, so it keeps each
    // changed graph when there are several calls for one network.
    if (graph.size() == layersBefore) return;
    hasTiles = true;
    tiles += test::command_proof::ToText(graph);
  }

  // Networks without cuts are skipped, so a test in which the planner did nothing would otherwise
  // pass. Each test has a new fixture, and the number adds up over its calls of Run.
  void TearDown() override { EXPECT_GT(planned, 0u); }

  uint32_t planned = 0;
  bool hasTiles = false;
  std::string tiles;
};

// Plans for ZUNA 3.0 are made before the compiler chooses targets. The older generations take what
// comes out, too.
class TiledBeforehandTest : public TiledNetworksTest {
 protected:
  void Run(uint32_t count, uint32_t side, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    CompilerOptions options(*GlobalOptions().Parse(arguments));
    options.targets = {target};
    const auto backend = TargetRegistry::Get().CreateTarget(options, target);
    // Only the number of cores is handed on to the compiler. The agent and the size of the memory
    // are meant for the pass that runs here.
    const std::vector<std::string> cores = {"test",
                                            fmt::format("--num-zuna={}", options.zunaCores)};
    CompareWithPlainNetworks(count, side, [&](Network& network, uint32_t seed) {
      const size_t layers = network.graph.size();
      // Seeded with the number of the network, so that a network gets the same plan each time.
      std::mt19937 random(seed);
      // The backend of the tested target answers which operations of a graph it supports, so the
      // planner is bound by what that generation can run.
      compiler::graphite::GNOPass pass(
          options, [&](const qir::Graph& graph) { return backend->GetSupportedOperations(graph); },
          {.config = test::DrawPlan(network.graph, random)});
      EXPECT_TRUE(pass.Run(network.graph));
      NoteTiles(network.graph, layers);
      return Compile(network, cores).runtime;
    });
  }
};

TEST_P(TiledBeforehandTest, RunInTilesOfAnySize) { Run(100, 0, {"--gno=Config"}); }

// A derived fixture doesn't repeat the tests of its base class. It lets the tests below have their
// own list of targets.
class TiledOnZuna30Test : public TiledBeforehandTest {};

TEST_P(TiledOnZuna30Test, RunInTilesOfAnySize) {
  Run(100, 0, {"--gno=Config"});
  Run(100, 0, {"--gno=Config", "--num-zuna=2"});
}

TEST_P(TiledOnZuna30Test, RunAsEachAgentPlans) {
  for (const char* agents : {"NDF", "SMP", "BMP", "SMP,NDF,BMP"}) {
    SCOPED_TRACE(agents);
    for (const char* cores : {"--num-zuna=1", "--num-zuna=2"}) {
      // SMP makes a tile for each core, so it has nothing to do with one. Converting to
      // std::string compares the texts and not the pointers. This leaves 4 * 2 - 1 = 7 rounds of
      // 20 networks.
      if (agents == std::string("SMP") && cores == std::string("--num-zuna=1")) continue;
      Run(20, 60, {std::string("--gno=") + agents, "--l1-size-kb=48", cores});
    }
  }
}

// Takes regions that nobody would choose, and cuts them at random.
struct RandomAgent : AgentV1 {
  RandomAgent(const Surroundings& surroundings, std::mt19937& randomNumbers)
      : AgentV1(surroundings), random(randomNumbers) {}

  void Run() override {
    const uint32_t count = nodes.nodes.size();
    for (int i = 0; i < 20; ++i) {
      // A region spans up to 6 layers: when first is 10, last is between 10 and 15. Those that
      // MakeSuperNode refuses are skipped, so there can be fewer than 20 plans.
      const uint32_t first = random() % count, last = first + random() % 6;
      auto node = nodes.MakeSuperNode(nodes.nodes[first].dominator, first, last);
      if (!node) continue;
      graphite::Grid counts;
      // An axis stays whole in about half of the cases, and is otherwise cut into 2, 3 or 4 parts.
      for (uint32_t& parts : counts) parts = random() % 2 ? 1 : 2 + random() % 3;
      // The qualified name calls the Plan of Agent itself, and no override of it.
      Agent::Plan(std::move(*node), [&](const qir::Layer& layer, graphite::Axis axis) {
        // Each call starts a new generator with the same seed. So layers of a region that have the
        // same extent along an axis get the same granule, sizes and order, and their tiles
        // correspond. With numbers from random, each layer would be cut differently.
        std::mt19937 sameNumbers(i);
        std::vector<uint32_t> sizes = graphite::SplitWithGranule(
            layer.GetOutput()->shape[axis], 1 + sameNumbers() % 3, counts[axis]);
        std::shuffle(sizes.begin(), sizes.end(), sameNumbers);
        return graphite::MakeRanges(sizes);
      });
    }
  }

  // Belongs to the caller, which has to keep it for as long as the agent lives.
  std::mt19937& random;
};

// Lets that one make the plans, and looks at what becomes of them.
class WatchedPass : public GNOPass {
 public:
  using Watcher = std::function<void(const qir::Graph&, size_t layersBefore)>;
  WatchedPass(TargetId::Kind target, const CompilerOptions& options, std::mt19937& random,
              Watcher watcher)
      : GNOPass(target, options), random_(random), watcher_(std::move(watcher)) {}

  bool Run(qir::Graph& graph) override {
    // Counted beforehand, because the pass changes the graph in place.
    const size_t layers = graph.size();
    const bool isDone = GNOPass::Run(graph);
    watcher_(graph, layers);
    return isDone;
  }

 private:
  std::unique_ptr<graphite::Agent> MakeAgent(
      const std::string& name, const graphite::Agent::Surroundings& surroundings) const override {
    // Only this name is taken over. The other agents are made as usual, so the same pass can watch
    // them, too.
    if (name != "Config") return GNOPass::MakeAgent(name, surroundings);
    return std::make_unique<RandomAgent>(surroundings, random_);
  }

  std::mt19937& random_;
  const Watcher watcher_;
};

struct WatchedBackend : ZunaBackend {
  // The pointer leads to the generator of the test, which is seeded again for each network. A copy
  // would go on with its own numbers.
  WatchedBackend(TargetId::Kind kind, const CompilerOptions& compilerOptions, std::mt19937* random,
                 WatchedPass::Watcher watcher)
      : ZunaBackend(kind, compilerOptions), random_(*random), watcher_(std::move(watcher)) {}

  qir::PassPipeline BuildQirPipeline() const override {
    qir::PassPipeline pipeline = ZunaBackend::BuildQirPipeline();
    // The reference lets the new pass take the place of the old one, so the order of the pipeline
    // stays as it is. In a pipeline without a GNOPass nothing is watched, and no network counts as
    // cut.
    for (auto& pass : pipeline.passes) {
      if (pass->GetName() != std::string("GNOPass")) continue;
      pass = std::make_unique<WatchedPass>(GetKind(), options, random_, watcher_);
    }
    return pipeline;
  }

  std::mt19937& random_;
  const WatchedPass::Watcher watcher_;
};

class PlannedNetworksTest : public TiledNetworksTest {
 protected:
  void Run(uint32_t count, uint32_t side, std::vector<std::string> arguments) {
    std::mt19937 random;
    const WatchedPass::Watcher watcher = [this](const qir::Graph& graph, size_t layersBefore) {
      NoteTiles(graph, layersBefore);
    };
    arguments.insert(arguments.begin(), "test");
    CompareWithPlainNetworks(count, side, [&](Network& network, uint32_t seed) {
      // Seeded for each network, so its plan doesn't depend on how many networks came before. That
      // allows a failing one to be run alone.
      random.seed(seed);
      // This copy is made before targets are added below, and QVM is still created from it. The
      // lambda refers to it, so it has to exist during Compile. As it is declared before the
      // targets, it is also destroyed after them.
      const TargetRegistry others = TargetRegistry::Get();
      test::TestTargets targets;
      targets.Add<WatchedBackend>(target, &random, watcher);
      TargetRegistry::Get().Register(TargetId::QVM, [&](auto kind, const CompilerOptions& options) {
        return others.CreateTarget(options, kind);
      });
      return Compile(network, arguments).runtime;
    });
  }
};

// Here "Config" stands for RandomAgent, and not for a plan drawn beforehand as in
// TiledBeforehandTest.
TEST_P(PlannedNetworksTest, RunInTilesOfAnySize) { Run(100, 0, {"--gno=Config"}); }

// With so little memory, cutting pays more often.
TEST_P(PlannedNetworksTest, RunAsEachAgentPlans) {
  for (const char* agents : {"NDF", "LS", "BMP", "LS,NDF,BMP"}) {
    SCOPED_TRACE(agents);
    Run(40, 40, {std::string("--gno=") + agents, "--l1-size-kb=48"});
  }
}

// SMP has a test of its own, because the rounds above don't ask for a second core.
TEST_P(PlannedNetworksTest, RunOnTwoCores) {
  Run(20, 80, {"--gno=SMP", "--num-zuna=2", "--l1-size-kb=48"});
}

INSTANTIATE_TEST_SUITE_P(Generations, TiledBeforehandTest, kPhones);
INSTANTIATE_TEST_SUITE_P(Generation, TiledOnZuna30Test,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));
// These tests need generations whose pipeline has a GNOPass to replace. Without one, nothing would
// be noted as cut, and TearDown would fail.
INSTANTIATE_TEST_SUITE_P(Generations, PlannedNetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_1_5, 1005000),
                                         std::pair(TargetId::ZUNA_1_7, 1007000),
                                         std::pair(TargetId::ZUNA_2_0, 2000000)));

}  // namespace
}  // namespace quiren::zuna::V1_X
