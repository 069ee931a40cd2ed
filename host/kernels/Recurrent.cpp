// Long short-term memory (LSTM): runs a recurrent layer once. The layer has a memory, the cell
// state. Its forget gate decides what to keep of the old cell state, the input gate what to add of
// new values, and the output gate which part of the cell state becomes the output.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

float Sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

// Applies an LstmActivation to a number.
float Activate(int32_t activation, float x) {
  switch (static_cast<LstmActivation>(activation)) {
    case LstmActivation::kRelu:
      return std::max(x, 0.0f);
    case LstmActivation::kRelu1:
      return std::clamp(x, -1.0f, 1.0f);
    case LstmActivation::kRelu6:
      return std::clamp(x, 0.0f, 6.0f);
    case LstmActivation::kTanh:
      return std::tanh(x);
    case LstmActivation::kSignBit:
      return std::signbit(x);
    case LstmActivation::kSigmoid:
      return Sigmoid(x);
    default:
      return x;
  }
}

float DotProduct(const float* a, const float* b, int64_t count) {
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum += a[i] * b[i];
  return sum;
}

// The gates of both kinds of LSTM. Only kLstm's input gate can be absent. The cell gate isn't a
// real gate: it computes the new values that the input gate lets in.
enum Gate { kInputGate, kForgetGate, kCellGate, kOutputGate };
constexpr size_t kGates = 4;

// The positions of the inputs. There are four inputs with recurrent weights, one for each gate in
// the order of Gate: those of gate g are input kRecurrentWeights + g. Input weights, biases and
// norm weights work in the same way.
constexpr size_t kInputWeights = 1, kRecurrentWeights = 5;
// The positions of kLstm's inputs behind the input weights and recurrent weights. Peepholes are the
// cell-to-gate weights. There are only three of them, because the cell gate has none.
constexpr size_t kPeepholes = 9, kBiases = 12;
constexpr size_t kProjection = 16, kProjectionBias = 17, kOutputState = 18, kCellState = 19;
constexpr size_t kCellClip = 20, kProjectionClip = 21, kNormWeights = 22;
// The positions of kQuantizedLstm's biases and states. Its weights have the same positions as those
// of kLstm.
constexpr size_t kQuantizedBiases = 9, kQuantizedCellState = 13, kQuantizedOutputState = 14;

// The positions of kLstm's results.
constexpr size_t kScratch = 0, kNewOutputState = 1, kNewCellState = 2, kOutput = 3;

// Computes kLstm.
class LstmCell {
 public:
  explicit LstmCell(const Call& call)
      : call_(call),
        units_(call.inputs[kInputWeights + kForgetGate]->shape[0]),
        inputs_(call.input().shape[1]),
        outputs_(call.outputs[kOutput]->shape[1]) {}

