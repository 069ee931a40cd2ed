#include <fmt/format.h>
#include <llvm/ADT/StringRef.h>

#include <array>
#include <bitset>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <limits>

#include "proprietary/backends/vpu/LstmOperands.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/Operands.h"
#include "proprietary/backends/vpu/engines/PlanTiles.h"

// Layers that compute one time step of an 8-bit LSTM, for a batch of samples. A QLSTMLayer has the
// same factor for all of its sums. A QLSTMV2Layer has a factor for each, and many optional
// operands. The DSP computes it in several stages, each with its own tiles.

namespace quiren::vpu {

using namespace qir;

namespace {

// Returns how much memory a tile with `cells` cells and `batch` samples needs. If one of its
// buffers is too large for the DSP, the result is larger than any bank.
uint64_t GetTileSize(const LstmParams& params, uint64_t cells, uint64_t batch,
                     bool isDoubleBuffered) {
  constexpr uint64_t kMaxBuffer = 65535 - 63;  // so that its aligned size fits 16 bits
  const uint64_t inputs = Dims4(params.input).d, outputs = Dims4(params.output).d;
  const uint64_t states = cells * batch, both = inputs + outputs;
  if (std::max({16 * cells, 8 * states, batch * both}) > kMaxBuffer) {
    return std::numeric_limits<uint64_t>::max();
  }
  // Weights have 8 bits, biases 32 and cell states 16. There are four gates.
  const uint64_t operands = AlignBuffer(batch * outputs) + AlignBuffer(batch * inputs) +
                            AlignBuffer(4 * cells * both) + AlignBuffer(16 * cells);
  const uint64_t results =
      AlignBuffer(8 * states) + AlignBuffer(states) + AlignBuffer(batch * both);
  const uint64_t cellStates = AlignBuffer(2 * states);
  return isDoubleBuffered ? operands + results + 2 * cellStates
                          : std::max(operands, results) + cellStates;
}

bool PlanTiles(LstmParams& params, uint32_t bank) {
  const Dims4 output = params.output;
  const auto fits = [&](uint32_t cells, uint32_t batch, bool isDoubleBuffered) {
    const uint64_t size = GetTileSize(params, cells, batch, isDoubleBuffered);
    if (size > bank) return false;
    params.tile = {cells, 1, 1, batch};
    params.memTileSize = size;
    return true;
  };
  if (output.n == 1 && fits(output.d, 1, /*isDoubleBuffered=*/false)) return true;

  // As many cells as possible, and then as many samples.
  uint32_t cells = output.d, batch = output.n;
  while (cells > 0 && !fits(cells, 1, /*isDoubleBuffered=*/true)) --cells;
  if (cells == 0) return false;
  while (!fits(cells, batch, /*isDoubleBuffered=*/true)) --batch;
  return true;
}

}  // namespace

Failure PlanLstm(const Job& job, CommandRecord& record) {
  // The first operand of each kind that is read here: the others have the same quantisation.
  enum Operand : uint32_t { kInput = 0, kFirstWeights = 1, kFirstBias = 9 };
  constexpr uint32_t kOutput = 1;       // result 0 is the cell state
  constexpr double kGateOne = 1 << 12;  // 1 as a fixed-point number, as the gates hold it
  // All axes but the last one are part of the batch.
  const auto getExtents = [](const Shape& shape) {
    const uint32_t channels = shape.Back();
    return Dims4{channels, 1, 1, shape.GetNumElements() / channels};
  };
  const auto& bank = job.memory.GetSmaller();
  LstmParams params;
  params.input = getExtents(job.layer.GetInput(kInput)->shape);
  params.output = getExtents(job.layer.GetOutput(kOutput)->shape);
  params.zeroPtWeights = job.layer.GetInput(kFirstWeights)->shape.GetZeroPoint();

  // Sums have the scale of the biases.
  const double sumScale = job.layer.GetInput(kFirstBias)->shape.GetScale();
  const auto factor = QuantizeMultiplier(sumScale * kGateOne);
  if (!factor) return "QLSTM: kernelSetup failed to get quantization parameters for operation";
  params.accMultiplier = factor->multiplier;
  params.accShift = factor->shift;
  params.bankInd = bank.index;
  if (!PlanTiles(params, bank.size)) return "QLSTM: TileSetup fails.";
  SetOperation(record, OpType::QUANT16LSTM, params);
  return {};
}

namespace {

// Returns which of `count` operands the layer has: bit i stands for operand `first` + i.
uint8_t GetPresentOperands(const QLSTMV2Layer& layer, uint32_t first, uint32_t count) {
  uint8_t present = 0;
  for (uint32_t i = 0; i < count; ++i) present |= HasOperand(layer, first + i) << i;
  return present;
}

constexpr uint32_t kInput = 0;  // LstmOperands.h has the other operands of a QLSTMV2Layer

enum Gate : uint32_t { kInputGate, kForgetGate, kCellGate, kOutputGate, kGates };

// Writes a factor for each product and each normalisation. Returns a message if one can't be
// stored. Factors of operands that the layer doesn't have are 0.
Failure SetFactors(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  constexpr const char* kGateNames[] = {"Input", "Forget", "Cell", "Output"};
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  const auto getScale = [&](uint32_t operand) {
    return HasOperand(layer, operand) ? double{layer.GetInput(operand)->shape.GetScale()} : 0;
  };
  const double hidden = layer.scaleHiddenState, outputState = getScale(kOutputState);
  const double cellState = std::ldexp(1.0, params.cellShift);

  // The factors stand in the record one behind the other. They are collected in the same order.
  std::array<FixedPoint, 17> factors;
  auto next = factors.begin();
  std::string failed;
  const auto add = [&](const std::string& name, double factor) {
    const auto quantised = QuantizeMultiplier(factor);
    if (!quantised && failed.empty()) failed = name;
    *next++ = quantised.value_or(FixedPoint());
  };
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    const std::string name = kGateNames[gate];
    const bool isMissing = gate == kInputGate && params.useCifg;
    const double toGate = isMissing ? 0 : 1 / double{gateScales[gate]};
    add("inputTo" + name, getScale(kWeights + gate) * getScale(kInput) * toGate);
    add("recurrentTo" + name, getScale(kRecurrentWeights + gate) * outputState * toGate);
    if (gate != kCellGate) {
      const uint32_t peephole = kPeepholes + (gate == kOutputGate ? 2 : gate);
      add("cellTo" + name, getScale(peephole) * cellState * toGate);
    }
    add(llvm::StringRef(name).lower() + "LayerNorm", getScale(kNormWeights + gate));
  }
  // The hidden state is the product of two numbers with 15 bits behind the point.
  add("hiddenState", std::ldexp(1 / hidden, -30));
  add("projection", getScale(kProjection) * hidden / outputState);
  if (!failed.empty()) return fmt::format("QuantFullLSTM: Quantize for {} scale failed.", failed);

