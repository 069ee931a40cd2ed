#include "proprietary/backends/vpu/LstmOperands.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr char kExtents[] = "extents of the operands don't fit each other";

// A bias is added to a sum as it is stored, so it needs the scale of that sum.
void NeedBiasScale(LayerReport& report, uint32_t i, float scale) {
  const float found = report.GetInput(i).GetScale();
  report.Need(IsScaleEqual(found, scale), "bias scale ({:g}) should be {:g}", found, scale);
}

}  // namespace

void Check(const QLSTMLayer&, LayerReport& report) {
  // After the input come the weights for the input, the weights for the previous output and the
  // biases: four operands each, one for each gate. The last two operands are the states.
  constexpr uint32_t kInputWeights = 1, kStateWeights = 5, kGateBiases = 9, kStates = 13;
  enum Result : uint32_t { kNewState, kOutput };
  const Shape &input = report.GetInput(), &output = report.GetOutput(kOutput);
  const uint32_t inputs = input.Back(), cells = output.Back();
  bool fits = input.GetNumElements64().value_or(0) / inputs ==
              output.GetNumElements64().value_or(0) / cells;
  for (const Shape* state :
       {&report.GetInput(kStates), &report.GetInput(kStates + 1), &report.GetOutput(kNewState)}) {
    fits &= state->dims() == output.dims();
  }
  for (uint32_t i = kInputWeights; i < kStates; ++i) {
    const Dimensions expected = i < kStateWeights ? Dimensions{cells, inputs}
                                : i < kGateBiases ? Dimensions{cells, cells}
                                                  : Dimensions{cells};
    fits &= report.GetInput(i).dims() == expected;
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

constexpr uint32_t kInput = 0;  // LstmOperands.h has the other operands

// Returns whether the layer has all operands that it needs, and whether the extents of all operands
// and results fit each other.
bool HasSoundExtents(const QLSTMV2Layer& layer) {
  // Input, weights, biases and states. Operands 1, 5 and 12 belong to the input gate, which is
  // optional.
  for (const uint32_t i : {0, 2, 3, 4, 6, 7, 8, 13, 14, 15, 18, 19}) {
    if (!HasOperand(layer, i)) return false;
  }
  const bool hasInputGate = HasOperand(layer, kWeights);
  if (HasOperand(layer, kRecurrentWeights) != hasInputGate ||
      HasOperand(layer, kBiases) != hasInputGate) {
    return false;
  }

  const Shape& input = layer.GetInput(kInput)->shape;
  const Shape& recurrent = layer.GetInput(kRecurrentWeights + 3)->shape;  // of the output gate
  if (input.GetRank() != 2 || recurrent.GetRank() != 2) return false;
  const uint32_t batch = input[0], inputs = input[1], cells = recurrent[0], outputs = recurrent[1];
  const auto getExpectedExtents = [&](uint32_t i) -> Dimensions {
    if (i == kInput) return {batch, inputs};
    if (i < kRecurrentWeights) return {cells, inputs};
    if (i < kPeepholes) return {cells, outputs};
    if (i == kProjection) return {outputs, cells};
    if (i == kProjectionBias) return {outputs};
    if (i == kOutputState) return {batch, outputs};
    if (i == kCellState) return {batch, cells};
    return {cells};
  };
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

// Checks the scales and zero points that the record has no fields for: the DSP expects certain
// values.
void CheckScales(const QLSTMV2Layer& layer, LayerReport& report) {
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  const float inputScale = report.GetInput().GetScale();
  for (uint32_t gate = 0; gate < 4; ++gate) {
    if (!HasOperand(layer, kWeights + gate)) continue;
    const uint32_t bias = kBiases + gate, norm = kNormWeights + gate;
    // If a gate is normalised, its bias has the scale of the norm weights, with 10 more bits.
    // Otherwise the bias has the scale of the products of input and weights, and the DSP converts
    // the sum to a number with 12 bits behind the point.
    if (HasOperand(layer, norm)) {
      NeedBiasScale(report, bias, report.GetInput(norm).GetScale() / 1024);
    } else {
      report.Need(gateScales[gate] == 0x1p-12f, "gate scale ({:g})", gateScales[gate]);
      NeedBiasScale(report, bias, inputScale * report.GetInput(kWeights + gate).GetScale());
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

void Check(const QLSTMV2Layer& layer, LayerReport& report) {
  report.Need(!AsConstant(layer.GetInput(kInput)), "QuantFullLSTM input should not be a constant.");
  report.Need(!layer.selfUpdate, "states that the layer keeps are unsupported");
  if (!report.Need(HasSoundExtents(layer), kExtents)) return;
  CheckScales(layer, report);

  // The weights of the gates, those of the optional input gate last, and of the projection.
  for (const uint32_t i : {2, 3, 4, 6, 7, 8, 1, 5, 16}) {
    if (!HasOperand(layer, i) || report.GetInput(i).type != DataType::Int8Asymmetric) continue;
    report.NeedInRange("Asymmetric Int8 zeropoint", report.GetInput(i).GetZeroPoint(), 0, 0);
  }

  constexpr std::pair<uint32_t, const char*> kOptional[] = {
      {kWeights, "Input2InputWeight"},
      {kRecurrentWeights, "Recurrent2InputWeight"},
      {kBiases, "InputGateBias"},
      {kProjection, "ProjectionWeight"},
      {kProjectionBias, "ProjectionBias"},
      {kNormWeights, "InNormWeight"},
      {kNormWeights + 1, "ForgetNormWeight"},
      {kNormWeights + 2, "CellNormWeight"},
      {kNormWeights + 3, "OutNormWeight"}};
  for (const auto& [i, name] : kOptional) {
    const Tensor* tensor = layer.GetInput(i);
    report.Need(!tensor || !tensor->IsInput(),
                "!qir::isa<qir::Input>(qir.Get{0}()) "
                "Optional tensor {0} should not be a input tensor.",
                name);
  }
}

}  // namespace quiren::vpu
