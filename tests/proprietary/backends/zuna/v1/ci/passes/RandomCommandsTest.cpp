#include <cstdlib>

#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaLayers.h"

// Random networks, whose commands must still compute the same numbers after all passes over them.
// QUIREN_RANDOM_COMMANDS says how many networks there are, and QUIREN_FIRST with which one to
// begin.

namespace quiren::zuna::V1_X::ci {
namespace {

class RandomCommandsTest : public testing::TestWithParam<test::ZunaGeneration> {};

TEST_P(RandomCommandsTest, PassesKeepTheNumbers) {
  const char* given = std::getenv("QUIREN_RANDOM_COMMANDS");
  const uint32_t networks = given ? std::atoi(given) : 100;
  const char* start = std::getenv("QUIREN_FIRST");
  const uint32_t first = start ? std::atoi(start) : 0;
  uint32_t taken = 0;
  for (uint32_t i = first; i < first + networks && !HasFailure(); ++i) {
    SCOPED_TRACE(fmt::format("network {}", i));
    test::RandomZunaNetwork network(i, GetParam().target,
                                    test::RandomZunaNetwork::Purpose::kCommands);
    taken += network.IsTaken() && network.Prove();
  }
  if (given) std::printf("%u of %u taken\n", taken, networks);
  EXPECT_GT(taken, networks / 2);
}

INSTANTIATE_TEST_SUITE_P(Zuna, RandomCommandsTest, testing::ValuesIn(test::kZunaGenerations),
                         [](const auto& info) { return "_" + std::to_string(info.param.target); });

}  // namespace
}  // namespace quiren::zuna::V1_X::ci
