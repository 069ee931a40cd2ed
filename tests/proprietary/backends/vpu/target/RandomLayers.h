#pragma once

#include "qir/Validation.h"
#include "tests/support/GraphTest.h"
#include "tests/support/VpuNetwork.h"

namespace quiren::test {

class Dice {
 public:
  explicit Dice(uint32_t seed) : random_(seed) {}

  // Returns a random number from `low` to `high`. Most are at most `low` + 8.
  uint32_t Roll(uint32_t low, uint32_t high) {
    const uint32_t limit = random_() % 4 == 0 ? high : std::min(high, low + 8);
    return low + random_() % (limit - low + 1);
  }
  qir::Dimensions RollExtents(uint32_t rank) {
    qir::Dimensions extents;
    for (uint32_t i = 0; i < rank; ++i) extents.push_back(Roll(1, i == 0 && rank == 4 ? 3 : 60));
    if (Roll(0, 15) == 0) {  // a very long one
      uint32_t& extent = extents[Roll(rank == 4, rank - 1)];
      const uint32_t others = extents.GetNumElements() / extent;
      extent = std::max(1u, std::min(20000u, 400000 / others) / Roll(1, 9));
    }
    return extents;
  }
  qir::QuantInfo RollQuantisation() {
    const float scale = 0.01f * (1 + random_() % 20);
    return qir::QuantInfo(scale, random_() % 256);
  }

 private:
  std::mt19937 random_;
};

inline std::string Write(const qir::Dimensions& extents) {
  std::string text;
  for (const uint32_t extent : extents) text += (text.empty() ? "" : ",") + std::to_string(extent);
  return "[" + text + "]";
}
inline std::string WriteBytes(const qir::Dimensions& extents, const qir::QuantInfo& quant) {
  return fmt::format("u8a{}*{}+{}", Write(extents), quant.GetScale(), quant.GetZeroPoint());
}

// Adds an activation behind the layer, which may become part of the layer's command.
inline void AddActivation(VpuNetwork& network, uint32_t kind) {
  qir::OutputLayer& output = *network.graph.outputs[0];
  qir::Tensor* result = output.GetInput(0);
  if (!result->shape.IsQuantized() || kind > 2) return;
  qir::GraphBuilder builder = qir::GraphBuilder::Before(network.context, output);
  const qir::Shape& shape = result->shape;
  qir::Layer* activation =
      kind == 0   ? static_cast<qir::Layer*>(builder.Create<qir::ReLULayer>(shape, result))
      : kind == 1 ? static_cast<qir::Layer*>(builder.Create<qir::ReLU1Layer>(shape, result))
                  : static_cast<qir::Layer*>(builder.Create<qir::ReLU6Layer>(shape, result));
  output.GetInputs()[0].Set(activation->GetOutput());
}

// Gives the result a scale and a zero point that suit the numbers that it really has, or sometimes
// only a part of them. Leaves those of the layer if it isn't valid or not supported with others.
inline void FitResult(VpuNetwork& network, Dice& dice) {
  if (network.graph.outputs.size() != 1) return;
  qir::Tensor& result = *network.graph.outputs[0]->GetInput(0);
  const qir::Shape given = result.shape;
  if (!given.IsQuantized()) return;
  result.shape = {qir::DataType::Float32, given};
  const float limit = network.GetLimit(network.graph);
  const auto numbers = GraphRunner::Run(network.graph, -limit, limit)[0];
  const auto [lowest, highest] = std::ranges::minmax(numbers);
  const auto draw = [&](float end) { return dice.Roll(0, 3) ? end : end * dice.Roll(0, 3) / 4; };
  const float low = draw(lowest), high = draw(highest);
  if (low < 0 || high > 0) result.shape = FitType(given.type, given, low, high);
  if (!qir::ValidateLayer(*result.GetProducer()) || !network.GetReasons().empty()) {
    result.shape = given;
  }
}

// A kind of layer with random extents, axes and quantisations. What the vision DSP takes must run,
// and give the numbers of the plain kernels. QUIREN_RANDOM_LAYERS says how many there are of a
// kind.
struct RandomVpuLayer {
  const char* name;
  VpuLayer (*roll)(Dice&);

  void ExpectRuns() const {
    const char* wanted = std::getenv("QUIREN_RANDOM_LAYERS");
    const uint32_t count = wanted ? std::atoi(wanted) : 30;
    uint32_t runs = 0;
    for (uint32_t seed = 0; seed < count; ++seed) {
      Dice dice(seed);
      const VpuLayer layer = roll(dice);
      SCOPED_TRACE(fmt::format("{}, seed {}", layer.name, seed));
      VpuNetwork network(compiler::TargetId::VPU);
      network.Add(layer, /*asInt8=*/dice.Roll(0, 1));
      if (dice.Roll(0, 1)) FitResult(network, dice);
      AddActivation(network, dice.Roll(0, 5));
      if (!network.GetReasons().empty()) continue;
      ++runs;
      const auto steps = network.RunAndCompare();
      ASSERT_TRUE(steps);
      EXPECT_LE(*steps, layer.steps + 0.01f);
    }
    EXPECT_GE(runs, count / 3);
  }
};

}  // namespace quiren::test
