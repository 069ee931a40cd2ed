#include "proprietary/backends/vpu/LstmOperands.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr char kExtents[] = "extents of the operands don't fit each other";

// A bias has to count in the steps of the sums that it is added to.
void NeedBiasScale(LayerReport& report, uint32_t i, float scale) {
  const float found = report.GetInput(i).GetScale();
  report.Need(IsScaleEqual(found, scale), "bias scale ({:g}) should be {:g}", found, scale);
}

}  // namespace

void Check(const QLSTMLayer&, LayerReport& report) {
  const Shape &input = report.GetInput(), &output = report.GetOutput(1);
  const uint32_t inputs = input.Back(), cells = output.Back();
  bool fits = input.GetNumElements64().value_or(0) / inputs ==
              output.GetNumElements64().value_or(0) / cells;
  for (const Shape* state : {&report.GetInput(13), &report.GetInput(14), &report.GetOutput(0)}) {
    fits &= state->dims() == output.dims();
  }
  for (uint32_t i = 1; i <= 12; ++i) {
    const Dimensions expected = i <= 4   ? Dimensions{cells, inputs}
                                : i <= 8 ? Dimensions{cells, cells}
                                         : Dimensions{cells};
    fits &= report.GetInput(i).dims() == expected;
  }
  report.Need(fits, kExtents);
  // The command has one zero point for all weights, and one factor for all sums.
  const Shape& weights = report.GetInput(1);
  for (uint32_t i = 1; i <= 8; ++i) {
    report.Need(HasSameQuantization(report.GetInput(i), weights),
                "weights should have the same zero-point and scale");
  }
  for (uint32_t i = 9; i <= 12; ++i) {
    NeedBiasScale(report, i, input.GetScale() * weights.GetScale());
  }
}

namespace {

// Operands that only some cells have are checked where they are there.
bool HasSoundExtents(const QLSTMV2Layer& layer) {
  for (const uint32_t i : {0, 2, 3, 4, 6, 7, 8, 13, 14, 15, 18, 19}) {
    if (!HasOperand(layer, i)) return false;
  }
  const bool hasInputGate = HasOperand(layer, kWeights);
  if (HasOperand(layer, kRecurrentWeights) != hasInputGate ||
      HasOperand(layer, kBiases) != hasInputGate) {
    return false;
  }
  const Shape &input = layer.GetInput(0)->shape, &recurrent = layer.GetInput(8)->shape;
  if (input.GetRank() != 2 || recurrent.GetRank() != 2) return false;
  const uint32_t batch = input[0], inputs = input[1], cells = recurrent[0], outputs = recurrent[1];
  const auto getExtents = [&](uint32_t i) -> Dimensions {
    if (i == 0) return {batch, inputs};
    if (i <= 4) return {cells, inputs};
    if (i <= 8) return {cells, outputs};
    if (i == 16) return {outputs, cells};
    if (i == 17) return {outputs};
    if (i == 18) return {batch, outputs};
    if (i == 19) return {batch, cells};
    return {cells};
  };
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    if (HasOperand(layer, i) && layer.GetInput(i)->shape.dims() != getExtents(i)) return false;
  }
  return (HasOperand(layer, kProjection) || cells == outputs) &&
         layer.GetOutput(0)->shape.dims() == getExtents(18) &&
         layer.GetOutput(1)->shape.dims() == getExtents(19) &&
         layer.GetOutput(2)->shape.dims() == getExtents(18);
}

// What the command doesn't say, the DSP takes for granted.
void CheckScales(const QLSTMV2Layer& layer, LayerReport& report) {
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  const float inputScale = report.GetInput().GetScale();
  for (uint32_t gate = 0; gate < 4; ++gate) {
    if (!HasOperand(layer, kWeights + gate)) continue;
    const uint32_t bias = kBiases + gate, norm = kNormWeights + gate;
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
  // All of these are Int8 by then.
  const auto getZeroPoint = [](const Shape& shape) {
    return shape.GetZeroPoint() - (shape.type == DataType::UInt8Asymmetric ? 128 : 0);
  };
  const Shape& state = report.GetInput(kOutputState);
  const float scale = isProjected ? state.GetScale() : layer.scaleHiddenState;
  const int32_t zeroPoint = isProjected ? getZeroPoint(state) : layer.zeroPointHiddenState;
  for (const uint32_t i : {0, 2}) {
    const Shape& output = report.GetOutput(i);
    report.Need(output.GetScale() == scale, "output scale ({:g})", output.GetScale());
    report.Need(getZeroPoint(output) == zeroPoint, "output zeropoint ({})", output.GetZeroPoint());
  }
  report.Need(report.GetInput(kCellState).GetScale() == report.GetOutput(1).GetScale(),
              "cell state scale ({:g})", report.GetOutput(1).GetScale());
}

}  // namespace

void Check(const QLSTMV2Layer& layer, LayerReport& report) {
  report.Need(!AsConstant(layer.GetInput(0)), "QuantFullLSTM input should not be a constant.");
  report.Need(!layer.selfUpdate, "states that the layer keeps are unsupported");
  if (!report.Need(HasSoundExtents(layer), kExtents)) return;
  CheckScales(layer, report);
  // Weights of the gates, to the input first, and of the projection.
  for (const uint32_t i : {2, 3, 4, 6, 7, 8, 1, 5, 16}) {
    if (!HasOperand(layer, i) || report.GetInput(i).type != DataType::Int8Asymmetric) continue;
    report.NeedInRange("Asymmetric Int8 zeropoint", report.GetInput(i).GetZeroPoint(), 0, 0);
  }
  constexpr std::pair<uint32_t, const char*> kOptional[] = {
      {1, "Input2InputWeight"}, {5, "Recurrent2InputWeight"}, {12, "InputGateBias"},
      {16, "ProjectionWeight"}, {17, "ProjectionBias"},       {20, "InNormWeight"},
      {21, "ForgetNormWeight"}, {22, "CellNormWeight"},       {23, "OutNormWeight"}};
  for (const auto& [i, name] : kOptional) {
    const Tensor* tensor = layer.GetInput(i);
    report.Need(!tensor || !tensor->IsInput(),
                "!qir::isa<qir::Input>(qir.Get{0}()) "
                "Optional tensor {0} should not be a input tensor.",
                name);
  }
}

}  // namespace quiren::vpu
