#include "host/kernels/Call.h"
#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

float Sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

float Activate(int32_t activation, float x) {
  switch (activation) {
    case 1:
      return std::max(x, 0.0f);
    case 2:
      return std::clamp(x, -1.0f, 1.0f);
    case 3:
      return std::clamp(x, 0.0f, 6.0f);
    case 4:
      return std::tanh(x);
    case 5:
      return std::signbit(x);
    case 6:
      return Sigmoid(x);
    default:
      return x;
  }
}

float Dot(const float* a, const float* b, int64_t count) {
  float sum = 0;
  for (int64_t i = 0; i < count; ++i) sum += a[i] * b[i];
  return sum;
}

// Operands of kLstm by position; each of the first three and the last has one for every gate.
enum Gate { kInputGate, kForgetGate, kCellGate, kOutputGate };
constexpr size_t kInputWeights = 1, kRecurrentWeights = 5, kPeepholes = 9, kBiases = 12;
constexpr size_t kProjection = 16, kProjectionBias = 17, kOutputState = 18, kCellState = 19;
constexpr size_t kCellClip = 20, kProjectionClip = 21, kNormWeights = 22;

class LstmCell {
 public:
  explicit LstmCell(const Call& call)
      : call_(call),
        units_(call.inputs[kInputWeights + kForgetGate]->shape[0]),
        inputs_(call.x().shape[1]),
        outputs_(call.outputs[3]->shape[1]) {}

  void Run(int64_t batch) const {
    const Tensor& scratch = *call_.outputs[0];
    const float* x = call_.x().As<float>() + batch * inputs_;
    const float* state = call_.inputs[kOutputState]->As<float>() + batch * outputs_;
    const float* oldCell = call_.inputs[kCellState]->As<float>() + batch * units_;
    float* cell = call_.outputs[2]->As<float>() + batch * units_;
    float* forget = scratch.As<float>() + batch * (scratch.Count() / call_.x().shape[0]);
    float* input = forget + units_;
    float* update = input + units_;

    Sum(kForgetGate, x, state, oldCell, forget);
    Sum(kCellGate, x, state, nullptr, update);
    const bool coupled = Values(kInputWeights + kInputGate) == nullptr;
    if (!coupled) Sum(kInputGate, x, state, oldCell, input);
    const float cellClip = Clip(kCellClip);
    for (int64_t i = 0; i < units_; ++i) {
      const float kept = Sigmoid(forget[i]);
      const float taken = coupled ? 1 - kept : Sigmoid(input[i]);
      cell[i] = kept * oldCell[i] + taken * Activate(call_.attributes.activation, update[i]);
      cell[i] = std::clamp(cell[i], -cellClip, cellClip);
    }

    float* hidden = forget;  // Its values are used up.
    Sum(kOutputGate, x, state, cell, hidden);
    for (int64_t i = 0; i < units_; ++i) {
      hidden[i] = Sigmoid(hidden[i]) * Activate(call_.attributes.activation, cell[i]);
    }
    // The old state may share its memory with the new one: nothing reads it from here on.
    float* newState = call_.outputs[1]->As<float>() + batch * outputs_;
    float* output = call_.outputs[3]->As<float>() + batch * outputs_;
    const float* projection = Values(kProjection);
    const float* bias = Values(kProjectionBias);
    const float clip = Clip(kProjectionClip);
    for (int64_t i = 0; i < outputs_; ++i) {
      const auto project = [&] {
        const float sum = Dot(projection + i * units_, hidden, units_);
        return std::clamp(sum + (bias != nullptr ? bias[i] : 0), -clip, clip);
      };
      newState[i] = output[i] = projection != nullptr ? project() : hidden[i];
    }
  }

 private:
  const float* Values(size_t operand) const {
    const Tensor* tensor = call_.inputs[operand];
    return tensor != nullptr ? tensor->As<float>() : nullptr;
  }

  // A limit of 0 is none.
  float Clip(size_t operand) const {
    const float* clip = Values(operand);
    return clip != nullptr && *clip > 0 ? *clip : std::numeric_limits<float>::infinity();
  }

  // What goes into a gate's activation, for every unit.
  void Sum(Gate gate, const float* x, const float* state, const float* cell, float* sums) const {
    const float* weights = Values(kInputWeights + gate);
    const float* recurrent = Values(kRecurrentWeights + gate);
    const float* peephole =
        cell != nullptr ? Values(kPeepholes + (gate == kOutputGate ? 2 : gate)) : nullptr;
    const float* bias = Values(kBiases + gate);
    const float* norm = Values(kNormWeights + gate);
    for (int64_t i = 0; i < units_; ++i) {
      sums[i] = Dot(weights + i * inputs_, x, inputs_) +
                Dot(recurrent + i * outputs_, state, outputs_) +
                (peephole != nullptr ? peephole[i] * cell[i] : 0);
    }
    if (norm != nullptr) Normalise(norm, sums);
    for (int64_t i = 0; i < units_; ++i) sums[i] += bias[i];
  }

  void Normalise(const float* norm, float* sums) const {
    const auto [mean, variance] = MeanAndVariance(sums, 0, units_);
    const double factor = 1 / std::sqrt(variance + 1e-8);
    for (int64_t i = 0; i < units_; ++i) {
      sums[i] = static_cast<float>((sums[i] - mean) * factor) * norm[i];
    }
  }

