#include <fmt/format.h>
#include <llvm/ADT/StringRef.h>

#include <array>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <optional>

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

// The memory that the DSP needs for a tile of a QLSTMLayer, in bytes.
struct LstmTileSizes {
  uint64_t operands, results, cellStates;
};

// Returns the memory for a tile with so many cells of the LSTM and so many samples of the batch, or
// std::nullopt if one of the buffers is too large for the DSP.
std::optional<LstmTileSizes> GetTileSizes(const LstmParams& params, uint64_t cells,
                                          uint64_t samples) {
  const uint64_t inputs = Dims4(params.input).d, outputs = Dims4(params.output).d;

  // The operands: the inputs and the previous outputs of each sample, and a weight of 8 bits for
  // each of them and a bias of 32 bits, for each gate of each cell.
  const uint64_t gates = kGates * cells;
  const uint64_t weightsSize = gates * (inputs + outputs);
  const uint64_t biasesSize = 4 * gates;
  const uint64_t operandsSize = AlignBuffer(samples * outputs) + AlignBuffer(samples * inputs) +
                                AlignBuffer(weightsSize) + AlignBuffer(biasesSize);

  // The results: the gates in 16 bits, and 8 bits for each cell of each sample. There is also a
  // buffer for the inputs and outputs together.
  const uint64_t states = cells * samples;
  const uint64_t gatesSize = 2 * kGates * states;
  const uint64_t dataSize = samples * (inputs + outputs);
  const uint64_t resultsSize = AlignBuffer(gatesSize) + AlignBuffer(states) + AlignBuffer(dataSize);

  constexpr uint64_t kMaxBuffer = 65535 - 63;  // so that its aligned size has at most 16 bits
  if (std::max({biasesSize, gatesSize, dataSize}) > kMaxBuffer) return std::nullopt;
  return LstmTileSizes{
      .operands = operandsSize, .results = resultsSize, .cellStates = AlignBuffer(2 * states)};
}

// Return how much memory such a tile needs. Without double buffering, its operands and its results
// share a part of the memory, which has the size of the larger group. With double buffering, they
// share nothing, and there are two buffers for the cell states.
uint64_t GetSizeOfSingleBuffers(const LstmTileSizes& sizes) {
  return std::max(sizes.operands, sizes.results) + sizes.cellStates;
}
uint64_t GetSizeOfDoubleBuffers(const LstmTileSizes& sizes) {
  return sizes.operands + sizes.results + 2 * sizes.cellStates;
}

