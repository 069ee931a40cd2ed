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

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer computes one time
// step of an LSTM, which has four gates for each of its cells.
void Check(const QLSTMLayer&, LayerReport& report) {
  // Each gate has two kinds of weights and a bias. For each of these, the enumeration has the
  // operand of the first gate; those of the other three follow it.
  enum Operand : uint32_t {
    kInput = 0,
    kWeightsForInput = 1,
    kWeightsForOutput = 5,  // for the output of the previous time step
    kBias = 9,
    kCellState = 13,
    kPreviousOutput = 14,
  };
  enum Result : uint32_t { kNewCellState, kOutput };
  const Shape &input = report.GetInput(kInput), &output = report.GetOutput(kOutput);

  // Input and output need the same batch, and the extents of all other tensors follow from theirs.
  const uint32_t inputs = input.Back(), cells = output.Back();
  const uint64_t inputBatch = input.GetNumElements64().value_or(0) / inputs;
  const uint64_t outputBatch = output.GetNumElements64().value_or(0) / cells;
  bool fits = inputBatch == outputBatch;
  fits &= report.GetInput(kCellState).dims() == output.dims();
  fits &= report.GetInput(kPreviousOutput).dims() == output.dims();
  fits &= report.GetOutput(kNewCellState).dims() == output.dims();
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    fits &= report.GetInput(kWeightsForInput + gate).dims() == Dimensions{cells, inputs};
    fits &= report.GetInput(kWeightsForOutput + gate).dims() == Dimensions{cells, cells};
    fits &= report.GetInput(kBias + gate).dims() == Dimensions{cells};
  }
  report.Need(fits, kExtents);

  // The command has one zero point for all weights, and one factor for all sums of products.
  const Shape& weights = report.GetInput(kWeightsForInput);
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    for (const uint32_t first : {kWeightsForInput, kWeightsForOutput}) {
      report.Need(HasSameQuantization(report.GetInput(first + gate), weights),
                  "weights should have the same zero-point and scale");
    }
  }

  // Each gate adds its bias to products of the input and the gate's weights. So the bias needs the
  // scale of these products.
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    NeedBiasScale(report, kBias + gate, input.GetScale() * weights.GetScale());
  }
}

namespace {

enum Result : uint32_t { kNewOutputState, kNewCellState, kOutput };

// Returns whether a QLSTMV2Layer has the operands that the DSP needs. The input gate is optional:
// its input weights, its recurrent weights and its bias must be either all present or all missing.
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

// Returns whether operand `i` is one of the four that begin with `first`: one for each gate.
bool IsOperandOfGate(uint32_t i, uint32_t first) { return first <= i && i < first + kGates; }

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
    if (IsOperandOfGate(i, kFirstInputWeights)) return {cells, inputs};
    if (IsOperandOfGate(i, kFirstRecurrentWeights)) return {cells, outputs};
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

// Checks the scale of a gate's bias and, if the gate isn't normalised, also `gateScale`, the scale
// that the layer gives the gate's sums.
void CheckScalesOfGate(uint32_t gate, float gateScale, const QLSTMV2Layer& layer,
                       LayerReport& report) {
  const uint32_t bias = kFirstBias + gate;

  // If the gate is normalised, its bias needs 1 / 1024 of the scale of the norm weights.
  const uint32_t normWeights = kFirstNormWeights + gate;
  if (HasOperand(layer, normWeights)) {
    NeedBiasScale(report, bias, report.GetInput(normWeights).GetScale() / 1024);
    return;
  }

  // Otherwise, the DSP converts the gate's sums to numbers with 12 bits behind the point.
  report.Need(gateScale == 0x1p-12f, "gate scale ({:g})", gateScale);

  // The bias is added to products of the input and its weights, so it needs their scale.
  const float weightScale = report.GetInput(kFirstInputWeights + gate).GetScale();
  NeedBiasScale(report, bias, report.GetInput(kLstmInput).GetScale() * weightScale);
}

// Checks that each bias has the scale that the DSP expects. For each gate that isn't normalised,
// also checks the scale that the layer gives the gate's sums.
void CheckScalesOfBiases(const QLSTMV2Layer& layer, LayerReport& report) {
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    // The layer may lack the input gate.
    const bool hasGate = HasOperand(layer, kFirstInputWeights + gate);
    if (hasGate) CheckScalesOfGate(gate, gateScales[gate], layer, report);
  }

