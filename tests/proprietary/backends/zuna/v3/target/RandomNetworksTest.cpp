#include <fmt/ranges.h>

#include <thread>

#include "tests/support/FusingZunaNetwork.h"
#include "tests/support/ReversingSimulator.h"
#include "tests/support/SeparateConversions.h"
#include "tests/support/WatchedSimulator.h"
#include "tests/support/ZunaRun.h"

// Random networks, compiled for ZUNA 3.0 and run on the simulated accelerator. The same seed always
// gives the same network.

namespace quiren::zuna::V3_0 {
namespace {

using namespace test::zuna_run;  // NOLINT: this is what the tests are about
using test::FusingZunaNetwork;
using test::RandomZunaNetwork;
using Arguments = std::vector<std::string>;  // compiler options, behind the name of a program

// Returns a network of any layers, or for odd seeds one whose layers can be fused: the accelerator
// then computes them together, tile by tile.
std::unique_ptr<RandomZunaNetwork> Make(uint32_t seed) {
  if (seed % 2) return std::make_unique<FusingZunaNetwork>(seed / 2);
  return std::make_unique<RandomZunaNetwork>(seed / 2, TargetId::ZUNA_3_0,
                                             RandomZunaNetwork::Purpose::kNumbers);
}

class RandomNetworksTest : public ZunaPhoneTest {
 protected:
  // Makes `count` networks, and calls `test(network, seed)` for each network that the accelerator
  // supports as a whole. Returns how many these are. Two environment variables help to search
  // for faults: QUIREN_RANDOM_NETWORKS replaces `count`, and QUIREN_FIRST is the first seed.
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
    EXPECT_GE(taken, count * 9 / 10) << "the accelerator supports too few of the networks";
    return taken;
  }
};

// Each network is compiled with one of the settings. The simulated accelerator must compute the
// same as the plain kernels, which are simple loops for each layer, except for rounding.
TEST_P(RandomNetworksTest, GiveTheResultsOfPlainKernels) {
  const Arguments kSettings[] = {{"test", "--opt=0"},
                                 {"test", "--opt=1", "--num-zuna=2"},
                                 {"test", "--opt=2"},
                                 {"test", "--opt=3", "--num-zuna=4"},
                                 {"test", "--opt=3"}};
  // These two are only printed. Layers that are fused share a batch of commands.
  size_t layers[std::size(kSettings)] = {}, batches[std::size(kSettings)] = {};
  ForEachNetwork(/*count=*/200, [&](RandomZunaNetwork& network, uint32_t seed) {
    // An even seed and the next odd one, which give the two kinds of networks, share a setting.
    const size_t setting = seed / 2 % std::size(kSettings);
    layers[setting] += network.graph.size() - network.graph.outputs.size();
    // How far the numbers of each output may be off. Compiling changes the graph, so ask before.
    std::vector<float> tolerances;
    for (const qir::OutputLayer* output : network.graph.outputs) {
      tolerances.push_back(network.GetTolerance(*output->GetInput(0)));
    }
    const test::WatchedSimulator simulator([&](std::span<const uint32_t> program, uint32_t) {
      batches[setting] += test::CountBatches(program);
    });
    const Results results = CompileAndRun(network, kSettings[setting]);
    // Compare returns the largest difference as a multiple of the output's tolerance.
    EXPECT_LE(Compare(results, [&](size_t output, float) { return tolerances[output]; }), 1.01f)
        << fmt::to_string(fmt::join(kSettings[setting], " "));
  });
  for (size_t i = 0; i < std::size(kSettings); ++i) {
    fmt::print("{}: {} layers in {} batches\n", fmt::join(kSettings[i], " "), layers[i],
               batches[i]);
  }
}

// Networks must give exactly the same results whatever the settings, whichever core is faster, and
// after they were stored and restored. The expected results are those with the default settings.
TEST_P(RandomNetworksTest, GiveTheSameBytesEveryTime) {
  const Arguments kSettings[] = {{"test", "--opt=1"},
                                 {"test", "--opt=3"},
                                 {"test", "--num-zuna=4"},
                                 {"test", "--disable-gba"},
                                 {"test", "--l1-size-kb=1024"}};
  // If a conversion follows a convolution, the compiler can merge the two. Then results are rounded
  // once instead of twice. These settings change which convolutions are merged, so their results
  // are only compared while SeparateConversions prevents merging.
  //
  // Without optimisation, integers also go through half precision on their way to other integers.
  // That seldom changes a result, and then by one step, or by several for 16-bit integers.
  const Arguments kSeparateSettings[] = {
      {"test", "--opt=0"}, {"test", "--opt-bw"}, {"test", "--opt=3", "--num-zuna=2"}};
  uint32_t numMultiCore = 0;  // compiled networks that run on several cores
  uint32_t numSpoilt = 0;     // those of them whose results change if cores ignore signals
  std::map<std::string, size_t> batches;  // of commands, by the last argument of the setting

  // Compiles the network with this seed with each of the settings, and compares the results.
  const auto compare = [&](uint32_t seed, llvm::ArrayRef<Arguments> settings) {
    const auto network = Make(seed);
    const test::NetworkExample example(network->graph);
    const auto runtime = Compile(*network, {"test"}).runtime;
    ASSERT_TRUE(runtime);
    const auto expected = example.Infer(*runtime);
    ASSERT_TRUE(expected);
    EXPECT_EQ(example.InferAgain(*runtime), expected);  // a second inference with this runtime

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

      // Restore the network, and run it on a simulator whose cores run in reverse order.
      test::ReversingSimulator simulator;
      const auto restoreAndInfer = [&] {
        const auto restored = Runtime::CreateDefault();
        return restored->RestoreCompiledNetwork(stored) ? example.Infer(*restored) : std::nullopt;
      };
      EXPECT_EQ(restoreAndInfer(), expected) << "restored";

      // Run it once more, while cores don't wait for each other's signals.
      if (simulator.CountCores() < 2) continue;
      ++numMultiCore;
      simulator.ignoresWaits = true;
      numSpoilt += restoreAndInfer() != expected;
    }
  };
  ForEachNetwork(/*count=*/40, [&](RandomZunaNetwork&, uint32_t seed) {
    compare(seed, kSettings);
    const test::SeparateConversions separate;
    compare(seed, kSeparateSettings);
  });

