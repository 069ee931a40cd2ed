#include <fmt/ranges.h>

#include <thread>

#include "tests/support/FusingZunaNetwork.h"
#include "tests/support/ReversingEngine.h"
#include "tests/support/SeparateConversions.h"
#include "tests/support/WatchedEngine.h"
#include "tests/support/ZunaRun.h"

// Networks that nobody thought of, compiled for the accelerator and run on its engine.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::FusingZunaNetwork;
using test::RandomZunaNetwork;
using Arguments = std::vector<std::string>;

std::unique_ptr<RandomZunaNetwork> Make(uint32_t seed) {
  if (seed % 2) return std::make_unique<FusingZunaNetwork>(seed / 2);
  return std::make_unique<RandomZunaNetwork>(seed / 2, TargetId::ZUNA_3_0,
                                             RandomZunaNetwork::Purpose::kNumbers);
}

class RandomNetworksTest : public ZunaPhoneTest {
 protected:
  // QUIREN_RANDOM_NETWORKS says how many, QUIREN_FIRST with which one it begins. Calls
  // `test(network, its seed)` for each that the accelerator takes.
  template <typename Test>
  static uint32_t ForEachNetwork(uint32_t count, Test test) {
    const char *given = std::getenv("QUIREN_RANDOM_NETWORKS"), *start = std::getenv("QUIREN_FIRST");
    if (given) count = std::atoi(given);
    const uint32_t first = start ? std::atoi(start) : 0;
    uint32_t taken = 0;
    for (uint32_t seed = first; seed < first + count; ++seed) {
      const auto network = Make(seed);
      if (!network->IsTaken()) continue;
      ++taken;
      SCOPED_TRACE(
          fmt::format("network {}\n{}", seed, test::command_proof::ToText(network->graph)));
      test(*network, seed);
    }
    EXPECT_GE(taken, count * 9 / 10);
    return taken;
  }
};

TEST_P(RandomNetworksTest, GiveTheNumbersOfTheirLayers) {
  const Arguments kSettings[] = {{"test", "--opt=0"},
                                 {"test", "--opt=1", "--num-zuna=2"},
                                 {"test", "--opt=2"},
                                 {"test", "--opt=3", "--num-zuna=4"},
                                 {"test", "--opt=3"}};
  size_t layers[std::size(kSettings)] = {}, batches[std::size(kSettings)] = {};
  ForEachNetwork(200, [&](RandomZunaNetwork& network, uint32_t seed) {
    const size_t setting = seed / 2 % std::size(kSettings);
    layers[setting] += network.graph.size() - network.graph.outputs.size();
    std::vector<float> tolerances;
    for (const qir::OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(network.GetTolerance(*output->GetInput(0)));
    }
    const test::WatchedEngine engine([&](std::span<const uint32_t> program, uint32_t) {
      batches[setting] += test::CountBatches(program);
    });
    const Results results = CompileAndRun(network, kSettings[setting]);
    EXPECT_LE(Compare(results, [&](size_t output, float) { return tolerances[output]; }), 1.01f)
        << fmt::to_string(fmt::join(kSettings[setting], " "));
  });
  for (size_t i = 0; i < std::size(kSettings); ++i) {
    fmt::print("{}: {} layers in {} batches\n", fmt::join(kSettings[i], " "), layers[i],
               batches[i]);
  }
}

// At every level, on any number of cores, whichever of them is faster, and from a file, too.
TEST_P(RandomNetworksTest, GiveTheSameBytesEveryTime) {
  const Arguments kSettings[] = {{"test", "--opt=1"},
                                 {"test", "--opt=3"},
                                 {"test", "--num-zuna=4"},
                                 {"test", "--disable-gba"},
                                 {"test", "--l1-size-kb=1024"}};
  // With these, other conversions stand right behind a convolution. Without optimisation, integers
  // also go through halves on their way to other integers: few of them end a step further.
  const Arguments kSeparateSettings[] = {
      {"test", "--opt=0"}, {"test", "--opt-bw"}, {"test", "--opt=3", "--num-zuna=2"}};
  uint32_t spoilt = 0, split = 0;
  std::map<std::string, size_t> batches;
  const auto compare = [&](uint32_t seed, llvm::ArrayRef<Arguments> settings) {
    const auto network = Make(seed);
    const test::NetworkExample example(network->graph);
    const auto runtime = Compile(*network, {"test"}).runtime;
    ASSERT_TRUE(runtime);
    const auto expected = example.Infer(*runtime);
    ASSERT_TRUE(expected);
    EXPECT_EQ(example.InferAgain(*runtime), expected);

    for (const Arguments& setting : settings) {
      SCOPED_TRACE(fmt::to_string(fmt::join(setting, " ")));
      std::vector<uint8_t> stored;
      const auto changed = Compile(*Make(seed), setting, &stored).runtime;
      ASSERT_TRUE(changed);
      {
        const test::WatchedEngine engine([&](std::span<const uint32_t> program, uint32_t) {
          batches[setting.back()] += test::CountBatches(program);
        });
        EXPECT_EQ(example.Infer(*changed), expected);
      }
      test::ReversingEngine engine;
      const auto restoreAndInfer = [&] {
        const auto restored = Runtime::CreateDefault();
        return restored->RestoreCompiledNetwork(stored) ? example.Infer(*restored) : std::nullopt;
      };
      EXPECT_EQ(restoreAndInfer(), expected) << "restored";
      if (engine.CountCores() < 2) continue;
      ++split;
      engine.ignoresWaits = true;
      spoilt += restoreAndInfer() != expected;
    }
  };
  ForEachNetwork(40, [&](RandomZunaNetwork&, uint32_t seed) {
    compare(seed, kSettings);
    const test::SeparateConversions separate;
    compare(seed, kSeparateSettings);
  });
  EXPECT_LT(batches["--opt=3"], batches["--opt=0"] * 3 / 4) << "hardly anything is fused";
  EXPECT_GT(split, 0u);
  EXPECT_GT(spoilt, split / 4) << "signals hardly matter";
}

// Some of its flows, joined alone, keep their weights another way than all of them together.
TEST_P(RandomNetworksTest, JoinFlowsOneByOne) {
  FusingZunaNetwork network(10304099);
  EXPECT_TRUE(Compile(network, {"test", "--opt=3"}).runtime);
}

TEST_P(RandomNetworksTest, CompileAndRunInSeveralThreads) {
  constexpr uint32_t kThreads = 4;
  // One more for the numbers that they should have. All of them end here, too: they are tests.
  std::vector<std::unique_ptr<RandomZunaNetwork>> networks[kThreads + 1];
  for (auto& all : networks) {
    for (uint32_t seed = 0; seed < 20; ++seed) all.push_back(Make(seed));
  }
  std::vector<std::vector<Values>> expected;
  for (const auto& network : networks[kThreads]) {
    expected.push_back(CompileAndRun(*network).computed);
  }
  std::vector<std::thread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) {
    threads.emplace_back([&, i] {
      for (size_t j = 0; j < expected.size(); ++j) {
        EXPECT_EQ(CompileAndRun(*networks[i][j]).computed, expected[j]);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

INSTANTIATE_TEST_SUITE_P(Generation, RandomNetworksTest,
                         testing::Values(std::pair(TargetId::ZUNA_3_0, 3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
