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
  // Each sample has inputs and previous outputs of 8 bits. There are buffers for both, and a third
  // one that has them joined.
  const uint64_t inputs = Dims4(params.input).d, outputs = Dims4(params.output).d;
  const uint64_t inputsSize = samples * inputs, previousOutputsSize = samples * outputs;
  const uint64_t joinedSize = inputsSize + previousOutputsSize;

  // Each cell has four gates. A gate has a weight of 8 bits for each input and each previous
  // output, and a bias of 32 bits.
  const uint64_t gates = kGates * cells;
  const uint64_t weightsSize = gates * (inputs + outputs);
  const uint64_t biasesSize = 4 * gates;

  // For each sample, the DSP computes gates and cell states of 16 bits, and new outputs of 8 bits.
  const uint64_t gateValuesSize = 2 * gates * samples;
  const uint64_t cellStatesSize = 2 * cells * samples;
  const uint64_t newOutputsSize = cells * samples;

  // No buffer except that for the weights may have more than 65535 bytes after it is aligned.
  constexpr uint64_t kMaxSize = AlignDown(65535);
  const uint64_t largestSize = std::max({inputsSize, previousOutputsSize, joinedSize, biasesSize,
                                         gateValuesSize, cellStatesSize, newOutputsSize});
  if (largestSize > kMaxSize) return std::nullopt;

  return LstmTileSizes{.operands = AlignBuffer(inputsSize) + AlignBuffer(previousOutputsSize) +
                                   AlignBuffer(weightsSize) + AlignBuffer(biasesSize),
                       .results = AlignBuffer(gateValuesSize) + AlignBuffer(newOutputsSize) +
                                  AlignBuffer(joinedSize),
                       .cellStates = AlignBuffer(cellStatesSize)};
}

// Return how much memory a tile of a QLSTMLayer needs. Without double buffering, its operands and
// its results share a part of the memory, which has the size of the larger group. With double
// buffering, they share nothing, and there are two buffers for the cell states.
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

  // If the batch has a single sample, try one tile with all cells of the LSTM. Such a tile needs no
  // double buffering.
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

  // The DSP adds up products for each gate. These sums have the same scale as the biases. The
  // factor converts them to fixed-point numbers, in which `kGateOne` stands for 1.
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

