#include <fmt/format.h>
#include <llvm/ADT/StringRef.h>

#include <array>
#include <bitset>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <limits>

#include "proprietary/backends/vpu/LstmOperands.h"
#include "proprietary/backends/vpu/Tiles.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/Operands.h"

// Steps of quantised LSTM cells. One kind has a single factor for all of its sums, the other one
// has a factor for each, and is computed in stages that cut their work on their own.

namespace quiren::vpu {

using namespace qir;

namespace {

// What so many cells and pictures take of the local memory, or more than any bank has where a
// buffer is too large for the DSP.
uint64_t GetWorkingSet(const LstmParams& params, uint64_t cells, uint64_t batch, bool isDouble) {
  constexpr auto kAlign = AlignBuffer;
  const uint64_t inputs = Dims4(params.input).d, outputs = Dims4(params.output).d;
  const uint64_t states = cells * batch, both = inputs + outputs;
  if (std::max({16 * cells, 8 * states, batch * both}) > 65535 - 63) {
    return std::numeric_limits<uint64_t>::max();
  }
  const uint64_t operands = kAlign(batch * outputs) + kAlign(batch * inputs) +
                            kAlign(4 * cells * both) + kAlign(16 * cells);
  const uint64_t results = kAlign(8 * states) + kAlign(states) + kAlign(batch * both);
  const uint64_t cellStates = kAlign(2 * states);
  return isDouble ? operands + results + 2 * cellStates : std::max(operands, results) + cellStates;
}

bool PlanTiles(LstmParams& params, uint32_t bank) {
  const Dims4 output = params.output;
  const auto fits = [&](uint32_t cells, uint32_t batch, bool isDouble) {
    const uint64_t size = GetWorkingSet(params, cells, batch, isDouble);
    if (size > bank) return false;
    params.tile = {cells, 1, 1, batch};
    params.memTileSize = size;
    return true;
  };
  if (output.n == 1 && fits(output.d, 1, false)) return true;
  // As many cells as possible, then as many pictures.
  uint32_t cells = output.d, batch = output.n;
  while (cells > 0 && !fits(cells, 1, true)) --cells;
  if (cells == 0) return false;
  while (!fits(cells, batch, true)) --batch;
  return true;
}

}  // namespace

Failure PlanLstm(const Job& job, CommandRecord& record) {
  // Rows of channels, whatever the rank.
  const auto getExtents = [](const Shape& shape) {
    const uint32_t channels = shape.Back();
    return Dims4{channels, 1, 1, shape.GetNumElements() / channels};
  };
  const auto& bank = job.memory.GetSmaller();
  LstmParams params;
  params.input = getExtents(job.layer.GetInput(0)->shape);
  params.output = getExtents(job.layer.GetOutput(1)->shape);
  params.zeroPtWeights = job.layer.GetInput(1)->shape.GetZeroPoint();
  const auto factor = QuantizeMultiplier(double{job.layer.GetInput(9)->shape.GetScale()} * 4096);
  if (!factor) return "QLSTM: kernelSetup failed to get quantization parameters for operation";
  params.accMultiplier = factor->multiplier;
  params.accShift = factor->shift;
  params.bankInd = bank.index;
  if (!PlanTiles(params, bank.size)) return "QLSTM: TileSetup fails.";
  SetOperation(record, OpType::QUANT16LSTM, params);
  return {};
}

namespace {

// Bit i for the i-th operand from `first` on.
uint8_t FindOperands(const QLSTMV2Layer& layer, uint32_t first, uint32_t count) {
  uint8_t found = 0;
  for (uint32_t i = 0; i < count; ++i) found |= HasOperand(layer, first + i) << i;
  return found;
}

Failure SetFactors(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  constexpr const char* kGateNames[] = {"Input", "Forget", "Cell", "Output"};
  const float gateScales[] = {layer.scaleInputGate, layer.scaleForgetGate, layer.scaleCellGate,
                              layer.scaleOutputGate};
  const auto getScale = [&](uint32_t operand) {
    return HasOperand(layer, operand) ? double{layer.GetInput(operand)->shape.GetScale()} : 0;
  };
  const double hidden = layer.scaleHiddenState, state = getScale(kOutputState);
  const double cell = std::ldexp(1.0, params.cellShift);

  // In the order of the record.
  std::array<FixedPoint, 17> factors;
  auto next = factors.begin();
  std::string failed;
  const auto add = [&](const std::string& name, double factor) {
    const auto quantised = QuantizeMultiplier(factor);
    if (!quantised && failed.empty()) failed = name;
    *next++ = quantised.value_or(FixedPoint());
  };
  for (uint32_t gate = 0; gate < 4; ++gate) {
    const std::string name = kGateNames[gate];
    const double toGate = gate == 0 && params.useCifg ? 0 : 1 / double{gateScales[gate]};
    add("inputTo" + name, getScale(kWeights + gate) * getScale(0) * toGate);
    add("recurrentTo" + name, getScale(kRecurrentWeights + gate) * state * toGate);
    if (gate != 2) add("cellTo" + name, getScale(kPeepholes + gate - gate / 3) * cell * toGate);
    add(llvm::StringRef(name).lower() + "LayerNorm", getScale(kNormWeights + gate));
  }
  add("hiddenState", std::ldexp(1 / hidden, -30));
  add("projection", getScale(kProjection) * hidden / state);
  if (!failed.empty()) return fmt::format("QuantFullLSTM: Quantize for {} scale failed.", failed);

  constexpr size_t kBegin = offsetof(QuantLstmParams, inputToInputMultiplier);
  static_assert(kBegin + sizeof factors == offsetof(QuantLstmParams, quantizedProjectionClip));
  std::memcpy(reinterpret_cast<char*>(&params) + kBegin, factors.data(), sizeof factors);
  return {};
}

// A limit in steps; 0 stands for none, which also holds for what isn't above it.
int32_t QuantizeClip(float clip, float scale, float max) {
  return clip > 0 ? static_cast<int32_t>(std::fmin(std::fmax(clip / scale, 1), max)) : 0;
}

// As many as fit, but one at least and not more than there are.
uint32_t Fit(uint64_t available, uint64_t each, uint32_t whole) {
  return std::clamp<uint64_t>(available / each, 1, whole);
}

// Plans the stages of a step of the full LSTM. Each cuts its work on its own, by what fits the
// bank.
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
  // Sums of the weights, for the zero points.
  Failure PlanWeightSums();
  Failure PlanGates();
  Failure PlanCellState();
  void PlanProjection();

