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
// operands. The DSP computes a QLSTMV2Layer in several stages, each with its own tiles.

namespace quiren::vpu {

using namespace qir;

namespace {

// Returns how much memory the DSP needs for a tile of a QLSTMLayer with so many cells of the LSTM
// and so many samples of the batch. If one of the buffers is too large for the DSP, returns a
// number that is larger than any bank.
uint64_t GetTileSize(const LstmParams& params, uint64_t cells, uint64_t batch,
                     bool isDoubleBuffered) {
  constexpr uint64_t kMaxBuffer = 65535 - 63;  // so that its aligned size has at most 16 bits
  const uint64_t inputs = Dims4(params.input).d, outputs = Dims4(params.output).d;

  // The operands: the inputs and the previous outputs of each sample, and a weight of 8 bits for
  // each of them and a bias of 32 bits, for each gate of each cell.
  const uint64_t gates = kGates * cells;
  const uint64_t weightsSize = gates * (inputs + outputs);
  const uint64_t biasesSize = 4 * gates;
  const uint64_t operandsSize = AlignBuffer(batch * outputs) + AlignBuffer(batch * inputs) +
                                AlignBuffer(weightsSize) + AlignBuffer(biasesSize);

  // The results: the gates in 16 bits, and 8 bits for each cell of each sample. There is also a
  // buffer for the inputs and outputs together.
  const uint64_t states = cells * batch;
  const uint64_t gatesSize = 2 * kGates * states;
  const uint64_t dataSize = batch * (inputs + outputs);
  const uint64_t resultsSize = AlignBuffer(gatesSize) + AlignBuffer(states) + AlignBuffer(dataSize);
  const uint64_t cellStatesSize = AlignBuffer(2 * states);

  if (std::max({biasesSize, gatesSize, dataSize}) > kMaxBuffer) {
    return std::numeric_limits<uint64_t>::max();
  }
  if (isDoubleBuffered) return operandsSize + resultsSize + 2 * cellStatesSize;

  // Without double buffering, operands and results share memory.
  return std::max(operandsSize, resultsSize) + cellStatesSize;
}

// Cuts a QLSTMLayer into tiles that fit into the memory bank of `bankSize` bytes, and writes them
// into the record. A tile has some cells of the LSTM, for some samples of the batch. Returns false
// if no tile fits.
bool PlanTiles(LstmParams& params, uint32_t bankSize) {
  const Dims4 output = params.output;
  const auto fits = [&](uint32_t cells, uint32_t batch, bool isDoubleBuffered) {
    const uint64_t size = GetTileSize(params, cells, batch, isDoubleBuffered);
    if (size > bankSize) return false;
    params.tile = {cells, 1, 1, batch};
    params.memTileSize = size;
    return true;
  };

  // If all cells of a single sample fit, one tile is enough, and needs no double buffering.
  if (output.n == 1 && fits(output.d, 1, /*isDoubleBuffered=*/false)) return true;

  // A tile has as many cells as possible, and then as many samples of the batch as fit with them.
  uint32_t cells = output.d, batch = output.n;
  while (cells > 0 && !fits(cells, 1, /*isDoubleBuffered=*/true)) --cells;
  if (cells == 0) return false;
  while (!fits(cells, batch, /*isDoubleBuffered=*/true)) --batch;
  return true;
}

}  // namespace

// Writes the command for a QLSTMLayer into `record`. Returns a message if a factor can't be stored
// or no tile fits into the DSP's memory.
Failure PlanLstm(const Job& job, CommandRecord& record) {
  // There are weights and biases for each gate. All weights have the same scale and zero point, and
  // all biases have the same scale. So it is enough to look at those of the first gate.
  enum Operand : uint32_t { kInput = 0, kWeightsOfFirstGate = 1, kBiasOfFirstGate = 9 };
  constexpr uint32_t kOutput = 1;       // result 0 is the cell state
  constexpr double kGateOne = 1 << 12;  // 1 as a fixed-point number, as the gates hold it

  // Returns the extents as the DSP counts them: all axes but the last one are part of the batch.
  const auto getExtents = [](const Shape& shape) {
    const uint32_t channels = shape.Back();
    return Dims4{channels, 1, 1, shape.GetNumElements() / channels};
  };
  const auto& bank = job.memory.GetSmallerBank();
  LstmParams params;
  params.input = getExtents(job.layer.GetInput(kInput)->shape);
  params.output = getExtents(job.layer.GetOutput(kOutput)->shape);
  params.zeroPtWeights = job.layer.GetInput(kWeightsOfFirstGate)->shape.GetZeroPoint();

  // The factor converts the sums of products, which have the scale of the biases, to gates.
  const double sumScale = job.layer.GetInput(kBiasOfFirstGate)->shape.GetScale();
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

// Writes into the record the factors by which the DSP converts its intermediate results: those of
// each product and of each normalisation. Factors of operands that the layer doesn't have are 0.
// Returns a message if a factor can't be stored.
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
  std::string firstFailure;

  // Collects the next factor. `name` stands for it in the message if it can't be stored.
  const auto add = [&](const std::string& name, double factor) {
    const auto quantised = QuantizeMultiplier(factor);
    if (!quantised && firstFailure.empty()) firstFailure = name;
    *next++ = quantised.value_or(FixedPoint());
  };
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    const std::string name = kGateNames[gate];
    const bool isMissing = gate == kInputGate && params.useCifg;
    const double toGate = isMissing ? 0 : 1 / double{gateScales[gate]};
    add("inputTo" + name, getScale(kFirstInputWeights + gate) * getScale(kLstmInput) * toGate);
    add("recurrentTo" + name, getScale(kFirstRecurrentWeights + gate) * outputState * toGate);
    // There are only three peepholes, since the cell gate has none. That of the output gate is the
    // last one.
    if (gate != kCellGate) {
      const uint32_t peephole = kFirstPeephole + (gate == kOutputGate ? 2 : gate);
      add("cellTo" + name, getScale(peephole) * cellState * toGate);
    }
    add(llvm::StringRef(name).lower() + "LayerNorm", getScale(kFirstNormWeights + gate));
  }