  constexpr size_t kBegin = offsetof(QuantLstmParams, inputToInputMultiplier);
  static_assert(kBegin + sizeof factors == offsetof(QuantLstmParams, quantizedProjectionClip));
  std::memcpy(reinterpret_cast<char*>(&params) + kBegin, factors.data(), sizeof factors);
  return {};
}

// Returns a limit for a state as the number that is stored for it, or 0 if there is none. Limits
// that would be stored as 0 become 1.
int32_t QuantizeClip(float clip, float scale, float max) {
  return clip > 0 ? static_cast<int32_t>(std::fmin(std::fmax(clip / scale, 1), max)) : 0;
}

// Returns how many parts of `size` bytes fit: at least one, but not more than `total`.
uint32_t CountFitting(uint64_t available, uint64_t size, uint32_t total) {
  return std::clamp<uint64_t>(available / size, 1, total);
}

// Plans the stages in which the DSP computes a QLSTMV2Layer. A tile of a stage has as many units
// (cells of the LSTM), samples or outputs as fit the bank.
struct StagePlanner {
  StagePlanner(QuantLstmParams& record, uint64_t bankSize)
      : params(record),
        bank(bankSize),
        batch(record.batch),
        units(record.numUnits),
        inputs(record.inputSize),
        outputs(record.outputSize),
        inputGate(!record.useCifg) {}

  Failure PlanAll();
  // The stage that sums up weights, to multiply the sums by zero points.
  Failure PlanWeightSums();
  Failure PlanGates();
  Failure PlanCellState();
  void PlanProjection();

  static constexpr uint64_t kReserve = 8 * kMaxPadding;

  QuantLstmParams& params;
  const uint64_t bank, batch, units, inputs, outputs;
  const uint32_t inputGate;  // 1 if the layer has an input gate, else 0