  // The bias of the projection is added to products of the hidden state and the projection's
  // weights, so it needs their scale.
  if (HasOperand(layer, kProjection) && HasOperand(layer, kProjectionBias)) {
    const float weightScale = report.GetInput(kProjection).GetScale();
    NeedBiasScale(report, kProjectionBias, layer.scaleHiddenState * weightScale);
  }
}

// Returns the zero point that an output or an output state has for the DSP. The passes convert such
// tensors from UInt8 to Int8, where the zero point is 128 less.
int32_t GetZeroPointForDsp(const Shape& shape) {
  const bool isUInt8 = shape.type == DataType::UInt8Asymmetric;
  return isUInt8 ? shape.GetZeroPoint() - 128 : shape.GetZeroPoint();
}

// Checks the scales and zero points of the results. The DSP's command has no fields for them: they
// follow from those of the hidden state or of the previous time step.
void CheckScalesOfResults(const QLSTMV2Layer& layer, LayerReport& report) {
  // Without a projection, the output is the hidden state of the LSTM. With one, it gets the scale
  // and the zero point of the previous output.
  float scale = layer.scaleHiddenState;
  int32_t zeroPoint = layer.zeroPointHiddenState;
  if (HasOperand(layer, kProjection)) {
    const Shape& previousOutput = report.GetInput(kOutputState);
    scale = previousOutput.GetScale();
    zeroPoint = GetZeroPointForDsp(previousOutput);
  }

  // The layer returns its output twice: as kOutput, and as kNewOutputState for the next time step.
  for (const uint32_t i : {kNewOutputState, kOutput}) {
    const Shape& output = report.GetOutput(i);
    report.Need(output.GetScale() == scale, "output scale ({:g})", output.GetScale());
    report.Need(GetZeroPointForDsp(output) == zeroPoint, "output zeropoint ({})",
                output.GetZeroPoint());
  }

  // The new cell state has the scale of the previous one.
  const float cellScale = report.GetInput(kCellState).GetScale();
  const float newCellScale = report.GetOutput(kNewCellState).GetScale();
  report.Need(newCellScale == cellScale, "cell state scale ({:g})", newCellScale);
}

// Checks that Int8 weights for the input, for the previous output and for the projection have a
// zero point of 0.
void CheckWeightsOfLstm(const QLSTMV2Layer& layer, LayerReport& report) {
  // The order of these operands only decides in which order the log lists wrong zero points.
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
}

// Rejects the layer if an optional operand other than a peephole is an input of the graph, which
// isn't supported.
void CheckOptionalOperands(const QLSTMV2Layer& layer, LayerReport& report) {
  constexpr std::pair<uint32_t, const char*> kOptionalOperands[] = {
      {kFirstInputWeights + kInputGate, "Input2InputWeight"},
      {kFirstRecurrentWeights + kInputGate, "Recurrent2InputWeight"},
      {kFirstBias + kInputGate, "InputGateBias"},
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

}  // namespace

// Adds to `report` why the DSP can't compute the layer, if it can't. The layer computes one time
// step of an LSTM, and has many optional operands.
void Check(const QLSTMV2Layer& layer, LayerReport& report) {
  report.Need(!AsConstant(layer.GetInput(kLstmInput)),
              "QuantFullLSTM input should not be a constant.");
  report.Need(!layer.selfUpdate, "states that the layer keeps are unsupported");
  if (!report.Need(HasSoundExtents(layer), kExtents)) return;
  CheckScalesOfBiases(layer, report);
  CheckScalesOfResults(layer, report);
  CheckWeightsOfLstm(layer, report);
  CheckOptionalOperands(layer, report);
}

}  // namespace quiren::vpu