// Returns a bit for each of `count` operands. Bit i is 1 if the layer has operand `first` + i.
uint8_t GetPresenceBits(const QLSTMV2Layer& layer, uint32_t first, uint32_t count) {
  uint8_t bits = 0;
  for (uint32_t i = 0; i < count; ++i) bits |= HasOperand(layer, first + i) << i;
  return bits;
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
// tile of a stage fits.
struct StagePlanner {
  StagePlanner(QuantLstmParams& record, uint64_t sizeOfBank)
      : params(record),
        bankSize(sizeOfBank),
        batch(record.batch),
        units(record.numUnits),
        inputs(record.inputSize),
        outputs(record.outputSize),
        gates(record.useCifg ? 3 : 4) {}

  Failure PlanAll();
  Failure PlanWeightSums();
  Failure PlanProjectionSums();
  Failure PlanGates();
  Failure PlanCellState();
  Failure PlanProjection();

  // The sizes of one of the two sets of buffers that a stage has, in bytes.
  struct BufferSet {
    uint64_t GetTotal() const { return weights + data; }

    uint64_t weights;  // of all units, together with their biases
    uint64_t data;     // of all samples
  };

  // The sizes of the gates' weights and biases in each of two sets of buffers, in bytes.
  struct WeightSizes {
    uint64_t firstSet, secondSet;
  };
  WeightSizes GetWeightSizes(uint64_t recurrentWeights, uint64_t inputWeights) const;

  Failure CutUnitsOfGates(const BufferSet& first, const BufferSet& second);
  uint64_t GetOptionalWeightsSize(LstmGate gate) const;

  // The size of a tile in the last stage, which computes the outputs of the LSTM: how many samples
  // of the batch the tile has, and how many outputs of each sample.
  struct ProjectionTile {
    uint64_t samples, outputs;
  };
  std::optional<ProjectionTile> CutStatesOfProjection() const;

  static constexpr uint64_t kReserve = 8 * kAlignmentReserve;  // for the alignment of the buffers

  QuantLstmParams& params;
  const uint64_t bankSize, batch, units, inputs, outputs;
  const uint64_t gates;  // 4 or, without the optional input gate, 3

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
  return PlanProjection();
}

// Returns how many bytes the weights and biases of the gates take in each of two sets of buffers.
// Each set has about half of the weights, and all biases. `recurrentWeights` and `inputWeights` are
// the sizes of one gate's weights.
StagePlanner::WeightSizes StagePlanner::GetWeightSizes(uint64_t recurrentWeights,
                                                       uint64_t inputWeights) const {
  // The first set has the input weights of two gates and the recurrent weights of the other gates.
  // The second set has the remaining weights.
  const uint64_t otherGates = gates - 2;
  const uint64_t allBiases = gates * biasesSize;
  return {.firstSet = allBiases + otherGates * recurrentWeights + 2 * inputWeights,
          .secondSet = allBiases + 2 * recurrentWeights + otherGates * inputWeights};
}

// Plans the first stage, which adds up the weights of each unit. The DSP multiplies these sums by
// the zero points of the data. A tile has as many units as fit. Returns a message if none fits.
Failure StagePlanner::PlanWeightSums() {
  // The weights and biases of the gates are spread over two sets of buffers, with about half of the
  // weights in each. Each set has to fit into a memory bank, so the larger one limits the tile.
  const auto [firstSet, secondSet] = GetWeightSizes(recurrentWeightsSize, inputWeightsSize);
  const uint64_t sizeOfAllUnits = std::max(firstSet, secondSet);
  if (sizeOfAllUnits < bankSize) return {};  // a single tile is enough

  // Some memory is kept free, because the sizes of the buffers are rounded up.
  const uint64_t available = SubtractOrZero(bankSize, kReserve);
  const uint64_t sizeOfUnit = sizeOfAllUnits / units;
  if (sizeOfUnit > available) return "QuantFullLSTM: Tile setup fail at the first part.";
  params.computeBiasnumUnits = CountFitting(available, sizeOfUnit, units);
  return {};
}

// Plans the second stage, which adds up the weights of the projection for each output. The DSP
// multiplies these sums by the zero point of the hidden states. A tile has as many outputs as fit.
// Returns a message if none fits. These tiles are planned even if the layer has no projection.
Failure StagePlanner::PlanProjectionSums() {
  // For each output, the weights take `units` bytes, and two other buffers take 4 bytes each. The
  // weights needn't fit into the bank together with the other buffers. So only the larger one of
  // `weightsSize` and `otherBuffersSize` limits the tile.
  const uint64_t weightsSize = AlignBuffer(outputs * units);
  const uint64_t otherBuffersSize = 2 * AlignBuffer(4 * outputs);
  if (std::max(weightsSize, otherBuffersSize) < bankSize) return {};  // a single tile is enough

  // Some memory is kept free, because the sizes of up to two buffers are rounded up.
  const uint64_t available = SubtractOrZero(bankSize, 2 * kAlignmentReserve);
  const uint64_t weightsOfOutput = units, otherBytesOfOutput = 2 * 4;
  const uint64_t sizeOfOutput = std::max(weightsOfOutput, otherBytesOfOutput);
  if (sizeOfOutput > available) return "QuantFullLSTM: Tile setup fail at the second part.";
  params.computeBiasOutTileSize = CountFitting(available, sizeOfOutput, outputs);
  return {};
}

// Plans the stage that computes the gates from the previous outputs and the inputs. There are two
// sets of buffers, and each has to fit into a memory bank. Returns a message if no tile fits.
Failure StagePlanner::PlanGates() {
  // In this stage, each unit has an even number of recurrent weights and an even number of input
  // weights. One weight of each kind can be unused.
  const auto roundUpToEven = [](uint64_t count) { return (count + 1) / 2 * 2; };
  const uint64_t recurrentWeights = AlignBuffer(units * roundUpToEven(outputs));  // of one gate
  const uint64_t inputWeights = AlignBuffer(units * roundUpToEven(inputs));       // of one gate
  const WeightSizes weights = GetWeightSizes(recurrentWeights, inputWeights);

  // The DSP needs two sets of buffers, `first` and `second`. Each has weights, and room for the
  // results of two gates. In addition, `first` has the previous outputs, and `second` has the
  // inputs.
  const uint64_t resultsSize = 2 * gateStatesSize;
  const BufferSet first = {.weights = weights.firstSet, .data = outputStatesSize + resultsSize};
  const BufferSet second = {.weights = weights.secondSet,
                            .data = AlignBuffer(inputs * batch) + resultsSize};
  if (std::max(first.GetTotal(), second.GetTotal()) <= bankSize) return {};  // one tile is enough

  // Find out how large a tile with one sample and all units of the LSTM is. If this tile doesn't
  // fit into the bank, each tile gets only some of the units.
  const uint64_t firstSample = first.data / batch, secondSample = second.data / batch;
  const uint64_t sizeWithOneSample =
      std::max(first.weights + firstSample, second.weights + secondSample);
  if (sizeWithOneSample > bankSize) return CutUnitsOfGates(first, second);

  // Otherwise, a tile has all units, and as many samples as fit beside the weights.
  // `roomForWeights` is enough for the weights in `first`, and also for those in `second`.
  //
  // For example, `first` has 50 bytes of weights and 20 bytes for each sample, and `second` has 60
  // and 5. Then `sizeWithOneSample` is 50 + 20 = 70, and `roomForWeights` is 70 - 5 = 65.
  const auto [smallerSample, largerSample] = std::minmax(firstSample, secondSample);
  const uint64_t roomForWeights = sizeWithOneSample - smallerSample;
  const uint64_t available = SubtractOrZero(bankSize, roomForWeights + kReserve);
  params.computeGateBatch = CountFitting(available, /*size=*/largerSample, batch);
  return {};
}

// Plans the tiles of the gates if a tile with all units of the LSTM is too large for the bank. Each
// tile has a single sample of the batch, and as many units as fit. `first` and `second` are the
// sizes that the two sets of buffers would have with all units and all samples. Returns a message
// if not even one unit fits.
Failure StagePlanner::CutUnitsOfGates(const BufferSet& first, const BufferSet& second) {
  // Compute how many bytes one sample of the batch and one unit of the LSTM take. These sizes
  // differ between the buffers in `first` and those in `second`. Take the larger ones, because the
  // buffers of either set have to fit into a memory bank.
  const uint64_t sampleSize = std::max(first.data, second.data) / batch;
  const uint64_t unitSize = std::max(first.weights, second.weights) / units;

  // Some memory is kept free, because the sizes of the buffers are rounded up.
  const uint64_t available = SubtractOrZero(bankSize, sampleSize + kReserve);
  const uint32_t unitsOfTile = CountFitting(available, unitSize, units);
  params.computeGateBatch = 1;
  params.computeGatenumUnits = unitsOfTile;

  // CountFitting() returns 1 even if there is no room for a unit. So check whether the tile fits
  // into the whole bank.
  const auto getTileSize = [&](const BufferSet& set) {
    return set.data / batch + unitsOfTile * (set.weights / units);
  };
  if (std::max(getTileSize(first), getTileSize(second)) > bankSize) {
    return "QuantFullLSTM: Tile setup fail at the third part.";
  }
  return {};
}

// Returns the size of a gate's norm weights and of its peephole. Both are optional, and have 16
// bits for each unit.
uint64_t StagePlanner::GetOptionalWeightsSize(LstmGate gate) const {
  const bool hasNormWeights = params.useLayerNorm >> gate & 1;

  // `usePeephole` has bit 0 for the input gate, bit 1 for the forget gate and bit 2 for the output
  // gate. The cell gate has no peephole.
  const uint32_t peepholeBit = gate == kOutputGate ? 2 : uint32_t{gate};
  const bool hasPeephole = gate != kCellGate && (params.usePeephole >> peepholeBit & 1);

  const uint64_t buffers = uint64_t{hasNormWeights} + uint64_t{hasPeephole};
  return buffers * AlignBuffer(2 * units);
}

// Plans the stage that computes the new cell states from the gates. A tile has all units, and as
// many samples of the batch as fit. Returns a message if not even one sample fits.
Failure StagePlanner::PlanCellState() {
  // There are two sets of buffers, and each has to fit into a memory bank. Each has the biases and
  // the optional weights of some gates, and three buffers with 16 bits for each unit and sample.
  // Only the first set also has the hidden states.
  const BufferSet first = {
      .weights =
          2 * biasesSize + GetOptionalWeightsSize(kInputGate) + GetOptionalWeightsSize(kForgetGate),
      .data = 3 * gateStatesSize + hiddenStatesSize,
  };
  const BufferSet second = {
      .weights = (gates - 2) * biasesSize + GetOptionalWeightsSize(kCellGate) +
                 GetOptionalWeightsSize(kOutputGate),
      .data = 3 * gateStatesSize,
  };
  if (std::max(first.GetTotal(), second.GetTotal()) <= bankSize) return {};  // one tile is enough

  // Otherwise, a tile has as many samples as fit, but at least one.
  const uint64_t firstSample = first.data / batch, secondSample = second.data / batch;
  const uint64_t sizeWithOneSample =
      std::max(first.weights + firstSample, second.weights + secondSample);
  if (sizeWithOneSample > bankSize) return "QuantFullLSTM: Tile setup fail at the fourth part.";

  // A tile has one sample, and as many further samples as fit. Any sample takes `firstSample` bytes
  // in the buffers of `first`, and fewer bytes in the buffers of `second`. So `firstSample` limits
  // the number of samples. Some memory is kept free, because buffer sizes are rounded up.
  const uint64_t available = SubtractOrZero(bankSize, sizeWithOneSample + kReserve);
  const uint64_t furtherSamples = available / firstSample;
  params.computeStateBatch = std::min(batch, 1 + furtherSamples);
  return {};
}

// Plans the last stage, which computes the output from the hidden state. If the layer has a
// projection, the DSP multiplies the hidden state by the weights of the projection. Returns a
// message if not even the smallest tile fits, which has one output of one sample.
Failure StagePlanner::PlanProjection() {
  const std::optional<ProjectionTile> tile = CutStatesOfProjection();
  if (!tile) return "QuantFullLSTM: Tile setup fail at the fifth part.";
  params.computeProjectionBatch = tile->samples;

  // If there is a projection, it has `units` weights of one byte for each output. Limit the outputs
  // of a tile to those whose weights fit into the bank. This only counts the weights, while
  // CutStatesOfProjection() has counted all other buffers.
  const uint64_t weightsSize = AlignBuffer(outputs * units);
  const bool doAllWeightsFit = !params.useProjection || weightsSize <= bankSize;
  const uint64_t maxOutputs = doAllWeightsFit ? outputs : CountFitting(bankSize, units, outputs);
  params.computeProjectionOutput = std::min(tile->outputs, maxOutputs);
  return {};
}

// Returns the largest tile of the last stage for which the hidden states and the outputs fit into
// the bank, without regard to the weights of the projection. Returns std::nullopt if there is none.
std::optional<StagePlanner::ProjectionTile> StagePlanner::CutStatesOfProjection() const {
  // There are four buffers: for the hidden states, for the outputs in 16 bits, for the outputs in 8
  // bits, and for the biases of the projection, if there is one.
  const uint64_t outputsSize = AlignBuffer(2 * batch * outputs) + AlignBuffer(batch * outputs);
  const uint64_t samplesSize = hiddenStatesSize + outputsSize;
  const uint64_t projectionBiases = params.useProjection ? AlignBuffer(4 * outputs) : 0;
  if (projectionBiases + samplesSize <= bankSize) {
    return ProjectionTile{.samples = batch, .outputs = outputs};
  }

  // The smallest tile has one output of one sample, in two buffers. It still needs the biases of
  // all outputs.
  const uint64_t sizeOfSmallestTile = projectionBiases + AlignBuffer(units) + 2 * AlignBuffer(1);
  if (sizeOfSmallestTile > bankSize) return std::nullopt;

  // If not all samples fit, a tile has as many as there is room for. Some memory is kept free,
  // because the sizes of the four buffers are rounded up.
  const uint64_t available = SubtractOrZero(bankSize, projectionBiases + 4 * kAlignmentReserve);
  const uint64_t sizeOfSample = samplesSize / batch;
  const uint64_t fittingSamples = std::min(batch, available / sizeOfSample);
  if (fittingSamples >= 1) return ProjectionTile{.samples = fittingSamples, .outputs = outputs};

  // If not even one sample fits with all of its outputs, a tile has only some outputs of one
  // sample. It still has the whole hidden state of this sample.
  const uint64_t sizeOfHiddenState = hiddenStatesSize / batch;
  const uint64_t sizeOfOutput = outputsSize / (batch * outputs);
  const uint64_t roomForOutputs = SubtractOrZero(available, sizeOfHiddenState);
  return ProjectionTile{.samples = 1,
                        .outputs = CountFitting(roomForOutputs, sizeOfOutput, outputs)};
}

// Writes into the record which optional operands the layer has.
void SetOptionalOperands(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  // Without weights for the input gate, the DSP derives this gate from the forget gate ("CIFG").
  params.useCifg = !HasOperand(layer, kFirstInputWeights + kInputGate);
  params.useProjection = HasOperand(layer, kProjection);

  // These fields have a bit for each gate. The cell gate has no peephole, so bit 2 of `usePeephole`
  // stands for the output gate.
  params.usePeephole = GetPresenceBits(layer, kFirstPeephole, /*count=*/3);
  params.useLayerNorm = GetPresenceBits(layer, kFirstNormWeights, /*count=*/kGates);
}

// Writes into the record the limit for the variance of each gate. It is 1 if the gate is
// normalised and the scale of its norm weights is at least 0.0001, else 0.
void SetVarianceLimits(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  const auto getLimit = [&](LstmGate gate) {
    const uint32_t operand = kFirstNormWeights + gate;
    return HasOperand(layer, operand) && layer.GetInput(operand)->shape.GetScale() * 10000 >= 1;
  };
  params.inputVarianceLimit = getLimit(kInputGate);
  params.forgetVarianceLimit = getLimit(kForgetGate);
  params.cellVarianceLimit = getLimit(kCellGate);
  params.outputVarianceLimit = getLimit(kOutputGate);
}

// Writes the layer's extents and zero points into the record.
void SetExtentsAndZeroPoints(const QLSTMV2Layer& layer, QuantLstmParams& params) {
  const Shape& input = layer.GetInput(kLstmInput)->shape;
  const Shape& recurrentWeights = layer.GetInput(kFirstRecurrentWeights + kOutputGate)->shape;
  params.batch = input[0];
  params.inputSize = input[1];
  params.numUnits = recurrentWeights[0];
  params.outputSize = recurrentWeights[1];
  params.prevOutStateZeroPoint = layer.GetInput(kOutputState)->shape.GetZeroPoint();
  params.inputZeroPoint = input.GetZeroPoint();
  params.hiddenStateZeroPoint = layer.zeroPointHiddenState;
}

// Writes the scale of the cell state into the record, as a power of two: -11 stands for 2^-11.
// Returns false if the scale isn't a power of two.
bool SetCellShift(float scale, QuantLstmParams& params) {
  const double exponent = std::log2(scale), nearestInteger = std::round(exponent);
  const bool isPowerOfTwo = std::abs(exponent - nearestInteger) < 0.001;
  if (isPowerOfTwo) params.cellShift = static_cast<int32_t>(nearestInteger);
  return isPowerOfTwo;
}

}  // namespace

