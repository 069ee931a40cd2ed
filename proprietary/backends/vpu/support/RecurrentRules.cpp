#include "proprietary/backends/vpu/LstmOperands.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr char kExtents[] = "extents of the operands don't fit each other";

// Checks that operand `i`, a bias, has the given scale. The DSP adds the stored bias to products
// without converting it, so it needs their scale.
void NeedBiasScale(LayerReport& report, uint32_t i, float scale) {
  const float found = report.GetInput(i).GetScale();
  report.Need(IsScaleEqual(found, scale), "bias scale ({:g}) should be {:g}", found, scale);
}

}  // namespace

namespace {

// The operands of a QLSTMLayer. After the input come the weights for the input, the weights for the
// previous output and the biases: four operands each, one for each gate. The last two operands are
// the states. Each number is the first operand of its kind.
enum QlstmOperand : uint32_t {
  kInputWeights = 1,
  kStateWeights = 5,
  kGateBiases = 9,
  kStates = 13,
};

// Returns the extents that operand `i` of a QLSTMLayer must have. It is one of the weights or
// biases.
Dimensions GetExtentsOfGateOperand(uint32_t i, uint32_t inputs, uint32_t cells) {
  if (i < kStateWeights) return {cells, inputs};  // weights for the input
  if (i < kGateBiases) return {cells, cells};     // weights for the previous output
  return {cells};                                 // biases
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer computes one time
// step of an LSTM, which has four gates for each of its cells.
void Check(const QLSTMLayer&, LayerReport& report) {
  enum Result : uint32_t { kNewState, kOutput };
  const Shape &input = report.GetInput(), &output = report.GetOutput(kOutput);

  // Input and output need the same batch, and the extents of all other tensors follow from theirs.
  const uint32_t inputs = input.Back(), cells = output.Back();
  const uint64_t inputBatch = input.GetNumElements64().value_or(0) / inputs;
  const uint64_t outputBatch = output.GetNumElements64().value_or(0) / cells;
  bool fits = inputBatch == outputBatch;
  for (const Shape* state :
       {&report.GetInput(kStates), &report.GetInput(kStates + 1), &report.GetOutput(kNewState)}) {
    fits &= state->dims() == output.dims();
  }
  for (uint32_t i = kInputWeights; i < kStates; ++i) {
    fits &= report.GetInput(i).dims() == GetExtentsOfGateOperand(i, inputs, cells);
  }
  report.Need(fits, kExtents);

  // The command has one zero point for all weights, and one factor for all sums.
  const Shape& weights = report.GetInput(kInputWeights);
  for (uint32_t i = kInputWeights; i < kGateBiases; ++i) {
    report.Need(HasSameQuantization(report.GetInput(i), weights),
                "weights should have the same zero-point and scale");
  }
  for (uint32_t i = kGateBiases; i < kStates; ++i) {
    NeedBiasScale(report, i, input.GetScale() * weights.GetScale());
  }
}

namespace {

enum Result : uint32_t { kNewOutputState, kNewCellState, kOutput };

// Returns whether a QLSTMV2Layer has the operands that the DSP needs. The input gate is optional,
// but it needs both kinds of weights and a bias.
bool HasNeededOperands(const QLSTMV2Layer& layer) {
  for (const uint32_t i : {kLstmInput, kOutputState, kCellState}) {
    if (!HasOperand(layer, i)) return false;
  }
  for (const uint32_t first : {kFirstInputWeights, kFirstRecurrentWeights, kFirstBias}) {
    for (const uint32_t gate : {kForgetGate, kCellGate, kOutputGate}) {
      if (!HasOperand(layer, first + gate)) return false;
    }
  }
  const bool hasInputGate = HasOperand(layer, kFirstInputWeights + kInputGate);
  return HasOperand(layer, kFirstRecurrentWeights + kInputGate) == hasInputGate &&
         HasOperand(layer, kFirstBias + kInputGate) == hasInputGate;
}

// Returns whether the layer has all operands that it needs, and whether the extents of all operands
// and results fit each other. All of them follow from the extents of the input and of one gate's
// recurrent weights.
bool HasSoundExtents(const QLSTMV2Layer& layer) {
  if (!HasNeededOperands(layer)) return false;
  const Shape& input = layer.GetInput(kLstmInput)->shape;
  const Shape& recurrentWeights = layer.GetInput(kFirstRecurrentWeights + kOutputGate)->shape;
  if (input.GetRank() != 2 || recurrentWeights.GetRank() != 2) return false;
  const uint32_t batch = input[0], inputs = input[1];
  const uint32_t cells = recurrentWeights[0], outputs = recurrentWeights[1];

  // Returns the extents that operand `i` must have.
  const auto getExpectedExtents = [&](uint32_t i) -> Dimensions {
    if (i == kLstmInput) return {batch, inputs};
    if (i < kFirstRecurrentWeights) return {cells, inputs};  // input weights
    if (i < kFirstPeephole) return {cells, outputs};         // recurrent weights
    if (i == kProjection) return {outputs, cells};
    if (i == kProjectionBias) return {outputs};
    if (i == kOutputState) return {batch, outputs};
    if (i == kCellState) return {batch, cells};
    return {cells};  // peepholes, biases and norm weights
  };

  // Operands that the layer doesn't have need no check.
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (HasOperand(layer, i) && layer.GetInput(i)->shape.dims() != getExpectedExtents(i)) {
      return false;
    }
  }

  // Without a projection, each cell is an output.
  return (HasOperand(layer, kProjection) || cells == outputs) &&
         layer.GetOutput(kNewOutputState)->shape.dims() == getExpectedExtents(kOutputState) &&
         layer.GetOutput(kNewCellState)->shape.dims() == getExpectedExtents(kCellState) &&
         layer.GetOutput(kOutput)->shape.dims() == getExpectedExtents(kOutputState);
}

// Checks the scales and zero points of a QLSTMV2Layer. The DSP's command doesn't have fields for
// all of them: for the others, the DSP expects certain values.
void CheckScales(const QLSTMV2Layer& layer, LayerReport& report) {
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  const float inputScale = report.GetInput().GetScale();
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    if (!HasOperand(layer, kFirstInputWeights + gate)) continue;
    const uint32_t bias = kFirstBias + gate, norm = kFirstNormWeights + gate;
    // If a gate is normalised, the scale of its bias is 1 / 1024 of the scale of its norm weights.
    // Otherwise the bias has the scale of the products of input and weights, and the DSP converts
    // the sum to a number with 12 bits behind the point.
    if (HasOperand(layer, norm)) {
      NeedBiasScale(report, bias, report.GetInput(norm).GetScale() / 1024);
    } else {
      report.Need(gateScales[gate] == 0x1p-12f, "gate scale ({:g})", gateScales[gate]);
      NeedBiasScale(report, bias,
                    inputScale * report.GetInput(kFirstInputWeights + gate).GetScale());
    }
  }
  const bool isProjected = HasOperand(layer, kProjection);
  if (isProjected && HasOperand(layer, kProjectionBias)) {
    NeedBiasScale(report, kProjectionBias,
                  layer.scaleHiddenState * report.GetInput(kProjection).GetScale());
  }

  // The passes convert outputs and output states from UInt8 to Int8, which has lower zero points.
  const auto getZeroPoint = [](const Shape& shape) {
    return shape.GetZeroPoint() - (shape.type == DataType::UInt8Asymmetric ? 128 : 0);
  };
  const Shape& state = report.GetInput(kOutputState);
  const float scale = isProjected ? state.GetScale() : layer.scaleHiddenState;
  const int32_t zeroPoint = isProjected ? getZeroPoint(state) : layer.zeroPointHiddenState;
  for (const uint32_t i : {kNewOutputState, kOutput}) {
    const Shape& output = report.GetOutput(i);
    report.Need(output.GetScale() == scale, "output scale ({:g})", output.GetScale());
    report.Need(getZeroPoint(output) == zeroPoint, "output zeropoint ({})", output.GetZeroPoint());
  }
  const Shape& newCellState = report.GetOutput(kNewCellState);
  report.Need(report.GetInput(kCellState).GetScale() == newCellState.GetScale(),
              "cell state scale ({:g})", newCellState.GetScale());
}

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer computes one time
// step of an LSTM, and has many optional operands.
void Check(const QLSTMV2Layer& layer, LayerReport& report) {
  report.Need(!AsConstant(layer.GetInput(kLstmInput)),
              "QuantFullLSTM input should not be a constant.");
  report.Need(!layer.selfUpdate, "states that the layer keeps are unsupported");
  if (!report.Need(HasSoundExtents(layer), kExtents)) return;
  CheckScales(layer, report);

  // Int8 weights need a zero point of 0.
  constexpr uint32_t kAllWeights[] = {kFirstInputWeights + kForgetGate,
                                      kFirstInputWeights + kCellGate,
                                      kFirstInputWeights + kOutputGate,
                                      kFirstRecurrentWeights + kForgetGate,
                                      kFirstRecurrentWeights + kCellGate,
                                      kFirstRecurrentWeights + kOutputGate,
                                      kFirstInputWeights + kInputGate,
                                      kFirstRecurrentWeights + kInputGate,
                                      kProjection};
  for (const uint32_t i : kAllWeights) {
    if (!HasOperand(layer, i) || report.GetInput(i).type != DataType::Int8Asymmetric) continue;
    report.NeedInRange("Asymmetric Int8 zeropoint", report.GetInput(i).GetZeroPoint(), 0, 0);
  }

  // These optional operands can't be inputs of the graph.
  constexpr std::pair<uint32_t, const char*> kOptionalOperands[] = {
      {kFirstInputWeights, "Input2InputWeight"},
      {kFirstRecurrentWeights, "Recurrent2InputWeight"},
      {kFirstBias, "InputGateBias"},
      {kProjection, "ProjectionWeight"},
      {kProjectionBias, "ProjectionBias"},
      {kFirstNormWeights + kInputGate, "InNormWeight"},
      {kFirstNormWeights + kForgetGate, "ForgetNormWeight"},
      {kFirstNormWeights + kCellGate, "CellNormWeight"},
      {kFirstNormWeights + kOutputGate, "OutNormWeight"}};
  for (const auto& [i, name] : kOptionalOperands) {
    const Tensor* tensor = layer.GetInput(i);
    report.Need(!tensor || !tensor->IsInput(),
                "!qir::isa<qir::Input>(qir.Get{0}()) "
                "Optional tensor {0} should not be a input tensor.",
                name);
  }
}

}  // namespace quiren::vpu
