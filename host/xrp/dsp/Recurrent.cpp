// Operations of the simulated vision DSP that compute one time step of a recurrent network. Their
// inputs are in the order in which the operation of the model has them.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {

namespace {

// The input, the hidden state and the result of QuantizedLstm have this scale and zero point.
constexpr float kLstmScale = 1.0f / 128;
constexpr int kLstmZeroPoint = 128;
constexpr float kLstmCellScale = 1.0f / 2048;  // of the cell state

// Describes an input of QuantizedLstm: a matrix of quantised numbers.
struct Matrix {
  uint32_t rows, columns;
  Type type;
  double scale;
  int zeroPoint = 0;
};

// Returns input number `slot` of the operation as a tensor. `matrix` describes it.
Tensor GetMatrix(const Call& call, size_t slot, const Matrix& matrix) {
  const vpu::Dims4 dims = {.d = matrix.columns, .w = matrix.rows, .h = 1, .n = 1};
  Tensor tensor = GetInput(call, slot, dims, matrix.type);
  // GetInput returns four dimensions, but the kernel wants weights with two.
  tensor.shape = {static_cast<int32_t>(matrix.rows), static_cast<int32_t>(matrix.columns)};
  tensor.scale = static_cast<float>(matrix.scale);
  tensor.zeroPoint = matrix.zeroPoint;
  return tensor;
}

// Returns the scale of the biases of QuantizedLstm. The record has it multiplied by 4096.
double GetBiasScale(const vpu::LstmParams& params) {
  return FactorFromLeftShift(static_cast<int32_t>(params.accMultiplier), params.accShift) / 4096;
}

// Returns the inputs of QuantizedLstm. The kernel takes them in the order in which the DSP's
// operation has them.
std::vector<Tensor> GetLstmInputs(const vpu::LstmParams& params, const Call& call) {
  const uint32_t batch = params.input.n, inputSize = params.input.d, units = params.output.d;
  // Describe each input by its rows, columns, type, scale and zero point.
  const Matrix input = {batch, inputSize, Type::kUInt8, kLstmScale, kLstmZeroPoint};
  const Matrix hiddenState = {batch, units, Type::kUInt8, kLstmScale, kLstmZeroPoint};
  const Matrix cellState = {batch, units, Type::kInt16, kLstmCellScale};

  // A bias is added to products of weights and inputs, so biasScale = weightScale * kLstmScale.
  const double biasScale = GetBiasScale(params);
  const double weightScale = biasScale / kLstmScale;
  const Matrix bias = {/*rows=*/1, units, Type::kInt32, biasScale};
  const Matrix inputWeights = {units, inputSize, Type::kUInt8, weightScale, params.zeroPtWeights};
  const Matrix hiddenWeights = {units, units, Type::kUInt8, weightScale, params.zeroPtWeights};

  // The cell has four gates, each with its own weights and bias.
  const Matrix matrices[] = {
      input,                                                       // slot 0
      inputWeights,  inputWeights,  inputWeights,  inputWeights,   // slots 1 to 4
      hiddenWeights, hiddenWeights, hiddenWeights, hiddenWeights,  // slots 5 to 8
      bias,          bias,          bias,          bias,           // slots 9 to 12
      cellState,     hiddenState,                                  // slots 13 and 14
  };
  std::vector<Tensor> inputs;
  for (size_t slot = 0; slot < std::size(matrices); ++slot) {
    inputs.push_back(GetMatrix(call, slot, matrices[slot]));
  }
  return inputs;
}

}  // namespace

// Throws a Failure unless a tensor with the extents `dims` consists of `rows` rows of `dims.d`
// numbers.
static void RequireRows(const vpu::Dims4& dims, uint32_t rows) {
  const uint64_t numbersInRows = uint64_t{rows} * dims.d;
  Require(Count(dims) == numbersInRows, "its operands aren't rows");
}

