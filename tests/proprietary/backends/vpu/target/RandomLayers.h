#pragma once

#include "qir/Validation.h"
#include "tests/support/GraphTest.h"
#include "tests/support/VpuNetwork.h"

namespace quiren::test {

// How far results may be from those of the plain kernels: not at all, or by one step of their
// scale. These are values for the parameter `steps` of MakeVpuLayer().
inline constexpr float kExact = 0, kOneStep = 1;

// Random numbers for the parameters of a layer. The same seed always gives the same numbers.
class Dice {
 public:
  explicit Dice(uint32_t seed) : random_(seed) {}

  // Returns a random number from `low` to `high`. Most are at most `low` + 8.
  uint32_t Roll(uint32_t low, uint32_t high) {
    const uint32_t limit = random_() % 4 == 0 ? high : std::min(high, low + 8);
    return low + random_() % (limit - low + 1);
  }
  // Returns the extents of a tensor with `rank` axes. They are at most 60, but sometimes, one of
  // them is much larger. A tensor with four axes has up to three images.
  qir::Dimensions RollExtents(uint32_t rank) {
    qir::Dimensions extents;
    for (uint32_t i = 0; i < rank; ++i) extents.push_back(Roll(1, i == 0 && rank == 4 ? 3 : 60));
    if (Roll(0, 15) == 0) {
      // Make one axis very long, but not the batch of a tensor with four axes. Normally, the tensor
      // still has at most 400000 elements.
      uint32_t& extent = extents[Roll(rank == 4, rank - 1)];
      const uint32_t others = extents.GetNumElements() / extent;
      extent = std::max(1u, std::min(20000u, 400000 / others) / Roll(1, 9));
    }
    return extents;
  }
  // Returns a scale from 0.01 to 0.2, and a zero point for UInt8.
  qir::QuantInfo RollQuantisation() {
    const float scale = 0.01f * (1 + random_() % 20);
    return qir::QuantInfo(scale, random_() % 256);
  }

 private:
  std::mt19937 random_;
};

// Returns the extents as text for MakeVpuLayer(), such as "[2,5]".
inline std::string GetExtentsText(const qir::Dimensions& extents) {
  std::string text;
  for (const uint32_t extent : extents) text += (text.empty() ? "" : ",") + std::to_string(extent);
  return "[" + text + "]";
}
// Returns the text with which MakeVpuLayer() makes a UInt8 tensor, such as "u8a[2,5]*0.1+9" for the
// extents 2 and 5, the scale 0.1 and the zero point 9.
inline std::string GetUInt8Text(const qir::Dimensions& extents, const qir::QuantInfo& quant) {
  return fmt::format("u8a{}*{}+{}", GetExtentsText(extents), quant.GetScale(),
                     quant.GetZeroPoint());
}

// Adds an activation behind the layer, which may become part of the layer's command. `kind` is 0
// for a ReLU, 1 for a ReLU1 and 2 for a ReLU6. With a larger `kind`, this function adds nothing.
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
// only a part of them. Changes nothing if the layer would then be invalid or unsupported.
inline void FitResult(VpuNetwork& network, Dice& dice) {
  if (network.graph.outputs.size() != 1) return;
  qir::Tensor& result = *network.graph.outputs[0]->GetInput(0);
  const qir::Shape given = result.shape;
  if (!given.IsQuantized()) return;

  // Compute the results as Float32, which cuts none of them off.
  result.shape = {qir::DataType::Float32, given};
  const float limit = network.GetLimit(network.graph);
  const auto numbers = GraphRunner::Run(network.graph, -limit, limit)[0];
  const auto [lowest, highest] = std::ranges::minmax(numbers);

  // Choose the range of the type. Each end is moved towards 0 in one of four cases, so that the
  // type cuts off some numbers.
  const auto chooseEnd = [&](float end) {
    return dice.Roll(0, 3) ? end : end * dice.Roll(0, 3) / 4;
  };
  const float low = chooseEnd(lowest), high = chooseEnd(highest);
  if (low < 0 || high > 0) result.shape = FitType(given.type, given, low, high);
  if (!qir::ValidateLayer(*result.GetProducer()) || !network.GetReasons().empty()) {
    result.shape = given;
  }
}

// A kind of layer for tests with random extents, axes and quantisations.
struct RandomVpuLayer {
  const char* name;
  VpuLayer (*roll)(Dice&);  // makes a random layer of this kind

  // Makes 30 random layers of this kind, or as many as the environment variable
  // QUIREN_RANDOM_LAYERS says. Expects those that the vision DSP supports to run on the simulated
  // DSP, and to give the numbers of the plain kernels. At least a third must be supported.
  void ExpectRuns() const {
    const char* wanted = std::getenv("QUIREN_RANDOM_LAYERS");
    const uint32_t count = wanted ? std::atoi(wanted) : 30;
    uint32_t supported = 0;
    for (uint32_t seed = 0; seed < count; ++seed) {
      Dice dice(seed);
      const VpuLayer layer = roll(dice);
      SCOPED_TRACE(fmt::format("{}, seed {}", layer.name, seed));

      // Make a network of the layer, often with an activation behind it.
      VpuNetwork network(compiler::TargetId::VPU);
      network.Add(layer, /*asInt8=*/dice.Roll(0, 1));
      if (dice.Roll(0, 1)) FitResult(network, dice);
      AddActivation(network, dice.Roll(0, 5));
      if (!network.GetReasons().empty()) continue;  // the DSP doesn't support it
      ++supported;

      // `steps` is the largest difference from the plain kernels.
      const auto steps = network.RunAndCompare();
      ASSERT_TRUE(steps);
      EXPECT_LE(*steps, layer.steps + 0.01f);
    }
    EXPECT_GE(supported, count / 3);
  }
};

}  // namespace quiren::test