// Cuts a QLSTMLayer into tiles that fit into the memory bank of `bankSize` bytes, and writes them
// into the record. A tile has some cells of the LSTM, for some samples of the batch. Returns false
// if no tile fits.
bool PlanTiles(LstmParams& params, uint32_t bankSize) {
  const uint32_t allCells = Dims4(params.output).d, allSamples = Dims4(params.output).n;

  // If all cells of a single sample fit, one tile is enough, and needs no double buffering.
  if (allSamples == 1) {
    const auto sizes = GetTileSizes(params, allCells, 1);
    if (sizes && GetSizeOfSingleBuffers(*sizes) <= bankSize) {
      params.tile = {allCells, 1, 1, 1};
      params.memTileSize = GetSizeOfSingleBuffers(*sizes);
      return true;
    }
  }

  // Otherwise, a tile has as many cells as possible, and then as many samples of the batch as fit
  // with them.
  const auto fits = [&](uint32_t cells, uint32_t samples) {
    const auto sizes = GetTileSizes(params, cells, samples);
    return sizes && GetSizeOfDoubleBuffers(*sizes) <= bankSize;
  };
  uint32_t cells = allCells, samples = allSamples;
  while (cells > 0 && !fits(cells, 1)) --cells;
  if (cells == 0) return false;
  while (!fits(cells, samples)) --samples;
  params.tile = {cells, 1, 1, samples};
  params.memTileSize = GetSizeOfDoubleBuffers(*GetTileSizes(params, cells, samples));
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
  size_t count = 0;  // of the factors that are collected
  std::string firstFailure;

  // Collects the next factor. `name` stands for it in the message if it can't be stored.
  const auto add = [&](const std::string& name, double factor) {
    const auto quantised = QuantizeMultiplier(factor);
    if (!quantised && firstFailure.empty()) firstFailure = name;
    factors[count] = quantised.value_or(FixedPoint());
    ++count;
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
        otherGates(record.useCifg ? 1 : 2) {}

  Failure PlanAll();
  Failure PlanWeightSums();
  Failure PlanProjectionSums();
  Failure PlanGates();
  Failure PlanCellState();
  void PlanProjection();

  // The memory that a set of buffers needs, in bytes.
  struct BufferSet {
    uint64_t allUnits;    // for the weights and biases of all units
    uint64_t allSamples;  // for the data of all samples
    uint64_t oneUnit, oneSample;

    uint64_t GetTotal() const { return allUnits + allSamples; }
    uint64_t GetTotalOfOneSample() const { return allUnits + oneSample; }
  };
  BufferSet MakeSet(uint64_t allUnits, uint64_t allSamples) const {
    return {allUnits, allSamples, allUnits / units, allSamples / batch};
  }

  // Plans the gates if not even one sample fits beside the weights of all units.
  Failure CutUnitsOfGates(const BufferSet& first, const BufferSet& second);

  // A tile of the last stage: for so many samples, it has so many outputs.
  struct ProjectionTile {
    uint64_t samples, outputs;
  };
  ProjectionTile CutStatesOfProjection() const;

  static constexpr uint64_t kReserve = 8 * kAlignmentReserve;  // for the alignment of the buffers

  QuantLstmParams& params;
  const uint64_t bankSize, batch, units, inputs, outputs;

  // An LSTM has four gates or, without the optional input gate, three. In some stages, one set of
  // buffers has a kind of weights or biases for a pair of gates, and the other set has this kind
  // for the other one or two gates.
  static constexpr uint64_t kPairOfGates = 2;
  const uint64_t otherGates;

  // Buffers for the operands of one gate, in bytes.
  const uint64_t biasesSize = AlignBuffer(4 * units);
  const uint64_t recurrentWeightsSize = AlignBuffer(outputs * units);
  const uint64_t inputWeightsSize = AlignBuffer(inputs * units);
  // Buffers for the states of all samples, in bytes.
  const uint64_t gateStatesSize = AlignBuffer(2 * batch * units);  // of one gate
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
// the zero points of the data. The weights are in two sets of buffers, and the larger set
// determines how many units a tile has.
Failure StagePlanner::PlanWeightSums() {
  // The first set has the recurrent weights of a pair of gates and the input weights of the others.
  // The second set has the remaining weights. Both have the biases of all gates.
  const uint64_t biasesOfAllGates = (kPairOfGates + otherGates) * biasesSize;
  const uint64_t firstSet =
      biasesOfAllGates + kPairOfGates * recurrentWeightsSize + otherGates * inputWeightsSize;
  const uint64_t secondSet =
      biasesOfAllGates + otherGates * recurrentWeightsSize + kPairOfGates * inputWeightsSize;
  const uint64_t bytesForAllUnits = std::max(firstSet, secondSet);
  if (bytesForAllUnits < bankSize) return {};  // a single tile is enough

  const uint64_t available = SubtractOrZero(bankSize, kReserve);
  const uint64_t bytesForOneUnit = bytesForAllUnits / units;
  if (bytesForOneUnit > available) return "QuantFullLSTM: Tile setup fail at the first part.";
  params.computeBiasnumUnits = CountFitting(available, bytesForOneUnit, units);
  return {};
}

// Plans how the weights of the projection are added up. The projection computes the outputs from
// the hidden states of all units, so it has a weight of one byte for each output and unit.
Failure StagePlanner::PlanProjectionSums() {
  // There are also two buffers with 32 bits for each output. They needn't fit into the bank
  // together with the weights.
  const uint64_t weightsSize = AlignBuffer(outputs * units);
  const uint64_t outputBuffersSize = 2 * AlignBuffer(4 * outputs);
  if (weightsSize < bankSize && outputBuffersSize < bankSize) return {};

  // Otherwise, a tile has some of the outputs.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const uint64_t sizeOfOutput = std::max<uint64_t>(/*weights=*/units, /*buffers=*/2 * 4);
  if (sizeOfOutput > available) return "QuantFullLSTM: Tile setup fail at the second part.";
  params.computeBiasOutTileSize = CountFitting(available, sizeOfOutput, outputs);
  return {};
}

// Plans the stage that computes the gates from the previous output and the input. Its buffers are
// in two sets. Both have the same tiles, so the set that needs more memory determines them.
Failure StagePlanner::PlanGates() {
  // In this stage, the DSP needs room for an even number of weights for each unit.
  const auto roundUpToEven = [](uint64_t count) { return (count + 1) / 2 * 2; };
  const uint64_t recurrentWeights = AlignBuffer(units * roundUpToEven(outputs));  // of one gate
  const uint64_t inputWeights = AlignBuffer(units * roundUpToEven(inputs));       // of one gate
  const uint64_t biasesOfAllGates = (kPairOfGates + otherGates) * biasesSize;

  // The first set has the previous outputs, and the second one the inputs. Each also has the
  // results of two gates.
  const uint64_t inputDataSize = AlignBuffer(inputs * batch);
  const BufferSet first =
      MakeSet(biasesOfAllGates + otherGates * recurrentWeights + kPairOfGates * inputWeights,
              outputStatesSize + 2 * gateStatesSize);
  const BufferSet second =
      MakeSet(biasesOfAllGates + kPairOfGates * recurrentWeights + otherGates * inputWeights,
              inputDataSize + 2 * gateStatesSize);

  // One tile is enough if all units and all samples fit.
  if (std::max(first.GetTotal(), second.GetTotal()) <= bankSize) return {};

  // Otherwise, a tile has all units and some samples or, if not even one sample fits beside all
  // units, one sample and some units.
  const uint64_t neededForOneSample =
      std::max(first.GetTotalOfOneSample(), second.GetTotalOfOneSample());
  if (neededForOneSample > bankSize) return CutUnitsOfGates(first, second);

  // The samples get what the units leave free: the memory of the one sample, and the rest of the
  // bank. The one sample counts with its size in the smaller set, since no set has less free memory
  // than that.
  const auto [smallerSample, largerSample] = std::minmax({first.oneSample, second.oneSample});
  const uint64_t free = bankSize - neededForOneSample + smallerSample;
  params.computeGateBatch = CountFitting(SubtractOrZero(free, kReserve), largerSample, batch);
  return {};
}

// Gives the tiles of the gates a single sample, and as many units as fit beside it. Returns a
// message if not even one unit fits.
Failure StagePlanner::CutUnitsOfGates(const BufferSet& first, const BufferSet& second) {
  const uint64_t sampleSize = std::max(first.oneSample, second.oneSample);
  const uint64_t unitSize = std::max(first.oneUnit, second.oneUnit);
  const uint64_t available = SubtractOrZero(bankSize, sampleSize + kReserve);
  const uint32_t unitsOfTile = CountFitting(available, unitSize, units);
  params.computeGateBatch = 1;
  params.computeGatenumUnits = unitsOfTile;

  // The tile has at least one unit, even if there is no room for it beside the reserve. It may use
  // the reserve, but must fit into the bank.
  const uint64_t firstSize = first.oneSample + unitsOfTile * first.oneUnit;
  const uint64_t secondSize = second.oneSample + unitsOfTile * second.oneUnit;
  if (std::max(firstSize, secondSize) > bankSize) {
    return "QuantFullLSTM: Tile setup fail at the third part.";
  }
  return {};
}

// Plans the stage that computes the new cell state from the gates. A tile always has all units, but
// the batch can be cut.
Failure StagePlanner::PlanCellState() {
  // The first set of buffers has the norm weights and the peepholes of the input gate and the
  // forget gate, the second set those of the cell gate and the output gate. All of them are
  // optional, so count which ones the layer has. The cell gate has no peephole, so that of the
  // output gate is the third one.
  const auto hasNorm = [&](LstmGate gate) { return params.useLayerNorm >> gate & 1; };
  const auto hasPeephole = [&](uint32_t i) { return params.usePeephole >> i & 1; };
  const uint64_t optionalInFirstSet =
      hasNorm(kInputGate) + hasNorm(kForgetGate) + hasPeephole(0) + hasPeephole(1);
  const uint64_t optionalInSecondSet = hasNorm(kCellGate) + hasNorm(kOutputGate) + hasPeephole(2);
  const uint64_t optionalSize = AlignBuffer(2 * units);  // for a gate's norm weights or peephole

  // Each set also has some of the biases, and three buffers with 16 bits for each unit and sample.
  // Only the first set has the hidden states.
  const uint64_t statesSize = 3 * gateStatesSize;
  const BufferSet first =
      MakeSet(2 * biasesSize + optionalInFirstSet * optionalSize, statesSize + hiddenStatesSize);
  const BufferSet second =
      MakeSet(otherGates * biasesSize + optionalInSecondSet * optionalSize, statesSize);

  // One tile is enough if all samples fit.
  if (std::max(first.GetTotal(), second.GetTotal()) <= bankSize) return {};

  // Otherwise, a tile has some samples. They get the memory that a tile with one sample leaves
  // free, and the memory of this sample.
  const uint64_t neededForOneSample =
      std::max(first.GetTotalOfOneSample(), second.GetTotalOfOneSample());
  if (neededForOneSample > bankSize) return "QuantFullLSTM: Tile setup fail at the fourth part.";
  const uint64_t sampleSize = first.oneSample;  // the second set needs less
  const uint64_t free = bankSize - neededForOneSample + sampleSize;
  params.computeStateBatch = CountFitting(SubtractOrZero(free, kReserve), sampleSize, batch);
  return {};
}

// Plans the last stage, which computes the output from the hidden state. If the layer has a
// projection, the DSP multiplies the hidden state by its weights for that. At least one output of
// one sample is assumed to fit.
void StagePlanner::PlanProjection() {
  const ProjectionTile tile = CutStatesOfProjection();
  params.computeProjectionBatch = tile.samples;

  // The weights of the projection limit the outputs of a tile, too: there are `units` bytes of them
  // for each output. They needn't fit into the bank together with the states.
  const uint64_t weightsSize = AlignBuffer(outputs * units);
  const bool doAllWeightsFit = !params.useProjection || weightsSize <= bankSize;
  const uint64_t maxOutputs = doAllWeightsFit ? outputs : CountFitting(bankSize, units, outputs);
  params.computeProjectionOutput = std::min(tile.outputs, maxOutputs);
}

// Returns the largest tile of the last stage for which the hidden states and the outputs fit into
// the bank, without regard to the weights of the projection.
StagePlanner::ProjectionTile StagePlanner::CutStatesOfProjection() const {
  // There are two buffers for outputs: one with 16 bits for each output, and one with 8 bits.
  const uint64_t outputsSize = AlignBuffer(2 * batch * outputs) + AlignBuffer(batch * outputs);
  const uint64_t samplesSize = outputsSize + hiddenStatesSize;
  const uint64_t projectionBiases = params.useProjection ? AlignBuffer(4 * outputs) : 0;
  if (projectionBiases + samplesSize <= bankSize) return {batch, outputs};

  // If not all samples fit, a tile has as many as there is room for.
  const uint64_t available = SubtractOrZero(bankSize, projectionBiases + 4 * kAlignmentReserve);
  const uint64_t sampleSize = samplesSize / batch;
  if (sampleSize <= available) return {CountFitting(available, sampleSize, batch), outputs};

  // If not even one sample fits, a tile has some of its outputs, beside its whole hidden state.
  const uint64_t availableForOutputs = SubtractOrZero(available, hiddenStatesSize / batch);
  const uint64_t sizeOfOutput = outputsSize / (batch * outputs);
  return {/*samples=*/1, CountFitting(availableForOutputs, sizeOfOutput, outputs)};
}

// Writes into the record which optional operands the layer has, and the limits of its gates'
// variances.
void SetOptionalParts(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  // Without an input gate ("CIFG"), the DSP derives that gate from the forget gate.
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
  SetOptionalParts(layer, params);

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
