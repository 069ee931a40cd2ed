#include <random>

#include "proprietary/backends/vpu/LstmOperands.h"
#include "tests/proprietary/backends/vpu/target/RandomLayers.h"

// Quantised LSTMs on the simulated vision DSP. Each layer computes one time step, and must give the
// numbers of the plain kernels. A QLSTMLayer always has the same operands, while a QLSTMV2Layer can
// leave some out.

namespace quiren::vpu {
namespace {

using namespace qir;
using test::VpuLayer;

// Makes a constant with random numbers, which are at most `limit` steps away from zero.
template <typename T>
Constant* MakeWeights(Context& context, DataType type, const Dimensions& dims, float scale,
                      int32_t limit, int32_t zeroPoint = 0) {
  static std::mt19937 random(3);
  const Shape shape(type, dims, scale, zeroPoint);
  std::vector<T> values(shape.GetNumElements());
  std::uniform_int_distribution<int32_t> distribution(-limit, limit);
  for (T& value : values) value = static_cast<T>(zeroPoint + distribution(random));
  return context.CreateConstant<T>(shape, values);
}

// Makes a QLSTMLayer with random weights. Each of the `batch` samples has `inputs` numbers, and an
// output for each of the `cells` cells.
VpuLayer MakeLstm(uint32_t batch, uint32_t inputs, uint32_t cells) {
  const auto make = [=](GraphBuilder& builder) -> Layer* {
    Context& context = builder.context;
    constexpr float kScale = 0.01f, kStep = 1.0f / 128;
    const Shape state(DataType::Int16Symmetric, {batch, cells}, 0x1p-11f);
    const Shape output(DataType::UInt8Asymmetric, {batch, cells}, kStep, 128);
    std::vector<Tensor*> operands{
        context.CreateTensor({DataType::UInt8Asymmetric, {batch, inputs}, kStep, 128})};

    // The weights of the four gates: first those for the input, then those for the previous output.
    for (const uint32_t columns : {inputs, cells}) {
      for (uint32_t gate = 0; gate < 4; ++gate) {
        operands.push_back(MakeWeights<uint8_t>(context, DataType::UInt8Asymmetric,
                                                {cells, columns}, kScale, 100, 120));
      }
    }

    // The biases of the four gates. They are added to products of the input and its weights, so
    // they need the scale of these products.
    for (uint32_t gate = 0; gate < 4; ++gate) {
      operands.push_back(
          MakeWeights<int32_t>(context, DataType::Int32Symmetric, {cells}, kScale * kStep, 20000));
    }

    // What the previous time step has left: the state of the cells, and the output.
    operands.push_back(context.CreateTensor(state));
    operands.push_back(context.CreateTensor(output));
    return builder.Create<QLSTMLayer>({state, output}, operands);
  };
  return {fmt::format("{} x {} to {}", batch, inputs, cells), make};
}

TEST(VpuRecurrentTest, LstmsGiveRightNumbers) {
  // The weights of the last layer don't fit into the DSP's memory, so it is computed in tiles.
  for (const VpuLayer& layer : {MakeLstm(/*batch=*/1, /*inputs=*/5, /*cells=*/7),
                                MakeLstm(/*batch=*/3, /*inputs=*/16, /*cells=*/9),
                                MakeLstm(/*batch=*/2, /*inputs=*/200, /*cells=*/300)}) {
    SCOPED_TRACE(layer.name);
    test::VpuNetwork network(compiler::TargetId::VPU);
    network.Add(layer, /*asInt8=*/false);  // a QLSTMLayer is always UInt8
    EXPECT_EQ(network.GetReasons(), "");
    const auto steps = network.RunAndCompare();
    ASSERT_TRUE(steps);
    EXPECT_LE(*steps, 1);  // each number may be off by one step of its type
  }
}

// The extents of a QLSTMV2Layer, and which of its optional parts it has. If there aren't as many
// outputs as cells, a projection computes the outputs from the cells.
struct Cell {
  uint32_t batch = 1, inputs = 5, cells = 7, outputs = 7;
  bool hasInputGate = true;
  bool hasPeepholes = false;               // weights by which gates read the state of the cells
  bool isNormalised = false;               // whether each gate normalises its sums
  float cellClip = 0, projectionClip = 0;  // limits of cell state and projection; 0: none
};

// Makes a QLSTMV2Layer with random weights.
VpuLayer MakeFullLstm(const Cell& cell) {
  const auto make = [=](GraphBuilder& builder) -> Layer* {
    Context& context = builder.context;
    constexpr float kStep = 1.0f / 128, kScale = 0.01f, kNormScale = 0x1p-14f;
    const bool isProjected = cell.outputs != cell.cells;
    const Shape state(DataType::Int16Symmetric, {cell.batch, cell.cells}, 0x1p-11f);

    // Without a projection, the output must have the scale and the zero point of the hidden state.
    // That zero point is 0 in Int8, and thus 128 in UInt8.
    const Shape output(DataType::UInt8Asymmetric, {cell.batch, cell.outputs},
                       isProjected ? 0.03f : kStep, isProjected ? 100 : 128);

    // Operands that aren't set below are left out.
    std::vector<Tensor*> operands(QLSTMV2Layer::kNumInputs, context.CreateInvalidTensor());
    operands[kLstmInput] =
        context.CreateTensor({DataType::UInt8Asymmetric, {cell.batch, cell.inputs}, kStep, 120});
    for (uint32_t gate = cell.hasInputGate ? kInputGate : kForgetGate; gate < kGates; ++gate) {
      operands[kFirstInputWeights + gate] = MakeWeights<int8_t>(
          context, DataType::Int8Symmetric, {cell.cells, cell.inputs}, kScale, 127);
      operands[kFirstRecurrentWeights + gate] = MakeWeights<int8_t>(
          context, DataType::Int8Symmetric, {cell.cells, cell.outputs}, kScale / 2, 127);

      // The DSP needs these scales for the biases. The biases lie between -1 and 1.
      const float biasScale = cell.isNormalised ? kNormScale / 1024 : kScale * kStep;
      operands[kFirstBias + gate] = MakeWeights<int32_t>(
          context, DataType::Int32Symmetric, {cell.cells}, biasScale, std::lround(1 / biasScale));

      if (cell.isNormalised) {
        operands[kFirstNormWeights + gate] = MakeWeights<int16_t>(context, DataType::Int16Symmetric,
                                                                  {cell.cells}, kNormScale, 20000);
      }
      // There are only three peepholes, since the cell gate has none.
      if (cell.hasPeepholes && gate != kCellGate) {
        operands[kFirstPeephole + (gate == kOutputGate ? 2 : gate)] =
            MakeWeights<int16_t>(context, DataType::Int16Symmetric, {cell.cells}, 0x1p-15f, 30000);
      }
    }
    if (isProjected) {
      operands[kProjection] = MakeWeights<int8_t>(context, DataType::Int8Symmetric,
                                                  {cell.outputs, cell.cells}, kScale, 127);
      operands[kProjectionBias] = MakeWeights<int32_t>(context, DataType::Int32Symmetric,
                                                       {cell.outputs}, kScale * kStep, 5000);
    }
    operands[kOutputState] = context.CreateTensor(output);
    operands[kCellState] = context.CreateTensor(state);

    constexpr float kGateScale = 0x1p-12f;  // needed for gates that aren't normalised
    return builder.Create<QLSTMV2Layer>({output, state, output}, operands, cell.cellClip,
                                        cell.projectionClip, kGateScale, kGateScale, kGateScale,
                                        kGateScale, /*zeroPointHiddenState=*/0,
                                        /*scaleHiddenState=*/kStep, /*selfUpdate=*/false);
  };
  return {fmt::format("{} x {} to {} to {}, input gate {}, peepholes {}, normalised {}", cell.batch,
                      cell.inputs, cell.cells, cell.outputs, cell.hasInputGate, cell.hasPeepholes,
                      cell.isNormalised),
          make};
}

TEST(VpuRecurrentTest, FullLstmsGiveRightNumbers) {
  test::ExpectVpuRuns({
      MakeFullLstm({}),
      MakeFullLstm({.batch = 3, .hasInputGate = false}),
      MakeFullLstm({.batch = 3, .hasPeepholes = true, .cellClip = 0.5f}),
      MakeFullLstm({.hasInputGate = false, .hasPeepholes = true, .isNormalised = true}),
      MakeFullLstm({.batch = 2, .outputs = 4, .isNormalised = true, .projectionClip = 0.3f}),
      // The weights of these two don't fit into the DSP's memory, so they are computed in tiles.
      MakeFullLstm({.batch = 9, .inputs = 200, .cells = 300, .outputs = 100}),
      MakeFullLstm({.batch = 2, .cells = 8, .outputs = 20000}),
  });

  // The biases of 30,000 outputs take 120,000 bytes, but the smaller memory bank has only 101,040.
  test::VpuNetwork network(compiler::TargetId::VPU);
  network.Add(MakeFullLstm({.cells = 8, .outputs = 30000}), /*asInt8=*/false);
  EXPECT_THAT(network.GetReasons(), testing::HasSubstr("Tile setup fail at the fifth part."));
}

TEST(VpuRecurrentTest, RandomFullLstmsGiveRightNumbers) {
  const auto roll = [](test::Dice& dice) {
    // At least three cells: with fewer, normalisation could divide by a difference that only comes
    // from rounding.
    Cell cell{.batch = dice.Roll(1, 40), .inputs = dice.Roll(1, 200), .cells = dice.Roll(3, 200)};
    cell.outputs = dice.Roll(0, 1) ? cell.cells : dice.Roll(1, 200);
    cell.hasInputGate = dice.Roll(0, 1);
    cell.hasPeepholes = dice.Roll(0, 1);
    cell.isNormalised = dice.Roll(0, 1);
    cell.cellClip = dice.Roll(0, 2) * 0.4f;
    cell.projectionClip = dice.Roll(0, 2) * 0.7f;
    return MakeFullLstm(cell);
  };
  test::RandomVpuLayer{"Lstm", roll}.ExpectRuns();
}

}  // namespace
}  // namespace quiren::vpu