  // Buffers for the operands of one gate, in bytes.
  const uint64_t biases = AlignBuffer(4 * units);
  const uint64_t recurrentWeights = AlignBuffer(outputs * units);
  const uint64_t inputWeights = AlignBuffer(inputs * units);
  // Buffers for the states of all samples, in bytes.
  const uint64_t gateStates = AlignBuffer(2 * batch * units);
  const uint64_t outputStates = AlignBuffer(batch * outputs);
  const uint64_t hiddenStates = AlignBuffer(batch * units);
};

Failure StagePlanner::PlanAll() {
  params.computeBiasnumUnits = params.computeGatenumUnits = units;
  params.computeGateBatch = params.computeStateBatch = params.computeProjectionBatch = batch;
  params.computeProjectionOutput = params.computeBiasOutTileSize = outputs;
  params.memTileSize = bank;
  if (Failure failure = PlanWeightSums(); !failure.empty()) return failure;
  if (Failure failure = PlanGates(); !failure.empty()) return failure;
  if (Failure failure = PlanCellState(); !failure.empty()) return failure;
  PlanProjection();
  return {};
}

Failure StagePlanner::PlanWeightSums() {
  const uint64_t needed = std::max(
      3 * biases + 2 * recurrentWeights + inputWeights + inputGate * (inputWeights + biases),
      recurrentWeights + 3 * biases + inputGate * (recurrentWeights + biases) + 2 * inputWeights);
  if (bank <= needed) {
    const uint64_t available = SubtractReserve(bank, kReserve), sizeOfUnit = needed / units;
    if (sizeOfUnit > available) return "QuantFullLSTM: Tile setup fail at the first part.";
    params.computeBiasnumUnits = CountFitting(available, sizeOfUnit, units);
  }

  // The same for the weights of the projection.
  if (bank <= std::max(recurrentWeights, 2 * AlignBuffer(4 * outputs))) {
    const uint64_t available = SubtractReserve(bank, 2 * kMaxPadding);
    const uint64_t sizeOfOutput = std::max<uint64_t>(units, 8);
    if (sizeOfOutput > available) return "QuantFullLSTM: Tile setup fail at the second part.";
    params.computeBiasOutTileSize = CountFitting(available, sizeOfOutput, outputs);
  }
  return {};
}

// The stage has two parts, 0 and 1. Part 0 reads the output states, part 1 the input.
Failure StagePlanner::PlanGates() {
  const auto roundUpToEven = [](uint64_t count) { return (count + 1) / 2 * 2; };
  const uint64_t evenRecurrent = AlignBuffer(units * roundUpToEven(outputs));
  const uint64_t evenInput = AlignBuffer(units * roundUpToEven(inputs));
  const uint64_t data = AlignBuffer(inputs * batch);

  // What each part needs for all units and for all samples.
  const uint64_t ofUnits[] = {
      evenRecurrent + 3 * biases + inputGate * (evenRecurrent + biases) + 2 * evenInput,
      3 * biases + 2 * evenRecurrent + evenInput + inputGate * (evenInput + biases)};
  const uint64_t ofBatch[] = {outputStates + 2 * gateStates, data + 2 * gateStates};
  const auto getLarger = [&](auto getSize) { return std::max(getSize(0), getSize(1)); };
  if (bank >= getLarger([&](int part) { return ofUnits[part] + ofBatch[part]; })) return {};

  // If all units and one sample fit, cuts the batch.
  const uint64_t ofSample = std::max(ofBatch[0], ofBatch[1]) / batch;
  const uint64_t neededForOne =
      getLarger([&](int part) { return ofUnits[part] + ofBatch[part] / batch; });
  if (bank >= neededForOne) {
    const uint64_t free = bank - neededForOne + std::min(ofBatch[0], ofBatch[1]) / batch;
    params.computeGateBatch = CountFitting(SubtractReserve(free, kReserve), ofSample, batch);
    return {};
  }

  // Otherwise, a tile has one sample and some of the units.
  params.computeGateBatch = 1;
  const uint64_t ofUnit = std::max(ofUnits[0], ofUnits[1]) / units;
  const uint32_t count = CountFitting(SubtractReserve(bank, ofSample + kReserve), ofUnit, units);
  params.computeGatenumUnits = count;
  const uint64_t needed =
      getLarger([&](int part) { return ofBatch[part] / batch + count * (ofUnits[part] / units); });
  return needed > bank ? "QuantFullLSTM: Tile setup fail at the third part." : Failure();
}

// The stage has two parts: one for input gate and forget gate, one for cell gate and output gate.
// Each needs biases, and the norm weights and the peepholes of its gates.
Failure StagePlanner::PlanCellState() {
  const auto getVectors = [&](uint32_t normWeights, uint32_t peepholes) {
    const std::bitset<8> present((params.useLayerNorm & normWeights) << 4 |
                                 (params.usePeephole & peepholes));
    return AlignBuffer(2 * units) * present.count();
  };
  const uint64_t ofLastGates = (1 + inputGate) * biases + getVectors(0b1100, 0b100);
  const uint64_t ofFirstGates = 2 * biases + getVectors(0b11, 0b11);
  if (bank < 3 * gateStates + std::max(ofLastGates, ofFirstGates + hiddenStates)) {
    const uint64_t ofSample = (3 * gateStates + hiddenStates) / batch;
    const uint64_t neededForOne =
        std::max(ofLastGates + 3 * gateStates / batch, ofFirstGates + ofSample);
    if (neededForOne > bank) return "QuantFullLSTM: Tile setup fail at the fourth part.";
    params.computeStateBatch =
        CountFitting(SubtractReserve(bank - neededForOne + ofSample, kReserve), ofSample, batch);
  }
  return {};
}

void StagePlanner::PlanProjection() {
  const uint64_t projected = AlignBuffer(2 * batch * outputs) + outputStates;
  const uint64_t ofBatch = projected + hiddenStates;
  const uint64_t projectionBiases = params.useProjection ? AlignBuffer(4 * outputs) : 0;

  // Cuts the batch, and the outputs as well if not even two samples fit.
  uint32_t outputsOfSample = outputs;
  if (bank < projectionBiases + ofBatch) {
    const uint64_t available = SubtractReserve(bank, projectionBiases + 4 * kMaxPadding);
    params.computeProjectionBatch = CountFitting(available, ofBatch / batch, batch);
    if (available / (ofBatch / batch) < 2) {
      outputsOfSample = CountFitting(SubtractReserve(available, hiddenStates / batch),
                                     projected / (batch * outputs), outputs);
    }
  }
  // The weights of the projection, `units` bytes for each output, have to fit by themselves.
  const bool areWeightsCut = params.useProjection && bank < recurrentWeights;
  params.computeProjectionOutput = std::min<uint32_t>(
      outputsOfSample, areWeightsCut ? CountFitting(bank, units, outputs) : outputs);
}

}  // namespace