  const Call& call_;
  int64_t units_, inputs_, outputs_;
};

}  // namespace

const char* CheckLstm(const Call& call) {
  for (Operands operands : {call.inputs, call.outputs}) {
    for (const Tensor* tensor : operands) {
      if (tensor != nullptr && tensor->type != Type::kFloat32) return kWrongTypes;
    }
  }
  for (size_t i : {0, 2, 3, 4, 6, 7, 8, 13, 14, 15, 18, 19}) {
    if (call.inputs[i] == nullptr) return "an operand that it needs is absent";
  }
  const Shape& x = call.x().shape;
  const Shape& weights = call.inputs[kInputWeights + kForgetGate]->shape;
  const Shape& y = call.outputs[3]->shape;
  if (x.rank() != 2 || weights.rank() != 2 || y.rank() != 2) return kWrongShapes;
  const int32_t batch = x[0], inputs = x[1], units = weights[0], outputs = y[1];
  const auto is = [](const Tensor* tensor, const Shape& shape) {
    return tensor == nullptr || tensor->shape == shape;
  };
  bool fits = is(call.outputs[1], {batch, outputs}) && is(call.outputs[2], {batch, units}) &&
              is(call.outputs[3], {batch, outputs}) &&
              is(call.inputs[kOutputState], {batch, outputs}) &&
              is(call.inputs[kCellState], {batch, units}) &&
              is(call.inputs[kProjection], {outputs, units}) &&
              is(call.inputs[kProjectionBias], {outputs}) &&
              (call.inputs[kProjection] != nullptr || units == outputs);
  for (size_t gate = 0; gate < 4; ++gate) {
    fits &= is(call.inputs[kInputWeights + gate], {units, inputs}) &&
            is(call.inputs[kRecurrentWeights + gate], {units, outputs}) &&
            is(call.inputs[kBiases + gate], {units}) &&
            is(call.inputs[kNormWeights + gate], {units}) &&
            (gate == 3 || is(call.inputs[kPeepholes + gate], {units}));
  }
  // Without its weights the input gate is the forget gate's complement; half of it makes no sense.
  if (call.inputs[kInputWeights] != nullptr) {
    fits &= call.inputs[kRecurrentWeights] != nullptr && call.inputs[kBiases] != nullptr;
  }
  // Three gates at a time are kept in the scratch result.
  const Shape& scratch = call.outputs[0]->shape;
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
    const Type type = i == 13 ? Type::kInt16 : i >= 9 && i < 13 ? Type::kInt32 : Type::kUInt8;
    if (call.inputs[i]->type != type) return kWrongTypes;
  }
  if (cell.type != Type::kInt16 || y.type != Type::kUInt8) return kWrongTypes;
  if (x.shape.rank() == 0 || y.shape.rank() == 0) return kWrongShapes;
  const int32_t inputs = x.shape[x.shape.rank() - 1], units = y.shape[y.shape.rank() - 1];
  bool fits = x.Count() / inputs == y.Count() / units && cell.Count() == y.Count() &&
              call.inputs[13]->Count() == y.Count() && call.inputs[14]->Count() == y.Count();
  for (size_t gate = 0; gate < 4; ++gate) {
    fits &= call.inputs[1 + gate]->shape == Shape{units, inputs} &&
            call.inputs[5 + gate]->shape == Shape{units, units} &&
            call.inputs[9 + gate]->Count() == units;
  }
  return fits ? nullptr : kWrongShapes;
}

void QuantizedLstm(const Call& call) {
  const Elements<uint8_t> x(call.x()), state(*call.inputs[14]), y(*call.outputs[1]);
  const Elements<int16_t> oldCell(*call.inputs[13]), cell(*call.outputs[0]);
  const int64_t units = call.inputs[5]->shape[0], inputs = call.inputs[1]->shape[1];
  const auto dot = [](auto a, int64_t i, const Tensor& weights, int64_t row, int64_t count) {
    const Elements<uint8_t> w(weights);
    int64_t sum = 0;
    for (int64_t k = 0; k < count; ++k) sum += a.Raw(i * count + k) * w.Raw(row * count + k);
    return static_cast<float>(sum) * weights.scale;
  };
  const int64_t batches = call.outputs[1]->Count() / units;
  for (int64_t batch = 0; batch < batches; ++batch) {
    for (int64_t unit = 0; unit < units; ++unit) {
      const auto sum = [&](Gate gate) {
        const Tensor& weights = *call.inputs[1 + gate];
        const int32_t bias = call.inputs[9 + gate]->As<int32_t>()[unit];
        return (dot(x, batch, weights, unit, inputs) + static_cast<float>(bias) * weights.scale) *
                   call.x().scale +
               dot(state, batch, *call.inputs[5 + gate], unit, units) * call.inputs[14]->scale;
      };
      const int64_t i = batch * units + unit;
      cell.Set(i, Sigmoid(sum(kForgetGate)) * oldCell[i] +
                      Sigmoid(sum(kInputGate)) * std::tanh(sum(kCellGate)));
      y.Set(i, Sigmoid(sum(kOutputGate)) * std::tanh(cell[i]));
    }
  }
}

}  // namespace quiren::kernels