  // Computes the results for one element of the batch.
  void Run(int64_t batch) const {
    const Tensor& scratch = *call_.outputs[kScratch];
    const float* x = call_.input().As<float>() + batch * inputs_;
    const float* state = call_.inputs[kOutputState]->As<float>() + batch * outputs_;
    const float* oldCell = call_.inputs[kCellState]->As<float>() + batch * units_;
    float* cell = call_.outputs[kNewCellState]->As<float>() + batch * units_;
    float* forget = scratch.As<float>() + batch * (scratch.Count() / call_.input().shape[0]);
    float* input = forget + units_;
    float* update = input + units_;

    // Update the cell state.
    SumGate(kForgetGate, x, state, oldCell, forget);
    SumGate(kCellGate, x, state, nullptr, update);
    // Without an input gate, the cell takes in as much as it forgets.
    const bool lacksInputGate = GetValues(kInputWeights + kInputGate) == nullptr;
    if (!lacksInputGate) SumGate(kInputGate, x, state, oldCell, input);
    const float cellClip = GetClip(kCellClip);
    for (int64_t i = 0; i < units_; ++i) {
      const float kept = Sigmoid(forget[i]);
      const float taken = lacksInputGate ? 1 - kept : Sigmoid(input[i]);
      cell[i] = kept * oldCell[i] + taken * Activate(call_.attributes.activation, update[i]);
      cell[i] = std::clamp(cell[i], -cellClip, cellClip);
    }

    // Compute what the output gate lets through.
    float* hidden = forget;  // The forget gate's memory isn't needed any more.
    SumGate(kOutputGate, x, state, cell, hidden);
    for (int64_t i = 0; i < units_; ++i) {
      hidden[i] = Sigmoid(hidden[i]) * Activate(call_.attributes.activation, cell[i]);
    }

    // Compute the output from `hidden`: apply the projection if the layer has one, and copy the
    // numbers otherwise. The new output state gets the same numbers, and may share its memory with
    // the old one, which isn't read any more.
    float* newState = call_.outputs[kNewOutputState]->As<float>() + batch * outputs_;
    float* output = call_.outputs[kOutput]->As<float>() + batch * outputs_;
    const float* projection = GetValues(kProjection);
    const float* bias = GetValues(kProjectionBias);
    const float clip = GetClip(kProjectionClip);
    for (int64_t i = 0; i < outputs_; ++i) {
      const auto project = [&] {
        const float sum = DotProduct(projection + i * units_, hidden, units_);
        return std::clamp(sum + (bias != nullptr ? bias[i] : 0), -clip, clip);
      };
      newState[i] = output[i] = projection != nullptr ? project() : hidden[i];
    }
  }

 private:
  // Returns the data of an input, or nullptr if it is absent.
  const float* GetValues(size_t position) const {
    const Tensor* tensor = call_.inputs[position];
    return tensor != nullptr ? tensor->As<float>() : nullptr;
  }

  // Returns the limit that an input holds, or infinity if the input is absent or not above 0.
  float GetClip(size_t position) const {
    const float* clip = GetValues(position);
    return clip != nullptr && *clip > 0 ? *clip : std::numeric_limits<float>::infinity();
  }

  // Computes what goes into a gate's activation function, for each unit. `cell` is the cell state
  // that the gate sees through its peephole, or nullptr.
  void SumGate(Gate gate, const float* x, const float* state, const float* cell,
               float* sums) const {
    const float* weights = GetValues(kInputWeights + gate);
    const float* recurrent = GetValues(kRecurrentWeights + gate);
    // There are only three peepholes, since the cell gate has none: 0 is that of the input gate, 1
    // that of the forget gate, and 2 that of the output gate.
    const float* peephole =
        cell != nullptr ? GetValues(kPeepholes + (gate == kOutputGate ? 2 : gate)) : nullptr;
    const float* bias = GetValues(kBiases + gate);
    const float* norm = GetValues(kNormWeights + gate);
    for (int64_t i = 0; i < units_; ++i) {
      sums[i] = DotProduct(weights + i * inputs_, x, inputs_) +
                DotProduct(recurrent + i * outputs_, state, outputs_) +
                (peephole != nullptr ? peephole[i] * cell[i] : 0);
    }
    if (norm != nullptr) Normalise(norm, sums);
    for (int64_t i = 0; i < units_; ++i) sums[i] += bias[i];
  }

  void Normalise(const float* norm, float* sums) const {
    constexpr double kEpsilon = 1e-8;  // avoids a division by 0
    const auto [mean, variance] = MeanAndVariance(sums, 0, units_);
    const double factor = 1 / std::sqrt(variance + kEpsilon);
    for (int64_t i = 0; i < units_; ++i) {
      sums[i] = static_cast<float>((sums[i] - mean) * factor) * norm[i];
    }
  }

  const Call& call_;
  // For each element of the batch:
  int64_t units_;             // numbers in the cell state
  int64_t inputs_, outputs_;  // numbers in the input and in the output
};

}  // namespace