// Executes one step of an LSTM cell with 8-bit weights and a 16-bit cell state. The cell computes a
// new cell state, which is its memory, and a result for each of its units.
void QuantizedLstm(const vpu::LstmParams& params, const Call& call) {
  // The input and the result must be matrices with a row for each element of the batch.
  const uint32_t batch = params.input.n;
  RequireRows(params.input, batch);
  RequireRows(params.output, batch);

  // Read the cell's input, its weights and biases, and its state after the previous step.
  const std::vector<Tensor> inputs = GetLstmInputs(params, call);
  std::vector<const Tensor*> inputPointers;
  for (const Tensor& input : inputs) inputPointers.push_back(&input);

  const uint32_t units = params.output.d;  // each row of the result has a number for each unit
  const vpu::Dims4 resultDims = {.d = units, .w = batch, .h = 1, .n = 1};
  Tensor cellState = GetOutput(call, 0, resultDims, Type::kInt16);
  cellState.scale = kLstmCellScale;
  Tensor result = GetOutput(call, 1, resultDims);
  result.scale = kLstmScale;
  result.zeroPoint = kLstmZeroPoint;

  // Compute the new cell state and the result.
  const Tensor* const outputs[] = {&cellState, &result};
  ComputeAll({Op::kQuantizedLstm}, inputPointers, outputs);
}

namespace {

// A gate of the cell computes the sum of up to three products: of weights with the input, with the
// hidden state, and with the cell state. The first three factors bring these products to the scale
// of the sum. `norm` is the scale of the weights of layer normalisation.
struct GateFactors {
  double input, recurrent, cell, norm;
};

}  // namespace