Failure PlanFullLstm(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<QLSTMV2Layer>();
  constexpr uint32_t kRecurrentToOutput = kRecurrentWeights + kOutputGate;
  const Shape& input = layer.GetInput(kInput)->shape;
  const Shape& recurrent = layer.GetInput(kRecurrentToOutput)->shape;
  const Shape& outputState = layer.GetInput(kOutputState)->shape;
  const Shape& cellState = layer.GetInput(kCellState)->shape;
  QuantLstmParams params;
  params.batch = input[0];
  params.inputSize = input[1];
  params.numUnits = recurrent[0];
  params.outputSize = recurrent[1];
  params.prevOutStateZeroPoint = outputState.GetZeroPoint();
  params.inputZeroPoint = input.GetZeroPoint();
  params.hiddenStateZeroPoint = layer.zeroPointHiddenState;
  params.useCifg = !HasOperand(layer, kWeights);  // without an input gate
  params.usePeephole = GetPresentOperands(layer, kPeepholes, 3);
  params.useLayerNorm = GetPresentOperands(layer, kNormWeights, kGates);
  params.useProjection = HasOperand(layer, kProjection);
  // The limit of a gate's variance is 1. It is 0 if the scale of the norm weights is very small.
  const auto getVarianceLimit = [&](Gate gate) {
    const uint32_t operand = kNormWeights + gate;
    return HasOperand(layer, operand) && layer.GetInput(operand)->shape.GetScale() * 10000 >= 1;
  };
  params.inputVarianceLimit = getVarianceLimit(kInputGate);
  params.forgetVarianceLimit = getVarianceLimit(kForgetGate);
  params.cellVarianceLimit = getVarianceLimit(kCellGate);
  params.outputVarianceLimit = getVarianceLimit(kOutputGate);

  // The DSP needs a power of two as the scale of the cell state.
  const double power = std::log2(cellState.GetScale());
  if (!(std::abs(power - std::round(power)) < 0.001)) return "QuantFullLSTM: Check log2 failed.";
  params.cellShift = static_cast<int32_t>(std::round(power));
  if (Failure failure = SetFactors(layer, params); !failure.empty()) return failure;
  params.quantizedCellClip = QuantizeClip(layer.cellClip, cellState.GetScale(), INT16_MAX);
  params.quantizedProjectionClip =
      QuantizeClip(layer.projectionClip, outputState.GetScale(), INT8_MAX);
  if (Failure failure = StagePlanner(params, job.memory.GetSmaller().size).PlanAll();
      !failure.empty()) {
    return failure + " QuantFullLSTM: TileSetup failed.";
  }
  SetOperation(record, OpType::QUANTLSTM, params);
  return {};
}

void BindFullLstm(const Job& job, const CommandRecord& record, Operands& operands) {
  BindAllInputs(job, record, operands);
  // For each unit, 9 bytes for each sample and 36 bytes besides.
  const auto params = record.Get<QuantLstmParams>();
  const uint64_t units = params.numUnits;
  operands.BindScratch(job.layer.GetNumOutputs(),
                       AlignBuffer(9 * units * params.batch + 36 * units));
}

}  // namespace quiren::vpu
