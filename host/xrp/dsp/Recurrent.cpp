// One step of recurrent cells. An operand's slot has the number of the operand.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

// Inputs, states and results are 1/128ths around 128, the cell has steps of 1/2048. All weights and
// all biases share one factor.
void QuantizedLstm(const vpu::LstmParams& params, const Call& call) {
  constexpr float kStep = 1.0f / 128, kCellStep = 1.0f / 2048;
  const uint32_t batch = params.input.n, units = params.output.d;
  Require(Count(params.input) == Count(params.input.d, batch) &&
              Count(params.output) == Count(units, batch),
          "its operands aren't rows");
  const double biasStep =
      LeftShifted(static_cast<int32_t>(params.accMultiplier), params.accShift) / 4096;

  std::vector<Tensor> inputs;
  const auto add = [&](uint32_t rows, uint32_t columns, Type type, double scale, int zeroPoint) {
    Tensor tensor = In(call, inputs.size(), {columns, rows, 1, 1}, type);
    tensor.shape = {tensor.shape[2], tensor.shape[3]};
    tensor.scale = static_cast<float>(scale);
    tensor.zeroPoint = zeroPoint;
    inputs.push_back(tensor);
  };
  add(batch, params.input.d, Type::kUInt8, kStep, 128);
  for (const uint32_t columns : {params.input.d, units}) {
    for (int gate = 0; gate < 4; ++gate) {
      add(units, columns, Type::kUInt8, biasStep / kStep, params.zeroPtWeights);
    }
  }
  for (int gate = 0; gate < 4; ++gate) add(1, units, Type::kInt32, biasStep, 0);
  add(batch, units, Type::kInt16, kCellStep, 0);
  add(batch, units, Type::kUInt8, kStep, 128);

  Tensor cell = Out(call, 0, {units, batch, 1, 1}, Type::kInt16);
  Tensor y = Out(call, 1, {units, batch, 1, 1});
  cell.scale = kCellStep;
  y.scale = kStep;
  y.zeroPoint = 128;

  std::vector<const Tensor*> operands;
  for (const Tensor& input : inputs) operands.push_back(&input);
  const Tensor* const outputs[] = {&cell, &y};
  ComputeAll({Op::kQuantizedLstm}, operands, outputs);
}

namespace {

// What the parts of a gate's sum are multiplied by, and the weights that normalise it.
struct GateFactors {
  double input, recurrent, cell, norm;
};

}  // namespace

// The cell of floats with stored numbers and the record's factors: nothing is rounded on the way.
void FullyQuantizedLstm(const vpu::QuantLstmParams& params, const Call& call) {
  const uint32_t batch = params.batch, units = params.numUnits;
  const double cellStep = PowerOfTwo(params.cellShift);
#define FACTOR(name) LeftShifted(params.name##Multiplier, params.name##Shift)
  const GateFactors gates[] = {
      {FACTOR(inputToInput), FACTOR(recurrentToInput), FACTOR(cellToInput), FACTOR(inputLayerNorm)},
      {FACTOR(inputToForget), FACTOR(recurrentToForget), FACTOR(cellToForget),
       FACTOR(forgetLayerNorm)},
      {FACTOR(inputToCell), FACTOR(recurrentToCell), 0, FACTOR(cellLayerNorm)},
      {FACTOR(inputToOutput), FACTOR(recurrentToOutput), FACTOR(cellToOutput),
       FACTOR(outputLayerNorm)}};
  double outputSteps = FACTOR(hiddenState) * (1 << 30);
  const double projection = FACTOR(projection);
#undef FACTOR

  Floats operands(26);
  operands.Read<int8_t>(0, call, 0, {batch, params.inputSize}, params.inputZeroPoint);
  operands.Read<int8_t>(18, call, 18, {batch, params.outputSize}, params.prevOutStateZeroPoint);
  operands.Read<int16_t>(19, call, 19, {batch, units}, 0, cellStep);
  for (size_t gate = params.useCifg ? 1 : 0; gate < 4; ++gate) {
    const GateFactors& factors = gates[gate];
    // A sum has steps of 1/4096. What is normalised forgets them.
    const bool isNormalised = params.useLayerNorm >> gate & 1;
    const double step = isNormalised ? 1 : 1.0 / 4096;
    const double biasStep = isNormalised ? factors.norm / 1024 : factors.input * step;
    const auto read = [&]<class T>(T, size_t slot, std::initializer_list<uint32_t> extents,
                                   double factor) {
      operands.Read<T>(slot < 20 ? slot : slot + 2, call, slot, extents, 0, factor);
    };
    read(int8_t{}, 1 + gate, {units, params.inputSize}, factors.input * step);
    read(int8_t{}, 5 + gate, {units, params.outputSize}, factors.recurrent * step);
    const size_t peephole = gate == 3 ? 2 : gate;  // the update has none
    if (gate != 2 && params.usePeephole >> peephole & 1) {
      read(int16_t{}, 9 + peephole, {units}, factors.cell * step / cellStep);
    }
    read(int32_t{}, 12 + gate, {units}, biasStep);
    if (isNormalised) read(int16_t{}, 20 + gate, {units}, factors.norm);
  }
  int32_t zeroPoint = params.hiddenStateZeroPoint;
  if (params.useProjection) {
    operands.Read<int8_t>(16, call, 16, {params.outputSize, units}, 0, outputSteps * projection);
    if (!call.inputs[17].empty()) {
      operands.Read<int32_t>(17, call, 17, {params.outputSize}, 0, projection);
    }
    outputSteps = 1;
    zeroPoint = params.prevOutStateZeroPoint;
  }
  *operands.Add(20, {1}).As<float>() = static_cast<float>(params.quantizedCellClip * cellStep);
  *operands.Add(21, {1}).As<float>() = static_cast<float>(params.quantizedProjectionClip);

  Floats results(4);
  results.Add(0, {batch, 3 * units});
  results.Add(1, {batch, params.outputSize});
  results.Add(2, {batch, units});
  results.Add(3, {batch, params.outputSize});
  constexpr int32_t kTanh = 4;
  ComputeAll({Op::kLstm, {.activation = kTanh}}, operands.GetPointers(), results.GetPointers());

  Write<int8_t>(call, 0, results[1], zeroPoint, outputSteps);
  Write<int16_t>(call, 1, results[2], 0, 1 / cellStep);
  Write<int8_t>(call, 2, results[3], zeroPoint, outputSteps);
  call.Out(3, 9 * Count(batch, units) + 36 * Count(units));  // where the DSP keeps its sums
}

}  // namespace quiren::host::xrp