  // The hidden state is the product of two numbers with 15 bits behind the point.
  add("hiddenState", std::ldexp(1 / hidden, -30));
  add("projection", getScale(kProjection) * hidden / outputState);
  if (!firstFailure.empty()) {
    return fmt::format("QuantFullLSTM: Quantize for {} scale failed.", firstFailure);
  }

  constexpr size_t kBegin = offsetof(QuantLstmParams, inputToInputMultiplier);
  static_assert(kBegin + sizeof factors == offsetof(QuantLstmParams, quantizedProjectionClip));
  std::memcpy(reinterpret_cast<char*>(&params) + kBegin, factors.data(), sizeof factors);
  return {};
}

// Converts `clip`, the limit of a state, to a stored number from 1 to `max`. Returns 0 if there is
// no limit.
int32_t QuantizeClip(float clip, float scale, float max) {
  return clip > 0 ? static_cast<int32_t>(std::fmin(std::fmax(clip / scale, 1), max)) : 0;
}

// Returns how many of `total` parts fit into `available` bytes if each takes `size` bytes, but at
// least one.
uint32_t CountFitting(uint64_t available, uint64_t size, uint32_t total) {
  return std::clamp<uint64_t>(available / size, 1, total);
}

// Plans the stages in which the DSP computes a QLSTMV2Layer. Each stage has its own tiles. A tile
// has as many units (cells of the LSTM), samples of the batch or outputs as fit into the DSP's
// memory. The buffers of most stages are in two sets. Each set has to fit into a memory bank, so
// the larger one determines the tiles.
//
// The functions write the tiles into the record. They return a message if not even the smallest
// tile fits.
struct StagePlanner {
  StagePlanner(QuantLstmParams& record, uint64_t sizeOfBank)
      : params(record),
        bankSize(sizeOfBank),
        batch(record.batch),
        units(record.numUnits),
        inputs(record.inputSize),
        outputs(record.outputSize),
        inputGates(!record.useCifg) {}

  Failure PlanAll();
  Failure PlanWeightSums();
  Failure PlanProjectionSums();
  Failure PlanGates();
  Failure PlanCellState();
  void PlanProjection();

  static constexpr uint64_t kReserve = 8 * kAlignmentReserve;  // for the alignment of the buffers