  static constexpr auto kAlign = AlignBuffer;
  static constexpr uint64_t kReserve = 512;

  QuantLstmParams& params;
  const uint64_t bank, batch, units, inputs, outputs;
  const uint32_t inputGate;  // 1, or 0 when there is none
  const uint64_t biases = kAlign(4 * units), recurrent = kAlign(outputs * units),
                 weights = kAlign(inputs * units);
  const uint64_t gates = kAlign(2 * batch * units), states = kAlign(batch * outputs),
                 hidden = kAlign(batch * units);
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
  const uint64_t sums =
      std::max(3 * biases + 2 * recurrent + weights + inputGate * (weights + biases),
               recurrent + 3 * biases + inputGate * (recurrent + biases) + 2 * weights);
  if (bank <= sums) {
    const uint64_t available = SubtractReserve(bank, kReserve), unit = sums / units;
    if (unit > available) return "QuantFullLSTM: Tile setup fail at the first part.";
    params.computeBiasnumUnits = Fit(available, unit, units);
  }
  if (bank <= std::max(recurrent, 2 * kAlign(4 * outputs))) {
    const uint64_t available = SubtractReserve(bank, 128), output = std::max<uint64_t>(units, 8);
    if (output > available) return "QuantFullLSTM: Tile setup fail at the second part.";
    params.computeBiasOutTileSize = Fit(available, output, outputs);
  }
  return {};
}

Failure StagePlanner::PlanGates() {
  const auto roundUp = [](uint64_t count) { return (count + 1) / 2 * 2; };
  const uint64_t evenRecurrent = kAlign(units * roundUp(outputs)),
                 evenWeights = kAlign(units * roundUp(inputs));
  const uint64_t data = kAlign(inputs * batch);
  // What belongs to the weights, once with the recurrent ones and once with the others, and what
  // belongs to the pictures.
  const uint64_t ofUnits[] = {
      evenRecurrent + 3 * biases + inputGate * (evenRecurrent + biases) + 2 * evenWeights,
      3 * biases + 2 * evenRecurrent + evenWeights + inputGate * (evenWeights + biases)};
  const uint64_t ofPictures[] = {states + 2 * gates, data + 2 * gates};
  const auto getNeed = [&](auto getSize) { return std::max(getSize(0), getSize(1)); };
  if (bank < getNeed([&](int i) { return ofUnits[i] + ofPictures[i]; })) {
    const uint64_t picture = std::max(ofPictures[0], ofPictures[1]) / batch;
    const uint64_t single = getNeed([&](int i) { return ofUnits[i] + ofPictures[i] / batch; });
    if (bank >= single) {
      const uint64_t free = bank - single + std::min(ofPictures[0], ofPictures[1]) / batch;
      params.computeGateBatch = Fit(SubtractReserve(free, kReserve), picture, batch);
    } else {
      params.computeGateBatch = 1;
      const uint64_t unit = std::max(ofUnits[0], ofUnits[1]) / units;
      const uint32_t count = Fit(SubtractReserve(bank, picture + kReserve), unit, units);
      params.computeGatenumUnits = count;
      if (getNeed([&](int i) { return ofPictures[i] / batch + count * (ofUnits[i] / units); }) >
          bank) {
        return "QuantFullLSTM: Tile setup fail at the third part.";
      }
    }
  }
  return {};
}

// One part of it has what the first two gates need, the other one what the last two need.
Failure StagePlanner::PlanCellState() {
  const uint64_t vector = kAlign(2 * units);
  const auto countVectors = [&](uint32_t norms, uint32_t peepholes) {
    return vector *
           std::bitset<8>((params.useLayerNorm & norms) << 4 | (params.usePeephole & peepholes))
               .count();
  };
  const uint64_t ofLast = (1 + inputGate) * biases + countVectors(0b1100, 0b100),
                 ofFirst = 2 * biases + countVectors(0b11, 0b11);
  if (bank < 3 * gates + std::max(ofLast, ofFirst + hidden)) {
    const uint64_t picture = (3 * gates + hidden) / batch;
    const uint64_t single = std::max(ofLast + 3 * gates / batch, ofFirst + picture);
    if (single > bank) return "QuantFullLSTM: Tile setup fail at the fourth part.";
    params.computeStateBatch =
        Fit(SubtractReserve(bank - single + picture, kReserve), picture, batch);
  }
  return {};
}

void StagePlanner::PlanProjection() {
  const uint64_t projected = kAlign(2 * batch * outputs) + states, projection = projected + hidden;
  const uint64_t projectionBiases = params.useProjection ? kAlign(4 * outputs) : 0;
  uint32_t outputsOfPicture = outputs;
  if (bank < projectionBiases + projection) {
    const uint64_t available = SubtractReserve(bank, projectionBiases + 256);
    params.computeProjectionBatch = Fit(available, projection / batch, batch);
    if (available / (projection / batch) < 2) {
      outputsOfPicture =
          Fit(SubtractReserve(available, hidden / batch), projected / (batch * outputs), outputs);
    }
  }
  const bool areWeightsCut = params.useProjection && bank < recurrent;
  params.computeProjectionOutput =
      std::min<uint32_t>(outputsOfPicture, areWeightsCut ? Fit(bank, units, outputs) : outputs);
}

}  // namespace