  // Make sure that the networks test what they should. Layers that are fused share a batch, so
  // level 3 needs fewer batches than level 0, which fuses none. And if cores give the right results
  // without signals, the comparison above doesn't show that the signals are right.
  EXPECT_LT(batches["--opt=3"], batches["--opt=0"] * 3 / 4) << "hardly anything is fused";
  EXPECT_GT(numMultiCore, 0u);
  EXPECT_GT(numSpoilt, numMultiCore / 4) << "signals hardly matter";
}

// The compiler joins flows, which each compute a layer, one by one, and searches for tiles each
// time. In this network, some of the flows need another weight mode (how many outputs a convolution
// computes at once) than all of them together. The network only compiles if each search chooses the
// mode anew.
TEST_P(RandomNetworksTest, CompileIfMoreFlowsNeedAnotherWeightMode) {
  FusingZunaNetwork network(/*seed=*/10304099);
  EXPECT_TRUE(Compile(network, {"test", "--opt=3"}).runtime);
}

// All threads compile and run the same networks at the same time, and must get the same results as
// one thread alone.
TEST_P(RandomNetworksTest, CompileAndRunInSeveralThreads) {
  constexpr uint32_t kThreads = 4;
  // Each thread has networks of its own. The last ones are for the expected results. This thread
  // creates and destroys all of them, since their class is one of GoogleTest's tests.
  std::vector<std::unique_ptr<RandomZunaNetwork>> networks[kThreads + 1];
  for (auto& ofThread : networks) {
    for (uint32_t seed = 0; seed < 20; ++seed) ofThread.push_back(Make(seed));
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
                         testing::Values(std::pair(TargetId::ZUNA_3_0, /*version=*/3000000)));

}  // namespace
}  // namespace quiren::zuna::V3_0