  QuantLstmParams& params;
  const uint64_t bankSize, batch, units, inputs, outputs;
  // 1 if the layer has an input gate, which is optional, else 0.
  const uint32_t inputGates;

  // Buffers for the operands of one gate, in bytes.
  const uint64_t biasesSize = AlignBuffer(4 * units);
  const uint64_t recurrentWeightsSize = AlignBuffer(outputs * units);
  const uint64_t inputWeightsSize = AlignBuffer(inputs * units);
  // Buffers for the states of all samples, in bytes.
  const uint64_t gateStatesSize = AlignBuffer(2 * batch * units);
  const uint64_t outputStatesSize = AlignBuffer(batch * outputs);
  const uint64_t hiddenStatesSize = AlignBuffer(batch * units);
};

// Plans all stages, in the order in which the DSP runs them.
Failure StagePlanner::PlanAll() {
  // At first, each stage has a single tile.
  params.computeBiasnumUnits = params.computeGatenumUnits = units;
  params.computeGateBatch = params.computeStateBatch = params.computeProjectionBatch = batch;
  params.computeProjectionOutput = params.computeBiasOutTileSize = outputs;
  params.memTileSize = bankSize;

  if (Failure failure = PlanWeightSums(); !failure.empty()) return failure;
  if (Failure failure = PlanProjectionSums(); !failure.empty()) return failure;
  if (Failure failure = PlanGates(); !failure.empty()) return failure;
  if (Failure failure = PlanCellState(); !failure.empty()) return failure;
  PlanProjection();
  return {};
}

// Plans the first stage, which adds up the weights of each unit. The DSP multiplies these sums by
// the zero points of the data. The weights of all gates are in two sets of buffers, and the larger
// set determines how many units a tile has.
Failure StagePlanner::PlanWeightSums() {
  const uint64_t biasesOfSet = (3 + inputGates) * biasesSize;
  const uint64_t firstSetSize =
      biasesOfSet + 2 * recurrentWeightsSize + (1 + inputGates) * inputWeightsSize;
  const uint64_t secondSetSize =
      biasesOfSet + (1 + inputGates) * recurrentWeightsSize + 2 * inputWeightsSize;
  const uint64_t neededForAllUnits = std::max(firstSetSize, secondSetSize);
  if (neededForAllUnits < bankSize) return {};

  const uint64_t available = SubtractOrZero(bankSize, kReserve);
  const uint64_t sizeOfUnit = neededForAllUnits / units;
  if (sizeOfUnit > available) return "QuantFullLSTM: Tile setup fail at the first part.";
  params.computeBiasnumUnits = CountFitting(available, sizeOfUnit, units);
  return {};
}

// Plans how the weights of the projection are added up. The projection computes the outputs from
// the hidden states of all units, so it has a weight of one byte for each output and unit.
Failure StagePlanner::PlanProjectionSums() {
  // The recurrent weights of a gate also have a byte for each output and unit.
  const uint64_t projectionWeightsSize = recurrentWeightsSize;

  // There are also two buffers with 32 bits for each output. They needn't fit into the bank
  // together with the weights: it is enough if the larger of both fits.
  const uint64_t outputBuffersSize = 2 * AlignBuffer(4 * outputs);
  if (std::max(projectionWeightsSize, outputBuffersSize) < bankSize) return {};

  // Otherwise, a tile has some of the outputs.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const uint64_t sizeOfOutput = std::max<uint64_t>(/*weights=*/units, /*buffers=*/2 * 4);
  if (sizeOfOutput > available) return "QuantFullLSTM: Tile setup fail at the second part.";
  params.computeBiasOutTileSize = CountFitting(available, sizeOfOutput, outputs);
  return {};
}