// Executes one step of an LSTM cell whose inputs, weights and states are all quantised. This
// computes with floats, that is, with the stored numbers multiplied by the record's factors. Unlike
// in the DSP, nothing is rounded before the result.
void FullyQuantizedLstm(const vpu::QuantLstmParams& params, const Call& call) {
  const uint32_t batch = params.batch, units = params.numUnits;
  const double cellScale = PowerOfTwo(params.cellShift);
#define FACTOR(name) FactorFromLeftShift(params.name##Multiplier, params.name##Shift)
  const GateFactors gates[] = {
      {FACTOR(inputToInput), FACTOR(recurrentToInput), FACTOR(cellToInput), FACTOR(inputLayerNorm)},
      {FACTOR(inputToForget), FACTOR(recurrentToForget), FACTOR(cellToForget),
       FACTOR(forgetLayerNorm)},
      {FACTOR(inputToCell), FACTOR(recurrentToCell), 0, FACTOR(cellLayerNorm)},
      {FACTOR(inputToOutput), FACTOR(recurrentToOutput), FACTOR(cellToOutput),
       FACTOR(outputLayerNorm)}};
  // In the DSP, the hidden state is a product of two numbers with 15 fractional bits. So the
  // record's factor is for a number with 30 fractional bits.
  double outputFactor = FACTOR(hiddenState) * (1 << 30);
  const double projection = FACTOR(projection);
#undef FACTOR

  // The numbers of the kernel's operands. Some operands, such as the biases, exist for several
  // gates. Then the number is that of the first gate, and the other gates follow.
  //
  // The inputs of the DSP's operation are in the same order, but kCellClip and kProjectionClip
  // aren't among them. So the weights of layer normalisation are the DSP's inputs 20 to 23, from
  // kNormSlots on, and the kernel's operands 22 to 25.
  enum : size_t {
    kInput = 0,
    kInputWeights = 1,
    kRecurrentWeights = 5,
    kCellWeights = 9,
    kBiases = 12,
    kProjectionWeights = 16,
    kProjectionBias = 17,
    kHiddenState = 18,
    kCellState = 19,
    kCellClip = 20,
    kProjectionClip = 21,
    kNormSlots = 20,
    kOperands = 26,
  };
  Floats operands(kOperands);
  operands.Read<int8_t>(kInput, call, kInput, {batch, params.inputSize}, params.inputZeroPoint);
  operands.Read<int8_t>(kHiddenState, call, kHiddenState, {batch, params.outputSize},
                        params.prevOutStateZeroPoint);
  operands.Read<int16_t>(kCellState, call, kCellState, {batch, units}, 0, cellScale);

  // The gates are input, forget, cell and output. With CIFG the cell has no input gate.
  constexpr size_t kCellGate = 2, kOutputGate = 3;
  for (size_t gate = params.useCifg ? 1 : 0; gate < std::size(gates); ++gate) {
    const GateFactors& factors = gates[gate];
    // A gate's sum has the scale 1/4096, unless it is normalised, which removes any scale.
    const bool isNormalised = params.useLayerNorm >> gate & 1;
    const double sumScale = isNormalised ? 1 : 1.0 / 4096;
    const double biasScale = isNormalised ? factors.norm / 1024 : factors.input * sumScale;
    const auto read = [&]<class T>(T, size_t slot, std::initializer_list<uint32_t> extents,
                                   double factor) {
      operands.Read<T>(slot < kCellClip ? slot : slot + 2, call, slot, extents, 0, factor);
    };
    read(int8_t{}, kInputWeights + gate, {units, params.inputSize}, factors.input * sumScale);
    read(int8_t{}, kRecurrentWeights + gate, {units, params.outputSize},
         factors.recurrent * sumScale);
    // Peephole weights let a gate see the cell state. The cell gate has none.
    const size_t peephole = gate == kOutputGate ? 2 : gate;
    if (gate != kCellGate && params.usePeephole >> peephole & 1) {
      read(int16_t{}, kCellWeights + peephole, {units}, factors.cell * sumScale / cellScale);
    }
    read(int32_t{}, kBiases + gate, {units}, biasScale);
    if (isNormalised) read(int16_t{}, kNormSlots + gate, {units}, factors.norm);
  }

  int32_t zeroPoint = params.hiddenStateZeroPoint;
  if (params.useProjection) {
    operands.Read<int8_t>(kProjectionWeights, call, kProjectionWeights, {params.outputSize, units},
                          0, outputFactor * projection);
    if (!call.inputs[kProjectionBias].empty()) {
      operands.Read<int32_t>(kProjectionBias, call, kProjectionBias, {params.outputSize}, 0,
                             projection);
    }
    outputFactor = 1;
    zeroPoint = params.prevOutStateZeroPoint;
  }
  *operands.Add(kCellClip, {1}).As<float>() =
      static_cast<float>(params.quantizedCellClip * cellScale);
  *operands.Add(kProjectionClip, {1}).As<float>() =
      static_cast<float>(params.quantizedProjectionClip);

  // The kernel has four results. Result 0 is memory that the kernel uses while it computes. The
  // others are the new hidden state (1), the new cell state (2) and the output (3).
  Floats results(4);
  results.Add(0, {batch, 3 * units});
  results.Add(1, {batch, params.outputSize});
  results.Add(2, {batch, units});
  results.Add(3, {batch, params.outputSize});
  constexpr int32_t kTanh = 4;
  ComputeAll({Op::kLstm, {.activation = kTanh}}, operands.GetPointers(), results.GetPointers());

  Write<int8_t>(call, 0, results[1], zeroPoint, outputFactor);
  Write<int16_t>(call, 1, results[2], 0, 1 / cellScale);
  Write<int8_t>(call, 2, results[3], zeroPoint, outputFactor);
  // Output 3 is memory that the DSP uses while it computes. The simulator doesn't need this memory,
  // and only checks that it is large enough.
  call.GetOutput(3, 9 * Count(batch, units) + 36 * Count(units));
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

// An LSTM is computed for some of its units at a time, which are the channels of a tile.
void CheckTiles(const vpu::LstmParams& params, const Call& call) {
  const Extents tile = ToExtents(params.tile);
  const uint64_t tileCount = CountAllTiles("tile", ToExtents(params.output), tile);
  const uint64_t units = tile[kChannels], batch = tile[kImages], cells = Multiply(units, batch);
  // The gates read the input and the previous output.
  const uint64_t inputs = uint64_t{params.input.d} + params.output.d;
  constexpr uint64_t kGates = 4;

  LocalMemory memory(call.bankSizes);
  const size_t bank = params.bankInd, otherBank = GetBankOfSecondBuffer(bank, tileCount);
  memory.Place(bank, {"previous outputs", Multiply(batch, params.output.d)});
  memory.Place(bank, {"inputs", Multiply(batch, params.input.d)});
  memory.Place(bank, {"weights", Multiply(kGates, units, inputs)});
  memory.Place(bank, {"biases", Multiply(kGates, units, sizeof(int32_t))});
  memory.Place(bank, {"previous cell states", Multiply(cells, sizeof(int16_t))});
  memory.Place(otherBank, {"gates", Multiply(kGates, cells, sizeof(int16_t))});
  memory.Place(otherBank, {"outputs", cells});
  memory.Place(otherBank, {"cell states", Multiply(cells, sizeof(int16_t))});
  memory.Place(otherBank, {"all inputs", Multiply(batch, inputs)});
  memory.ExpectReserved("memTileSize", params.memTileSize, bank);
}

namespace {

// Several buffers of the same size, such as one for each gate.
struct EqualBuffers {
  uint64_t count, size;
};

// Checks the stages in which the DSP computes a fully quantised LSTM, one after the other. Each
// stage has tiles of its own: some units or outputs of the LSTM, or a part of the batch.
//
// A stage uses both banks, with different buffers in each. But the record doesn't tell which bank
// is which. So each function calls ExpectRoomInBank twice, for the buffers of one bank and for
// those of the other one, and either must fit into the smaller bank.
class LstmStages {
 public:
  LstmStages(const vpu::QuantLstmParams& params, const Call& call) : params_(params), call_(call) {}

  // Checks the stage that adds up the weights of all gates. One bank has the input weights of two
  // gates and the recurrent weights of the others, and the other bank has the rest.
  void CheckSums() const {
    const char* field = "computeBiasnumUnits";
    const uint64_t units = GetTile(field, params_.computeBiasnumUnits, params_.numUnits);
    const uint64_t inputWeights = Multiply(units, params_.inputSize);
    const uint64_t recurrentWeights = Multiply(units, params_.outputSize);
    const EqualBuffers sums = {gates_, Multiply(units, sizeof(int32_t))};
    ExpectRoomInBank(field, {sums, {2, inputWeights}, {gates_ - 2, recurrentWeights}});
    ExpectRoomInBank(field, {sums, {gates_ - 2, inputWeights}, {2, recurrentWeights}});
  }

  // Checks the stage that adds up the weights of the projection.
  void CheckSumsOfProjection() const {
    const char* field = "computeBiasOutTileSize";
    const uint64_t outputs = GetTile(field, params_.computeBiasOutTileSize, params_.outputSize);
    ExpectRoomInBank(field, {{1, Multiply(outputs, params_.numUnits)}});
    ExpectRoomInBank(field, {{2, Multiply(outputs, sizeof(int32_t))}});
  }

  // Checks the stage that computes the gates. The weights lie in the banks as in CheckSums, but
  // those of each unit are padded to an even number.
  void CheckGates() const {
    const char* field = "computeGatenumUnits";
    const uint64_t units = GetTile(field, params_.computeGatenumUnits, params_.numUnits);
    const uint64_t batch = GetTile("computeGateBatch", params_.computeGateBatch, params_.batch);
    const uint64_t inputWeights = Multiply(units, Align(params_.inputSize, 2));
    const uint64_t recurrentWeights = Multiply(units, Align(params_.outputSize, 2));
    const EqualBuffers biases = {gates_, Multiply(units, sizeof(int32_t))};
    const EqualBuffers results = {2, Multiply(batch, units, sizeof(int16_t))};
    const EqualBuffers previousOutputs = {1, Multiply(batch, params_.outputSize)};
    const EqualBuffers inputs = {1, Multiply(batch, params_.inputSize)};
    ExpectRoomInBank(
        field,
        {biases, results, {2, inputWeights}, {gates_ - 2, recurrentWeights}, previousOutputs});
    ExpectRoomInBank(field,
                     {biases, results, {gates_ - 2, inputWeights}, {2, recurrentWeights}, inputs});
  }

  // Checks the stage that computes the cell states.
  void CheckCellStates() const {
    const char* field = "computeStateBatch";
    const uint64_t batch = GetTile(field, params_.computeStateBatch, params_.batch);
    const uint64_t units = params_.numUnits, biases = Multiply(units, sizeof(int32_t));
    const EqualBuffers states = {3, Multiply(batch, units, sizeof(int16_t))};

    // The record has a bit for each gate that is normalised, and for each gate with a peephole. The
    // gates are input, forget, cell and output, but the cell gate can't have a peephole. For each
    // bit that is set, there is a buffer with a factor for each unit.
    const auto getFactors = [&](uint32_t normBits, uint32_t peepholeBits) -> EqualBuffers {
      const int count = std::popcount(params_.useLayerNorm & normBits) +
                        std::popcount(params_.usePeephole & peepholeBits);
      return {static_cast<uint64_t>(count), Multiply(units, sizeof(int16_t))};
    };
    const EqualBuffers inputAndForgetGate = getFactors(0b0011, 0b011);
    const EqualBuffers cellAndOutputGate = getFactors(0b1100, 0b100);
    ExpectRoomInBank(field, {states, {1, Multiply(batch, units)}, {2, biases}, inputAndForgetGate});
    ExpectRoomInBank(field, {states, {gates_ - 2, biases}, cellAndOutputGate});
  }

  // Checks the stage that computes the output, by a projection if there is one.
  void CheckOutput() const {
    const char *batchField = "computeProjectionBatch", *outputsField = "computeProjectionOutput";
    const uint64_t batch = GetTile(batchField, params_.computeProjectionBatch, params_.batch);
    const uint64_t outputs =
        GetTile(outputsField, params_.computeProjectionOutput, params_.outputSize);
    const uint64_t projections = params_.useProjection ? 1 : 0, units = params_.numUnits;
    ExpectRoomInBank(batchField, {{1, Multiply(batch, units)},
                                  {1, Multiply(batch, outputs, sizeof(int16_t))},
                                  {1, Multiply(batch, outputs)},
                                  {projections, Multiply(params_.outputSize, sizeof(int32_t))}});
    ExpectRoomInBank(outputsField, {{projections, Multiply(outputs, units)}});
  }

 private:
  // Returns `tile`, the value of a field with the extent of a tile. Throws a Failure if it is 0 or
  // larger than `whole`, the extent that is cut into tiles.
  static uint64_t GetTile(const char* field, uint32_t tile, uint32_t whole) {
    ExpectTile(field, {whole, 1, 1, 1}, {tile, 1, 1, 1});
    return tile;
  }
  // Expects that all these buffers together fit into the smaller bank. `field` is the name of the
  // field that decides their size.
  void ExpectRoomInBank(const char* field, std::initializer_list<EqualBuffers> buffers) const {
    LocalMemory memory(call_.bankSizes);
    for (const auto& [count, size] : buffers) {
      memory.Place(memory.GetSmallerBank(), {field, size}, /*copies=*/count);
    }
  }

  const vpu::QuantLstmParams& params_;
  const Call& call_;
  const uint64_t gates_ = params_.useCifg ? 3 : 4;  // with CIFG, there is no input gate
};

}  // namespace

void CheckTiles(const vpu::QuantLstmParams& params, const Call& call) {
  const LstmStages stages(params, call);
  stages.CheckSums();
  stages.CheckSumsOfProjection();
  stages.CheckGates();
  stages.CheckCellStates();
  stages.CheckOutput();
}

}  // namespace quiren::host::xrp
