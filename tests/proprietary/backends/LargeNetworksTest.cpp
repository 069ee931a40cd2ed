#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaRun.h"

// Compiles random networks with thousands of channels. Every accelerator must compile the layers
// that it has accepted. The networks aren't run, since that would take too long.

namespace quiren::test {
namespace {

using compiler::TargetId;

class LargeNetworksTest
    : public testing::TestWithParam<std::pair<TargetId::Kind, std::string_view>> {};

// Makes random networks and compiles those that the accelerator supports. If one fails, the support
// checker has accepted layers that the backend can't compile.
//
// The environment variable QUIREN_RANDOM_NETWORKS tells how many networks to make, and QUIREN_FIRST
// the number of the first one. The same number always gives the same network.
TEST_P(LargeNetworksTest, Compile) {
  const auto [target, device] = GetParam();
  const Machine machine(fmt::format(
      R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}}, "devices": {{{}}}}})",
      device));
  RegisterAll();

  // RandomZunaNetwork knows by itself what ZUNA supports. For other accelerators, it gets a
  // function that asks their backend.
  const bool isZuna = device.starts_with(R"("ZUNA")");
  const char *given = std::getenv("QUIREN_RANDOM_NETWORKS"), *start = std::getenv("QUIREN_FIRST");
  const uint32_t count = given ? std::atoi(given) : 20, first = start ? std::atoi(start) : 0;
  uint32_t numSupported = 0;
  for (uint32_t seed = first; seed < first + count; ++seed) {
    RandomZunaNetwork network(seed, isZuna ? target : TargetId::ZUNA_2_1,
                              RandomZunaNetwork::Purpose::kSizes,
                              isZuna ? RandomZunaNetwork::TakesLayer() : AskTarget(target));
    if (!network.IsTaken()) continue;
    ++numSupported;
    const std::string layers = command_proof::ToText(network.graph);
    // Sixteen networks in a row have the same optimisation level, from 0 to 3.
    const std::string level = fmt::format("--opt={}", seed / 16 % 4);
    EXPECT_TRUE(zuna_run::Compile(network, {"test", level}, nullptr, {target}).runtime)
        << "network " << seed << ", " << level << "\n"
        << layers;
  }
  if (given) std::printf("%u of %u taken\n", numSupported, count);
  // Make sure that enough networks were compiled. For a VPU, half of them have floats, which it
  // doesn't support without an FPU, so a third is enough.
  EXPECT_GT(numSupported, count / 3);
}

INSTANTIATE_TEST_SUITE_P(
    Accelerators, LargeNetworksTest,
    testing::Values(std::pair(TargetId::ZUNA_1_5, R"("ZUNA": {"version": 1005000})"),
                    std::pair(TargetId::ZUNA_1_7, R"("ZUNA": {"version": 1007000})"),
                    std::pair(TargetId::ZUNA_2_0, R"("ZUNA": {"version": 2000000})"),
                    std::pair(TargetId::ZUNA_2_1, R"("ZUNA": {"version": 2001000})"),
                    std::pair(TargetId::ZUNA_3_0, R"("ZUNA": {"version": 3000000})"),
                    std::pair(TargetId::VPU, R"("VPU": {"version": 2000000})"),
                    std::pair(TargetId::VPU_FPU,
                              R"("VPU": {"version": 2000000, "attributes": {"fpu": true}})"),
                    std::pair(TargetId::KIPU, R"("KIPU": {})")),
    [](const auto& info) { return std::string(TargetId::KindName(info.param.first)); });

}  // namespace
}  // namespace quiren::test