// Plans the stage that computes the gates from the previous output and the input. Its buffers are
// in two sets, 0 and 1. Both have the same tiles, so the set that needs more memory determines
// them.
Failure StagePlanner::PlanGates() {
  const auto roundUpToEven = [](uint64_t count) { return (count + 1) / 2 * 2; };
  const uint64_t evenRecurrentSize = AlignBuffer(units * roundUpToEven(outputs));
  const uint64_t evenInputSize = AlignBuffer(units * roundUpToEven(inputs));
  const uint64_t inputDataSize = AlignBuffer(inputs * batch);

  // How many bytes each set has for the weights and biases of all units, and for the data and the
  // gates of all samples.
  const uint64_t biasesOfSet = (3 + inputGates) * biasesSize;
  const uint64_t unitsSize[] = {
      biasesOfSet + (1 + inputGates) * evenRecurrentSize + 2 * evenInputSize,
      biasesOfSet + 2 * evenRecurrentSize + (1 + inputGates) * evenInputSize};
  const uint64_t batchSize[] = {outputStatesSize + 2 * gateStatesSize,
                                inputDataSize + 2 * gateStatesSize};
  const auto getLarger = [&](auto getSizeOfSet) {
    return std::max(getSizeOfSet(0), getSizeOfSet(1));
  };
  if (bankSize >= getLarger([&](int set) { return unitsSize[set] + batchSize[set]; })) return {};

  // If all units fit together with one sample, cuts the batch. `free` is the memory that the units
  // leave for samples: that of the one sample, and what is left beside it.
  const uint64_t sampleSize = std::max(batchSize[0], batchSize[1]) / batch;
  const uint64_t neededForOneSample =
      getLarger([&](int set) { return unitsSize[set] + batchSize[set] / batch; });
  if (bankSize >= neededForOneSample) {
    const uint64_t free =
        bankSize - neededForOneSample + std::min(batchSize[0], batchSize[1]) / batch;
    params.computeGateBatch = CountFitting(SubtractOrZero(free, kReserve), sampleSize, batch);
    return {};
  }

  // Otherwise, a tile has one sample and some of the units.
  params.computeGateBatch = 1;
  const uint64_t unitSize = std::max(unitsSize[0], unitsSize[1]) / units;
  const uint32_t unitsOfTile =
      CountFitting(SubtractOrZero(bankSize, sampleSize + kReserve), unitSize, units);
  params.computeGatenumUnits = unitsOfTile;
  const uint64_t needed = getLarger(
      [&](int set) { return batchSize[set] / batch + unitsOfTile * (unitsSize[set] / units); });
  return needed > bankSize ? "QuantFullLSTM: Tile setup fail at the third part." : Failure();
}

// Plans the stage that computes the new cell state from the gates. Its buffers are in two sets. The
// first has the norm weights and the peepholes of the input gate and the forget gate, the second
// those of the cell gate and the output gate. A tile always has all units, but the batch can be
// cut.
Failure StagePlanner::PlanCellState() {
  // Returns the size of those norm weights and peepholes that the layer has. The arguments tell of
  // which gates: the bits of `normWeights` stand for the input, forget, cell and output gate, and
  // those of `peepholes` for the input, forget and output gate.
  const auto getNormAndPeepholeSize = [&](uint32_t normWeights, uint32_t peepholes) {
    const std::bitset<8> present((params.useLayerNorm & normWeights) << 4 |
                                 (params.usePeephole & peepholes));
    return AlignBuffer(2 * units) * present.count();
  };

  // What each set has for all units: some of the biases, norm weights and peepholes.
  const uint64_t firstSetSize = 2 * biasesSize + getNormAndPeepholeSize(0b0011, 0b011);
  const uint64_t secondSetSize =
      (1 + inputGates) * biasesSize + getNormAndPeepholeSize(0b1100, 0b100);

  // Each set also has data for each sample of the batch. If not all samples fit, a tile has as many
  // as there is room for.
  if (bankSize < 3 * gateStatesSize + std::max(secondSetSize, firstSetSize + hiddenStatesSize)) {
    const uint64_t sampleSize = (3 * gateStatesSize + hiddenStatesSize) / batch;
    const uint64_t neededForOneSample =
        std::max(secondSetSize + 3 * gateStatesSize / batch, firstSetSize + sampleSize);
    if (neededForOneSample > bankSize) return "QuantFullLSTM: Tile setup fail at the fourth part.";
    const uint64_t free = bankSize - neededForOneSample + sampleSize;
    params.computeStateBatch = CountFitting(SubtractOrZero(free, kReserve), sampleSize, batch);
  }
  return {};
}

