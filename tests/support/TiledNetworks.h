#pragma once

#include "tests/support/RandomZunaNetwork.h"
#include "tests/support/ZunaRun.h"

// Networks that are computed tile by tile, on the accelerator: they give the bytes of those that
// aren't.

namespace quiren::test {

using namespace zuna_run;  // NOLINT: this is what the tests are about

// Where the first number is that differs by more than its output may.
inline std::string FindDifference(const std::optional<std::vector<Values>>& a,
                                  const std::optional<std::vector<Values>>& b,
                                  const std::vector<float>& tolerances) {
  if (!a || !b || a->size() != b->size()) return "there are no results";
  for (size_t i = 0; i < a->size(); ++i) {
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

  // `count` networks, or as many as QUIREN_RANDOM_PLANS says. `compile` takes a seed and answers
  // whether there were tiles, and what to compare with the plain network.
  template <typename F>
  void CompareWithPlainNetworks(uint32_t count, uint32_t side, F compile) {
    const char* given = std::getenv("QUIREN_RANDOM_PLANS");
    const char* start = std::getenv("QUIREN_FIRST");
    const uint32_t first = start ? std::atoi(start) : 0;
    if (given) count = std::atoi(given);
    uint32_t taken = 0;
    for (uint32_t i = first; i < first + count; ++i) {
      Network plain(i, target, Network::Purpose::kNumbers, {}, side);
      if (!plain.IsTaken()) continue;
      const std::string layers = command_proof::ToText(plain.graph);
      const NetworkExample example(plain.graph, GraphRunner::Functions::kInLines);
      // What lies halfway between two numbers can become the other one.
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
      std::vector<float> roundings, tolerances;
      for (const qir::OutputLayer* output : plain.graph.outputs) {
        roundings.push_back(1.01f * plain.GetTolerance(*output->GetInput(0)));
        tolerances.push_back(roundsOtherwise ? roundings.back() : 0);
      }
      const auto runtime = Compile(plain).runtime;
      const auto expected = runtime ? example.Infer(*runtime) : std::nullopt;
      // Where that is wrong already, tiles aren't to blame.
      if (FindDifference(expected, example.outputs, roundings) != "") continue;
      ++taken;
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
    if (given) std::printf("%u planned so far; %u networks in this round\n", planned, taken);
  }

  // Compares the graph with what it was.
  void NoteTiles(const qir::Graph& graph, size_t layersBefore) {
    if (graph.size() == layersBefore) return;
    hasTiles = true;
    tiles += command_proof::ToText(graph);
  }

  void TearDown() override { EXPECT_GT(planned, 0u); }

  uint32_t planned = 0;
  bool hasTiles = false;
  std::string tiles;
};

}  // namespace quiren::test