// Writes the command for a QLSTMV2Layer into `record`. Returns a message if a scale is one that the
// DSP can't compute with, or if no tile fits into its memory.
Failure PlanFullLstm(const Job& job, CommandRecord& record) {
  const auto& layer = *job.layer.As<QLSTMV2Layer>();
  const float cellScale = layer.GetInput(kCellState)->shape.GetScale();
  const float outputScale = layer.GetInput(kOutputState)->shape.GetScale();

  QuantLstmParams params;
  SetExtentsAndZeroPoints(layer, params);
  SetOptionalOperands(layer, params);
  SetVarianceLimits(layer, params);
  if (!SetCellShift(cellScale, params)) return "QuantFullLSTM: Check log2 failed.";
  if (Failure failure = SetFactors(layer, params); !failure.empty()) return failure;

  // The layer can limit the cell state and the output.
  params.quantizedCellClip = QuantizeClip(layer.cellClip, cellScale, INT16_MAX);
  params.quantizedProjectionClip = QuantizeClip(layer.projectionClip, outputScale, INT8_MAX);

  // Cut each stage of the computation into tiles. The planner writes them into `params`.
  StagePlanner planner(params, job.memory.GetSmallerBank().size);
  if (Failure failure = planner.PlanAll(); !failure.empty()) {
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