// Returns why kLstm can't be computed on these operands, or nullptr if it can.
const char* CheckLstm(const Call& call) {
  for (Operands operands : {call.inputs, call.outputs}) {
    for (const Tensor* tensor : operands) {
      if (tensor != nullptr && tensor->type != Type::kFloat32) return kWrongTypes;
    }
  }

  // An LSTM always needs the input itself, both states, and the weights and biases of three gates.
  // The input gate can be absent.
  bool hasNeededInputs = call.inputs[0] && call.inputs[kOutputState] && call.inputs[kCellState];
  for (Gate gate : {kForgetGate, kCellGate, kOutputGate}) {
    hasNeededInputs &= call.inputs[kInputWeights + gate] && call.inputs[kRecurrentWeights + gate] &&
                       call.inputs[kBiases + gate];
  }
  if (!hasNeededInputs) return "an operand that it needs is absent";

  const Shape& x = call.input().shape;
  const Shape& weights = call.inputs[kInputWeights + kForgetGate]->shape;
  const Shape& y = call.outputs[kOutput]->shape;
  if (x.rank() != 2 || weights.rank() != 2 || y.rank() != 2) return kWrongShapes;
  const int32_t batch = x[0], inputs = x[1], units = weights[0], outputs = y[1];
  const auto hasShape = [](const Tensor* tensor, const Shape& shape) {
    return tensor == nullptr || tensor->shape == shape;
  };
  bool fits = hasShape(call.outputs[kNewOutputState], {batch, outputs}) &&
              hasShape(call.outputs[kNewCellState], {batch, units}) &&
              hasShape(call.outputs[kOutput], {batch, outputs}) &&
              hasShape(call.inputs[kOutputState], {batch, outputs}) &&
              hasShape(call.inputs[kCellState], {batch, units}) &&
              hasShape(call.inputs[kProjection], {outputs, units}) &&
              hasShape(call.inputs[kProjectionBias], {outputs}) &&
              (call.inputs[kProjection] != nullptr || units == outputs);
  for (size_t gate = 0; gate < kGates; ++gate) {
    fits &= hasShape(call.inputs[kInputWeights + gate], {units, inputs}) &&
            hasShape(call.inputs[kRecurrentWeights + gate], {units, outputs}) &&
            hasShape(call.inputs[kBiases + gate], {units}) &&
            hasShape(call.inputs[kNormWeights + gate], {units}) &&
            // There are only three peepholes, since the cell gate has none. The first three
            // iterations check one each, and the last one (gate == 3) checks none.
            (gate == 3 || hasShape(call.inputs[kPeepholes + gate], {units}));
  }

  // If the input gate has input weights, it also needs recurrent weights and a bias.
  if (call.inputs[kInputWeights] != nullptr) {
    fits &= call.inputs[kRecurrentWeights] != nullptr && call.inputs[kBiases] != nullptr;
  }

  // The scratch memory holds three gates at a time.
  const Shape& scratch = call.outputs[kScratch]->shape;
  fits &= scratch.rank() == 2 && scratch[0] == batch && scratch[1] / 3 >= units;
  return fits ? nullptr : kWrongShapes;
}

void Lstm(const Call& call) {
  const LstmCell cell(call);
  for (int64_t batch = 0; batch < call.input().shape[0]; ++batch) cell.Run(batch);
}

// Returns why kQuantizedLstm can't be computed on these operands, or nullptr if it can.
const char* CheckQuantizedLstm(const Call& call) {
  const Tensor& x = call.input();
  const Tensor& cell = *call.outputs[0];
  const Tensor& y = *call.outputs[1];

  // The cell state has 16 bits, the biases have 32, and everything else has 8.
  for (size_t i = 0; i < call.inputs.size(); ++i) {
    const bool isBias = i >= kQuantizedBiases && i < kQuantizedBiases + kGates;
    const Type type = i == kQuantizedCellState ? Type::kInt16
                      : isBias                 ? Type::kInt32
                                               : Type::kUInt8;
    if (call.inputs[i]->type != type) return kWrongTypes;
  }
  if (cell.type != Type::kInt16 || y.type != Type::kUInt8) return kWrongTypes;

  // Each row of the input gives a row of the output, with a number for each unit of the layer.
  if (x.shape.rank() == 0 || y.shape.rank() == 0) return kWrongShapes;
  const int32_t inputs = x.shape[x.shape.rank() - 1], units = y.shape[y.shape.rank() - 1];
  const int64_t inputRows = x.Count() / inputs, outputRows = y.Count() / units;
  if (inputRows != outputRows) return kWrongShapes;

  // The old and new states have as many elements as the output.
  const Tensor& oldCell = *call.inputs[kQuantizedCellState];
  const Tensor& oldOutput = *call.inputs[kQuantizedOutputState];
  bool fits =
      cell.Count() == y.Count() && oldCell.Count() == y.Count() && oldOutput.Count() == y.Count();

  // Each gate has weights for the input and for the old output, and a bias for each unit.
  for (size_t gate = 0; gate < kGates; ++gate) {
    fits &= call.inputs[kInputWeights + gate]->shape == Shape{units, inputs} &&
            call.inputs[kRecurrentWeights + gate]->shape == Shape{units, units} &&
            call.inputs[kQuantizedBiases + gate]->Count() == units;
  }
  return fits ? nullptr : kWrongShapes;
}

