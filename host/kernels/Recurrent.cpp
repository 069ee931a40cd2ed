// Long short-term memory: one step of a recurrent layer. Its cell state remembers what the forget
// gate lets it keep and what the input gate lets in of new values; the output gate decides what of
// it becomes the output.

#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

float Sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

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

// Both kinds of LSTM have these gates, and weights for each. The cell gate computes the new values.
enum Gate { kInputGate, kForgetGate, kCellGate, kOutputGate };
constexpr size_t kGates = 4;

// The positions of inputs. Weights, biases and norm weights are followed by those of the other
// gates: the recurrent weights of gate g are input kRecurrentWeights + g.
constexpr size_t kInputWeights = 1, kRecurrentWeights = 5;
// The other inputs of kLstm. Peepholes are its cell-to-gate weights, which the cell gate lacks.
constexpr size_t kPeepholes = 9, kBiases = 12;
constexpr size_t kProjection = 16, kProjectionBias = 17, kOutputState = 18, kCellState = 19;
constexpr size_t kCellClip = 20, kProjectionClip = 21, kNormWeights = 22;
// The other inputs of kQuantizedLstm.
constexpr size_t kQuantizedBiases = 9, kQuantizedCellState = 13, kQuantizedOutputState = 14;

// The positions of kLstm's results.
constexpr size_t kScratch = 0, kNewOutputState = 1, kNewCellState = 2, kOutput = 3;

class LstmCell {
 public:
  explicit LstmCell(const Call& call)
      : call_(call),
        units_(call.inputs[kInputWeights + kForgetGate]->shape[0]),
        inputs_(call.x().shape[1]),
        outputs_(call.outputs[kOutput]->shape[1]) {}

  // Computes the results for one element of the batch.
  void Run(int64_t batch) const {
    const Tensor& scratch = *call_.outputs[kScratch];
    const float* x = call_.x().As<float>() + batch * inputs_;
    const float* state = call_.inputs[kOutputState]->As<float>() + batch * outputs_;
    const float* oldCell = call_.inputs[kCellState]->As<float>() + batch * units_;
    float* cell = call_.outputs[kNewCellState]->As<float>() + batch * units_;
    float* forget = scratch.As<float>() + batch * (scratch.Count() / call_.x().shape[0]);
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

    // Project that to the output, if there are weights for it. The new state may share its memory
    // with the old one, which isn't read any more.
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

  // Returns the limit in an input. If that is absent or 0, there is none.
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
    // The output gate's peephole is the third one.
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
  int64_t units_;             // numbers in the cell state
  int64_t inputs_, outputs_;  // numbers in the input and in the output
};

}  // namespace

const char* CheckLstm(const Call& call) {
  for (Operands operands : {call.inputs, call.outputs}) {
    for (const Tensor* tensor : operands) {
      if (tensor != nullptr && tensor->type != Type::kFloat32) return kWrongTypes;
    }
  }
  // It needs the input, the states, and the weights and biases of all gates but the input gate.
  for (size_t i : {0, 2, 3, 4, 6, 7, 8, 13, 14, 15, 18, 19}) {
    if (call.inputs[i] == nullptr) return "an operand that it needs is absent";
  }

  const Shape& x = call.x().shape;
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
            // There are only three peepholes.
            (gate == 3 || hasShape(call.inputs[kPeepholes + gate], {units}));
  }

  // The input gate can be absent, but not only a part of it.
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
  for (int64_t batch = 0; batch < call.x().shape[0]; ++batch) cell.Run(batch);
}

const char* CheckQuantizedLstm(const Call& call) {
  const Tensor& x = call.x();
  const Tensor& cell = *call.outputs[0];
  const Tensor& y = *call.outputs[1];
  for (size_t i = 0; i < call.inputs.size(); ++i) {
    const bool isBias = i >= kQuantizedBiases && i < kQuantizedBiases + kGates;
    const Type type = i == kQuantizedCellState ? Type::kInt16
                      : isBias                 ? Type::kInt32
                                               : Type::kUInt8;
    if (call.inputs[i]->type != type) return kWrongTypes;
  }
  if (cell.type != Type::kInt16 || y.type != Type::kUInt8) return kWrongTypes;
  if (x.shape.rank() == 0 || y.shape.rank() == 0) return kWrongShapes;
  const int32_t inputs = x.shape[x.shape.rank() - 1], units = y.shape[y.shape.rank() - 1];
  bool fits = x.Count() / inputs == y.Count() / units && cell.Count() == y.Count() &&
              call.inputs[kQuantizedCellState]->Count() == y.Count() &&
              call.inputs[kQuantizedOutputState]->Count() == y.Count();
  for (size_t gate = 0; gate < kGates; ++gate) {
    fits &= call.inputs[kInputWeights + gate]->shape == Shape{units, inputs} &&
            call.inputs[kRecurrentWeights + gate]->shape == Shape{units, units} &&
            call.inputs[kQuantizedBiases + gate]->Count() == units;
  }
  return fits ? nullptr : kWrongShapes;
}

void QuantizedLstm(const Call& call) {
  const Tensor& outputState = *call.inputs[kQuantizedOutputState];
  const Elements<uint8_t> x(call.x()), state(outputState), y(*call.outputs[1]);
  const Elements<int16_t> oldCell(*call.inputs[kQuantizedCellState]), cell(*call.outputs[0]);
  const int64_t units = call.inputs[kRecurrentWeights]->shape[0];
  const int64_t inputs = call.inputs[kInputWeights]->shape[1];

  // Returns the product of row `batch` of `numbers` and row `unit` of the weights, both `count`
  // long, in units of the scale of `numbers`.
  const auto multiplyRows = [](auto numbers, int64_t batch, const Tensor& weights, int64_t unit,
                               int64_t count) {
    const Elements<uint8_t> weightElements(weights);
    int64_t sum = 0;
    for (int64_t k = 0; k < count; ++k) {
      sum += numbers.GetUnscaled(batch * count + k) * weightElements.GetUnscaled(unit * count + k);
    }
    return static_cast<float>(sum) * weights.scale;
  };

  const int64_t batches = call.outputs[1]->Count() / units;
  for (int64_t batch = 0; batch < batches; ++batch) {
    for (int64_t unit = 0; unit < units; ++unit) {
      // Returns what goes into a gate's activation function.
      const auto sumGate = [&](Gate gate) {
        const Tensor& weights = *call.inputs[kInputWeights + gate];
        const int32_t bias = call.inputs[kQuantizedBiases + gate]->As<int32_t>()[unit];
        return (multiplyRows(x, batch, weights, unit, inputs) +
                static_cast<float>(bias) * weights.scale) *
                   call.x().scale +
               multiplyRows(state, batch, *call.inputs[kRecurrentWeights + gate], unit, units) *
                   outputState.scale;
      };
      const int64_t i = batch * units + unit;
      cell.Set(i, Sigmoid(sumGate(kForgetGate)) * oldCell[i] +
                      Sigmoid(sumGate(kInputGate)) * std::tanh(sumGate(kCellGate)));
      y.Set(i, Sigmoid(sumGate(kOutputGate)) * std::tanh(cell[i]));
    }
  }
}

}  // namespace quiren::kernels
