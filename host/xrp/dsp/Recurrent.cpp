// Operations of the simulated vision DSP that compute one time step of a recurrent network. Their
// inputs are in the order in which the operation of the model has them.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

namespace {

// The input, the hidden state and the result of QuantizedLstm have this scale and zero point.
constexpr float kLstmScale = 1.0f / 128;
constexpr int kLstmZeroPoint = 128;
constexpr float kLstmCellScale = 1.0f / 2048;  // of the cell state

// Returns the inputs of QuantizedLstm. They have the same numbers in the DSP's operation and in the
// kernel.
std::vector<Tensor> GetLstmInputs(const vpu::LstmParams& params, const Call& call) {
  constexpr int kGates = 4;
  const uint32_t batch = params.input.n, units = params.output.d;
  std::vector<Tensor> inputs;
  const auto addInput = [&](uint32_t rows, uint32_t columns, Type type, double scale,
                            int zeroPoint) {
    const size_t slot = inputs.size();
    Tensor tensor = GetInput(call, slot, {.d = columns, .w = rows, .h = 1, .n = 1}, type);
    // GetInput returns four dimensions, but the kernel wants weights with two.
    tensor.shape = {static_cast<int32_t>(rows), static_cast<int32_t>(columns)};
    tensor.scale = static_cast<float>(scale);
    tensor.zeroPoint = zeroPoint;
    inputs.push_back(tensor);
  };

  // The record has biasScale * 4096, so undo that.
  const double storedScale =
      FactorFromLeftShift(static_cast<int32_t>(params.accMultiplier), params.accShift);
  const double biasScale = storedScale / 4096;
  // A bias is added to products of weights and inputs, so biasScale = weightScale * kLstmScale.
  const double weightScale = biasScale / kLstmScale;

  // Input 0 is that of the network.
  addInput(batch, params.input.d, Type::kUInt8, kLstmScale, kLstmZeroPoint);
  // Inputs 1 to 4 are the gates' weights for it, and 5 to 8 those for the hidden state.
  for (const uint32_t columns : {params.input.d, units}) {
    for (int gate = 0; gate < kGates; ++gate) {
      addInput(units, columns, Type::kUInt8, weightScale, params.zeroPtWeights);
    }
  }
  // Inputs 9 to 12 are the biases of the gates.
  for (int gate = 0; gate < kGates; ++gate) {
    addInput(/*rows=*/1, units, Type::kInt32, biasScale, /*zeroPoint=*/0);
  }
  // Input 13 is the cell state, and 14 the hidden state.
  addInput(batch, units, Type::kInt16, kLstmCellScale, /*zeroPoint=*/0);
  addInput(batch, units, Type::kUInt8, kLstmScale, kLstmZeroPoint);
  return inputs;
}

}  // namespace

// Executes one step of an LSTM cell with 8-bit weights and a 16-bit cell state. The cell computes a
// new cell state, which is its memory, and a result for each of its units.
void QuantizedLstm(const vpu::LstmParams& params, const Call& call) {
  const uint32_t batch = params.input.n, units = params.output.d;
  // The input must consist of `batch` rows, and the result of as many rows with `units` elements.
  Require(Count(params.input) == Count(params.input.d, batch), "its operands aren't rows");
  Require(Count(params.output) == Count(units, batch), "its operands aren't rows");

  const std::vector<Tensor> inputs = GetLstmInputs(params, call);
  std::vector<const Tensor*> operands;
  for (const Tensor& input : inputs) operands.push_back(&input);

  Tensor cell = GetOutput(call, 0, {units, batch, 1, 1}, Type::kInt16);
  Tensor y = GetOutput(call, 1, {units, batch, 1, 1});
  cell.scale = kLstmCellScale;
  y.scale = kLstmScale;
  y.zeroPoint = kLstmZeroPoint;
  const Tensor* const outputs[] = {&cell, &y};
  ComputeAll({Op::kQuantizedLstm}, operands, outputs);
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

  // The numbers of the kernel's operands. Some operands exist for each gate: then this is the
  // number of the first gate's. The DSP's inputs have the same numbers, except that it has none for
  // the two clips. So its input 20, kNormSlots, is operand 22.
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

  // The kernel's results are memory for its own use, the hidden state, the cell state, and the
  // output.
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
  // The DSP keeps its sums in the last output. Check that it has room for them.
  call.GetOutput(3, 9 * Count(batch, units) + 36 * Count(units));
}

}  // namespace quiren::host::xrp
