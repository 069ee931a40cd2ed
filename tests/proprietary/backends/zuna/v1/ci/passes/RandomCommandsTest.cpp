#include <cstdlib>

#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaLayers.h"

// Compiles random networks to commands of ZUNA 1.5 to 2.1. After all passes over the commands (see
// CommandPasses.h), these must still compute the same numbers as the layers of the network.
//
// The environment variable QUIREN_RANDOM_COMMANDS says how many networks to test, and QUIREN_FIRST
// with which one to begin.

namespace quiren::zuna::V1_X::ci {
namespace {

class RandomCommandsTest : public testing::TestWithParam<test::ZunaGeneration> {};

// To repeat only the network that a failure names, set QUIREN_FIRST to its number, and
// QUIREN_RANDOM_COMMANDS to 1.
TEST_P(RandomCommandsTest, CommandsComputeTheSameAsTheLayersAfterAllPasses) {
  const char* given = std::getenv("QUIREN_RANDOM_COMMANDS");
  const uint32_t networks = given ? std::atoi(given) : 100;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t compared = 0;
  for (uint32_t i = first; i < first + networks && !HasFailure(); ++i) {
    SCOPED_TRACE(fmt::format("network {}", i));
    test::RandomZunaNetwork network(/*seed=*/i, GetParam().target,
                                    test::RandomZunaNetwork::Purpose::kCommands);
    // Prove compiles the network, and compares the results of its commands with those of its
    // layers. It returns false if it can't compare them.
    compared += network.IsTaken() && network.Prove();
  }
  if (given) std::printf("%u of %u taken\n", compared, networks);
  EXPECT_GT(compared, networks / 2);  // else the test would check too little
}

INSTANTIATE_TEST_SUITE_P(Zuna, RandomCommandsTest, testing::ValuesIn(test::kZunaGenerations),
                         [](const auto& info) { return "_" + std::to_string(info.param.target); });

}  // namespace
}  // namespace quiren::zuna::V1_X::ci