Failure PlanFullLstm(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<QLSTMV2Layer>();
  const Shape &input = layer.GetInput(0)->shape, &recurrent = layer.GetInput(8)->shape;
  const Shape &outputState = layer.GetInput(kOutputState)->shape,
              &cellState = layer.GetInput(kCellState)->shape;
  QuantLstmParams params;
  params.batch = input[0];
  params.inputSize = input[1];
  params.numUnits = recurrent[0];
  params.outputSize = recurrent[1];
  params.prevOutStateZeroPoint = outputState.GetZeroPoint();
  params.inputZeroPoint = input.GetZeroPoint();
  params.hiddenStateZeroPoint = layer.zeroPointHiddenState;
  params.useCifg = !HasOperand(layer, kWeights);
  params.usePeephole = FindOperands(layer, kPeepholes, 3);
  params.useLayerNorm = FindOperands(layer, kNormWeights, 4);
  params.useProjection = HasOperand(layer, kProjection);
  const auto getLimit = [&](uint32_t gate) {
    const uint32_t operand = kNormWeights + gate;
    return HasOperand(layer, operand) && layer.GetInput(operand)->shape.GetScale() * 10000 >= 1;
  };
  params.inputVarianceLimit = getLimit(0);
  params.forgetVarianceLimit = getLimit(1);
  params.cellVarianceLimit = getLimit(2);
  params.outputVarianceLimit = getLimit(3);

  const double power = std::log2(cellState.GetScale());
  if (!(std::abs(power - std::round(power)) < 0.001)) return "QuantFullLSTM: Check log2 failed.";
  params.cellShift = static_cast<int32_t>(std::round(power));
  if (Failure failure = SetFactors(layer, params); !failure.empty()) return failure;
  params.quantizedCellClip = QuantizeClip(layer.cellClip, cellState.GetScale(), 32767);
  params.quantizedProjectionClip = QuantizeClip(layer.projectionClip, outputState.GetScale(), 127);
  if (Failure failure = StagePlanner(params, job.memory.GetSmaller().size).PlanAll();
      !failure.empty()) {
    return failure + " QuantFullLSTM: TileSetup failed.";
  }
  SetOperation(record, OpType::QUANTLSTM, params);
  return {};
}

void BindFullLstm(const Job& job, const CommandRecord& record, Operands& operands) {
  BindAllInputs(job, record, operands);
  const auto params = record.Get<QuantLstmParams>();
  const uint64_t units = params.numUnits;
  operands.BindScratch(job.layer.GetNumOutputs(),
                       AlignBuffer(9 * units * params.batch + 36 * units));
}

}  // namespace quiren::vpu