// Plans the last stage, which computes the output from the hidden state. If the layer has a
// projection, the DSP multiplies the hidden state by its weights for that. At least one output of
// one sample is assumed to fit.
void StagePlanner::PlanProjection() {
  const uint64_t outputsSize = AlignBuffer(2 * batch * outputs) + outputStatesSize;
  const uint64_t batchSize = outputsSize + hiddenStatesSize;
  const uint64_t projectionBiases = params.useProjection ? AlignBuffer(4 * outputs) : 0;

  // Cuts the batch, and the outputs as well if not even two samples fit.
  uint32_t outputsOfSample = outputs;
  if (bankSize < projectionBiases + batchSize) {
    const uint64_t available = SubtractOrZero(bankSize, projectionBiases + 4 * kAlignmentReserve);
    const uint64_t sampleSize = batchSize / batch;
    params.computeProjectionBatch = CountFitting(available, sampleSize, batch);
    if (available / sampleSize < 2) {
      const uint64_t sizeOfOutput = outputsSize / (batch * outputs);
      outputsOfSample =
          CountFitting(SubtractOrZero(available, hiddenStatesSize / batch), sizeOfOutput, outputs);
    }
  }

  // The weights of the projection, `units` bytes for each output, have to fit by themselves.
  const bool areWeightsCut = params.useProjection && bankSize < recurrentWeightsSize;
  params.computeProjectionOutput = std::min<uint32_t>(
      outputsOfSample, areWeightsCut ? CountFitting(bankSize, units, outputs) : outputs);
}

}  // namespace

// Writes the command for a QLSTMV2Layer into `record`. Returns a message if a scale is one that the
// DSP can't compute with, or if no tile fits into its memory.
Failure PlanFullLstm(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<QLSTMV2Layer>();
  const Shape& input = layer.GetInput(kLstmInput)->shape;
  const Shape& recurrentWeights = layer.GetInput(kFirstRecurrentWeights + kOutputGate)->shape;
  const Shape& outputState = layer.GetInput(kOutputState)->shape;
  const Shape& cellState = layer.GetInput(kCellState)->shape;
  QuantLstmParams params;
  params.batch = input[0];
  params.inputSize = input[1];
  params.numUnits = recurrentWeights[0];
  params.outputSize = recurrentWeights[1];
  params.prevOutStateZeroPoint = outputState.GetZeroPoint();
  params.inputZeroPoint = input.GetZeroPoint();
  params.hiddenStateZeroPoint = layer.zeroPointHiddenState;

  // Which optional parts the layer has. Without an input gate ("CIFG"), the DSP derives that gate
  // from the forget gate.
  params.useCifg = !HasOperand(layer, kFirstInputWeights + kInputGate);
  params.usePeephole = GetPresentOperands(layer, kFirstPeephole, 3);
  params.useLayerNorm = GetPresentOperands(layer, kFirstNormWeights, kGates);
  params.useProjection = HasOperand(layer, kProjection);

  // Returns the limit of a gate's variance: 1 if the gate is normalised and the scale of its norm
  // weights is at least 0.0001, else 0.
  const auto getVarianceLimit = [&](LstmGate gate) {
    const uint32_t operand = kFirstNormWeights + gate;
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
  if (Failure failure = StagePlanner(params, job.memory.GetSmallerBank().size).PlanAll();
      !failure.empty()) {
    return failure + " QuantFullLSTM: TileSetup failed.";
  }
  SetOperation(record, OpType::QUANTLSTM, params);
  return {};
}

// Assigns the tensors that a QLSTMV2Layer reads to the input slots of its command. Also assigns
// memory for intermediate results to the output slot behind those of the layer's results.
void BindFullLstm(const Job& job, const CommandRecord& record, Operands& operands) {
  BindAllInputs(job, record, operands);
  // The DSP needs memory for intermediate results: for each unit, 9 bytes for each sample and 36
  // bytes besides.
  const auto params = record.Get<QuantLstmParams>();
  const uint64_t units = params.numUnits;
  operands.BindScratch(job.layer.GetNumOutputs(),
                       AlignBuffer(9 * units * params.batch + 36 * units));
}

}  // namespace quiren::vpu