namespace {

// Returns the dot product of a row of `numbers` and the weights of a unit, without their scales: it
// must still be multiplied by the scale of each tensor.
int64_t MultiplyRows(const Tensor& numbers, int64_t row, const Tensor& weights, int64_t unit) {
  const Elements<uint8_t> numberElements(numbers), weightElements(weights);
  const int64_t length = weights.shape[1];
  int64_t sum = 0;
  for (int64_t i = 0; i < length; ++i) {
    sum += numberElements.GetUnscaled(row * length + i) *
           weightElements.GetUnscaled(unit * length + i);
  }
  return sum;
}

// Returns what goes into a gate's activation function: the sum of its bias, of the weighted input,
// and of the weighted output state.
float SumQuantizedGate(const Call& call, Gate gate, int64_t row, int64_t unit) {
  const Tensor& input = call.input();
  const Tensor& inputWeights = *call.inputs[kInputWeights + gate];
  const Tensor& state = *call.inputs[kQuantizedOutputState];
  const Tensor& stateWeights = *call.inputs[kRecurrentWeights + gate];

  // These numbers must still be multiplied by scales.
  const auto inputSum = static_cast<float>(MultiplyRows(input, row, inputWeights, unit));
  const auto stateSum = static_cast<float>(MultiplyRows(state, row, stateWeights, unit));
  const auto bias = static_cast<float>(call.inputs[kQuantizedBiases + gate]->As<int32_t>()[unit]);

  // `inputSum` and `bias` must be multiplied by the scales of the input and its weights, and
  // `stateSum` by those of the state and its weights. Multiply `inputSum` and `bias` separately by
  // the scale of the weights: (inputSum + bias) * inputWeights.scale can round differently.
  const float scaledInputSum = inputSum * inputWeights.scale;
  const float scaledBias = bias * inputWeights.scale;
  const float scaledStateSum = stateSum * stateWeights.scale;
  return (scaledInputSum + scaledBias) * input.scale + scaledStateSum * state.scale;
}

}  // namespace

// Computes kQuantizedLstm: for each unit of each row of the input, updates the cell state, which is
// the layer's memory, and computes the output from it.
void QuantizedLstm(const Call& call) {
  const Elements<int16_t> oldCell(*call.inputs[kQuantizedCellState]), newCell(*call.outputs[0]);
  const Elements<uint8_t> output(*call.outputs[1]);
  const int64_t units = call.inputs[kRecurrentWeights]->shape[0];
  const int64_t rows = call.outputs[1]->Count() / units;

  for (int64_t row = 0; row < rows; ++row) {
    for (int64_t unit = 0; unit < units; ++unit) {
      const auto sumGate = [&](Gate gate) { return SumQuantizedGate(call, gate, row, unit); };
      const int64_t i = row * units + unit;
      const float kept = Sigmoid(sumGate(kForgetGate)) * oldCell[i];
      const float added = Sigmoid(sumGate(kInputGate)) * std::tanh(sumGate(kCellGate));
      newCell.Set(i, kept + added);
      output.Set(i, Sigmoid(sumGate(kOutputGate)) * std::tanh(newCell[i]));
    }
  }
}

}  // namespace quiren::kernels
