#pragma once

#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaRun.h"

// Checks that random networks which ZUNA computes tile by tile give the same results as without
// tiles. Tests derive from TiledNetworksTest, and only have to cut the network into tiles.

namespace quiren::test {

using namespace zuna_run;  // NOLINT: this is what the tests are about

// Compares the outputs `a` with the expected ones, `b`. Returns a text about the first number that
// differs by more than the tolerance of its output, or an empty text if there is none.
inline std::string FindDifference(const std::optional<std::vector<Values>>& a,
                                  const std::optional<std::vector<Values>>& b,
                                  const std::vector<float>& tolerances) {
  if (!a || !b || a->size() != b->size()) return "there are no results";
  for (size_t i = 0; i < a->size(); ++i) {
    if ((*a)[i].size() != (*b)[i].size()) return fmt::format("output {} has a wrong size", i);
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
  using Network = RandomZunaNetwork;

  // Runs random networks as a whole and in tiles, and expects the same results. Makes `count`
  // networks, or as many as the environment variable QUIREN_RANDOM_PLANS says. QUIREN_FIRST is the
  // seed of the first one. `side` limits the rows and columns of their images, as in
  // RandomZunaNetwork. `compile(network, seed)` cuts a network into tiles, calls NoteTiles, and
  // returns a runtime that is ready to run it.
  template <typename F>
  void CompareWithPlainNetworks(uint32_t count, uint32_t side, F compile) {
    const char* givenCount = std::getenv("QUIREN_RANDOM_PLANS");
    const char* givenFirst = std::getenv("QUIREN_FIRST");
    const uint32_t first = givenFirst ? std::atoi(givenFirst) : 0;
    if (givenCount) count = std::atoi(givenCount);
    uint32_t compared = 0;
    for (uint32_t i = first; i < first + count; ++i) {
      Network plain(i, target, Network::Purpose::kNumbers, {}, side);
      if (!plain.IsTaken()) continue;
      const std::string layers = command_proof::ToText(plain.graph);
      const NetworkExample example(plain.graph, GraphRunner::Functions::kInLines);

      // Some layers round differently in tiles: a result halfway between two numbers can become the
      // other one. Then the results needn't be the same, but have to be within the tolerance.
      const bool roundsOtherwise = llvm::any_of(plain.graph, [&](const qir::Layer& layer) {
        // Before ZUNA 3.0, scales of resizes are a little too large, as much as extents need it.
        const auto* resize = layer.As<qir::ResizeLayer>();
        if (resize && resize->mode == qir::ResizeMode::kBilinear) {
          return target != TargetId::ZUNA_3_0;
        }
        // Means of 16 bits in finer steps are convolutions where there is no padding, as in tiles.
        const auto* pool = layer.As<qir::AvgPool2DLayer>();
        return pool && pool->padding.IsNonZero() &&
               BaseType(pool->GetOutput()->shape.type) == qir::DataType::Int16;
      });

      // Run the network as a whole. Leave it out if its results are wrong already.
      std::vector<float> roundings, tolerances;
      for (const qir::OutputLayer* output : plain.graph.outputs) {
        roundings.push_back(1.01f * plain.GetTolerance(*output->GetInput(0)));
        tolerances.push_back(roundsOtherwise ? roundings.back() : 0);
      }
      const auto runtime = Compile(plain).runtime;
      const auto expected = runtime ? example.Infer(*runtime) : std::nullopt;
      if (FindDifference(expected, example.outputs, roundings) != "") continue;
      ++compared;

      // Run the same network in tiles. The same seed gives the same network.
      hasTiles = false;
      tiles.clear();
      Network network(i, target, Network::Purpose::kNumbers, {}, side);
      const auto computed = compile(network, i);
      if (!hasTiles) continue;
      ++planned;
      ASSERT_TRUE(computed) << "network " << i << "\n" << layers << "became\n" << tiles;
      ASSERT_EQ(FindDifference(example.Infer(*computed), expected, tolerances), "")
          << "network " << i << "\n"
          << layers << "became\n"
          << tiles;
    }
    if (givenCount) {
      std::printf("%u planned so far; %u networks in this round\n", planned, compared);
    }
  }

  // Notes whether the graph was cut into tiles, which adds layers. Before, it had `layersBefore`.
  void NoteTiles(const qir::Graph& graph, size_t layersBefore) {
    if (graph.size() == layersBefore) return;
    hasTiles = true;
    tiles += command_proof::ToText(graph);
  }

  // If no network had tiles, the test has compared nothing.
  void TearDown() override { EXPECT_GT(planned, 0u); }

  uint32_t planned = 0;  // how many networks had tiles so far
  bool hasTiles = false;
  std::string tiles;  // the layers of the graph in tiles, for messages
};

}  // namespace quiren::test
