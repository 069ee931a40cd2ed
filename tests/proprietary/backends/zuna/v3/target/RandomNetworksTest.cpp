#include <fmt/ranges.h>

#include <thread>

#include "tests/support/FusingZunaNetwork.h"
#include "tests/support/ReversingSimulator.h"
#include "tests/support/SeparateConversions.h"
#include "tests/support/WatchedSimulator.h"
#include "tests/support/ZunaRun.h"

// Random networks, compiled for ZUNA 3.0 and run on the simulated accelerator.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::FusingZunaNetwork;
using test::RandomZunaNetwork;
using Arguments = std::vector<std::string>;

// Returns a network of any layers, or for odd seeds one whose layers can be joined.
std::unique_ptr<RandomZunaNetwork> Make(uint32_t seed) {
  if (seed % 2) return std::make_unique<FusingZunaNetwork>(seed / 2);
  return std::make_unique<RandomZunaNetwork>(seed / 2, TargetId::ZUNA_3_0,
                                             RandomZunaNetwork::Purpose::kNumbers);
}

class RandomNetworksTest : public ZunaPhoneTest {
 protected:
  // Calls `test(network, its seed)` for each network that the accelerator takes, and returns how
  // many these are. QUIREN_RANDOM_NETWORKS says how many to try, QUIREN_FIRST where to begin.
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

// Each network is compiled with one of the settings. The simulated accelerator must compute the
// same as simple loops over the layers do, except for rounding.
TEST_P(RandomNetworksTest, GiveTheResultsOfPlainKernels) {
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
    const test::WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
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

// Networks give the same results whatever the settings, whichever core is faster, and after they
// were stored and restored.
TEST_P(RandomNetworksTest, GiveTheSameBytesEveryTime) {
  const Arguments kSettings[] = {{"test", "--opt=1"},
                                 {"test", "--opt=3"},
                                 {"test", "--num-zuna=4"},
                                 {"test", "--disable-gba"},
                                 {"test", "--l1-size-kb=1024"}};
  // With these settings, other convolutions are followed by a conversion that they can take over,
  // which rounds once instead of twice. So they are only compared with SeparateConversions. Without
  // optimisation, integers also go through half precision on their way to other integers, which
  // seldom makes a difference: of one step, or of several steps for 16-bit integers.
  const Arguments kSeparateSettings[] = {
      {"test", "--opt=0"}, {"test", "--opt-bw"}, {"test", "--opt=3", "--num-zuna=2"}};
  uint32_t split = 0;   // programs for several cores
  uint32_t spoilt = 0;  // those of them that give other results if cores don't wait for each other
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
        const test::WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
          batches[setting.back()] += test::CountBatches(program);
        });
        EXPECT_EQ(example.Infer(*changed), expected);
      }
      test::ReversingSimulator simulator;
      const auto restoreAndInfer = [&] {
        const auto restored = Runtime::CreateDefault();
        return restored->RestoreCompiledNetwork(stored) ? example.Infer(*restored) : std::nullopt;
      };
      EXPECT_EQ(restoreAndInfer(), expected) << "restored";
      if (simulator.CountCores() < 2) continue;
      ++split;
      simulator.ignoresWaits = true;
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

// In this network some flows keep their weights on the chip in one way if they are joined alone,
// and in another way if all flows are joined.
TEST_P(RandomNetworksTest, CompileIfJoinedFlowsKeepTheirWeightsInAnotherWay) {
  FusingZunaNetwork network(10304099);
  EXPECT_TRUE(Compile(network, {"test", "--opt=3"}).runtime);
}

// All threads compile and run the same networks at the same time, and must get the same results as
// one thread alone.
TEST_P(RandomNetworksTest, CompileAndRunInSeveralThreads) {
  constexpr uint32_t kThreads = 4;
  // Each thread has networks of its own. The last ones are for the expected results. This thread
  // creates and destroys all of them, since their class is one of GoogleTest's tests.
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
