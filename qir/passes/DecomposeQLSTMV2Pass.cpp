#include <algorithm>
#include <cmath>

#include "qir/GraphBuilder.h"
#include "qir/Numbers.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

// Operands by position. Some have one for each gate, in this order.
enum Gate : uint32_t { kInputGate, kForgetGate, kCellGate, kOutputGate };
constexpr uint32_t kInput = 0, kInputWeights = 1, kRecurrentWeights = 5, kBiases = 12;
constexpr uint32_t kProjectionWeights = 16, kProjectionBias = 17;
constexpr uint32_t kOutputState = 18, kCellState = 19, kNormWeights = 20;

// What goes into an activation lies within ±8, what comes out within ±1.
constexpr float kGateScale = 0x1p-12f;
constexpr float kActivationScale = 0x1p-15f;

bool CanDecompose(const QLSTMV2Layer& layer) {
  const auto areConstant = [&](uint32_t first, uint32_t count) {
    for (uint32_t i = first; i < first + count; ++i) {
      const Constant* constant = AsConstant(layer.GetInput(i));
      if (!constant || !constant->data) return false;
    }
    return true;
  };
  const auto isInput = [&](uint32_t i) {
    const Tensor* state = layer.GetInput(i);
    return state->IsInput() && !state->shape.IsDynamic();
  };
  return areConstant(kInputWeights, 8) && areConstant(kBiases, 6) && areConstant(kNormWeights, 4) &&
         layer.GetInput(kInput)->shape.IsQuantized() &&
         layer.GetInput(kInputWeights + kOutputGate)->shape.IsQuantized() &&
         (!layer.selfUpdate || (isInput(kOutputState) && isInput(kCellState)));
}

// (N, C) as a picture of one pixel.
Dimensions ToPixel(const Dimensions& dims) {
  return dims.GetRank() == 2 ? Dimensions{dims[0], 1, 1, dims[1]} : dims;
}

bool TakesAnyRank(const InputLink& use) { return use.user->Is<OutputLayer, UpdateInputLayer>(); }

Constant* ConvertToFloat16(Context& context, const Tensor* tensor) {
  return WriteNumbers(context, {DataType::Float16, tensor->shape},
                      *ReadNumbers(*AsConstant(tensor)));
}

// Spells one layer out in front of it.
class Decomposer {
 public:
  Decomposer(Graph& graph, QLSTMV2Layer& layer)
      : graph_(graph),
        context_(graph.GetContext()),
        layer_(layer),
        builder_(GraphBuilder::Before(context_, layer)),
        input_(UseAsPixel(kInput)),
        outputState_(UseAsPixel(kOutputState)),
        cellState_(UseAsPixel(kCellState)),
        units_{input_->shape[0], 1, 1, layer.GetInput(kInputWeights + kOutputGate)->shape[0]} {}

  void Run() {
    Tensor* oldOutput = GetState(outputState_);
    Tensor* oldCell = GetState(cellState_);
    const Shape& cellType = cellState_->shape;

    Tensor* kept = Activate<SigmoidLayer>(AddGate(kForgetGate, layer_.scaleForgetGate, oldOutput));
    Tensor* candidate = Activate<TanhLayer>(AddGate(kCellGate, layer_.scaleCellGate, oldOutput));
    Tensor* taken = Activate<SigmoidLayer>(AddGate(kInputGate, layer_.scaleInputGate, oldOutput));
    Tensor* cell = Add<ElementWiseAddLayer>(
        cellType, {Add<ElementWiseMulLayer>(cellType, {kept, oldCell}),
                   Add<ElementWiseMulLayer>(cellType, {taken, candidate})});
    cell = Clip(cell, GetCellLimit());
    Store(cell, cellState_);
    ReplaceResult(1, cell);

    Tensor* shown = Activate<SigmoidLayer>(AddGate(kOutputGate, layer_.scaleOutputGate, oldOutput));
    Tensor* output = Clip(Project(shown, Activate<TanhLayer>(cell)), GetProjectionLimit());
    Store(output, outputState_);
    ReplaceResult(0, output);
    ReplaceResult(2, output);
  }

 private:
  template <typename T, typename... Parameters>
  Tensor* Add(const Shape& result, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return builder_.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
  }

  // A fully connected layer makes rows, one for each picture.
  Tensor* Connect(const Shape& result, llvm::ArrayRef<Tensor*> inputs) {
    Shape rows = result;
    rows.SetDimensions({units_[0], result.Back()});
    return Add<ReshapeLayer>(result, {Add<FullyConnectedLayer>(rows, inputs)});
  }

  // Others that compute or read the operand go on with the shape that they know.
  Tensor* UseAsPixel(uint32_t operand) {
    Tensor* tensor = layer_.GetInput(operand);
    if (tensor->shape.GetRank() != 2) return tensor;
    const Shape old = tensor->shape;
    Shape pixel = old;
    pixel.SetDimensions(ToPixel(old));
    if (tensor->GetProducer()) return Add<ReshapeLayer>(pixel, {tensor});
    tensor->shape = pixel;
    const auto isStranger = [&](const InputLink& use) {
      return use.user != &layer_ && !TakesAnyRank(use);
    };
    if (!std::any_of(tensor->uses.begin(), tensor->uses.end(), isStranger)) return tensor;
    auto* reshape =
        graph_.InsertBefore(graph_.begin(), context_.CreateLayer<ReshapeLayer>(old, tensor));
    tensor->ReplaceUsesIf(reshape->GetOutput(), [&](const InputLink& use) {
      return use.user != reshape && isStranger(use);
    });
    return tensor;
  }

  void ReplaceResult(uint32_t i, Tensor* replacement) {
    OpResult* result = layer_.GetOutput(i);
    result->ReplaceUsesIf(replacement, TakesAnyRank);
    if (result->uses.empty()) return;
    Shape old = replacement->shape;
    old.SetDimensions(result->shape);
    result->ReplaceAllUsesWith(Add<ReshapeLayer>(old, {replacement}));
  }

  // Before the first run a state is zero.
  Tensor* GetState(Tensor* state) {
    if (!layer_.selfUpdate) return state;
    Constant* zero = context_.CreateFilledConstant(state->shape, state->shape.GetZeroPoint());
    return Add<InitOnceLayer>(state->shape, {state, zero});
  }
  void Store(Tensor* value, Tensor* state) {
    if (!layer_.selfUpdate) return;
    builder_.Create<UpdateInputLayer>({}, {value}, IOLink{static_cast<Input*>(state)->link});
  }

  // The normalised sum of what a gate makes of the input and of the last output.
  Tensor* AddGate(Gate gate, float scale, Tensor* oldOutput) {
    const Shape sumType(cellState_->shape.type, units_, scale);
    const Shape half(DataType::Float16, units_);
    const Tensor* norm = layer_.GetInput(kNormWeights + gate);
    Tensor* fromInput = Connect(sumType, {input_, layer_.GetInput(kInputWeights + gate)});
    Tensor* fromOutput = Connect(sumType, {oldOutput, layer_.GetInput(kRecurrentWeights + gate)});
    Tensor* sum = Add<ElementWiseAddLayer>(sumType, {fromInput, fromOutput});
    Tensor* gamma = ConvertToFloat16(context_, norm);
    Tensor* beta = ConvertToFloat16(context_, layer_.GetInput(kBiases + gate));
    Tensor* normalized =
        Add<LayerNormLayer>(half, {Add<DequantizeLayer>(half, {sum}), gamma, beta}, -1, -1);
    return Add<QuantizeLayer>({norm->shape.type, units_, kGateScale}, {normalized});
  }

  template <typename T>
  Tensor* Activate(Tensor* x) {
    return Add<T>({x->shape.type, units_, kActivationScale}, {x});
  }

  // The product of both in eight bits, through the projection.
  Tensor* Project(Tensor* shown, Tensor* cell) {
    const DataType type = outputState_->shape.type;
    const Shape factor(type, units_, 0x1p-7f, IsUnsignedInteger(type) ? 128 : 0);
    const Shape hiddenType(type, units_, layer_.scaleHiddenState, layer_.zeroPointHiddenState);
    Tensor* hidden = Add<ElementWiseMulLayer>(
        hiddenType, {Add<RequantizeLayer>(factor, {shown}), Add<RequantizeLayer>(factor, {cell})});

    Tensor* weights = layer_.GetInput(kProjectionWeights);
    const Constant* bias = AsConstant(layer_.GetInput(kProjectionBias));
    const Shape biasType(DataType::Int32Symmetric, bias->shape,
                         layer_.scaleHiddenState * weights->shape.GetScale(),
                         bias->shape.GetZeroPoint());
    Shape result = layer_.GetOutput(0)->shape;
    result.SetDimensions(ToPixel(result));
    return Connect(result, {hidden, weights, context_.CreateConstant(biasType, bias->data)});
  }

  // Limits are real numbers; those below one step of their type, or without a value, are none.
  float GetCellLimit() const {
    const float scale = cellState_->shape.GetScale();
    return std::trunc(std::min(layer_.cellClip / scale, 32767.0f)) * scale;
  }
  float GetProjectionLimit() const {
    const float scale = layer_.GetInput(kProjectionWeights)->shape.GetScale();
    return layer_.projectionClip >= scale ? layer_.projectionClip : 0;
  }
  Tensor* Clip(Tensor* x, float limit) {
    return limit > 0 ? Add<ClipLayer>(x->shape, {x}, float{limit}, -limit) : x;
  }

  Graph& graph_;
  Context& context_;
  QLSTMV2Layer& layer_;
  GraphBuilder builder_;
  Tensor *input_, *outputState_, *cellState_;
  Dimensions units_;
};

}  // namespace

bool DecomposeQLSTMV2Pass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    auto* layer = (position++)->As<QLSTMV2Layer>();
    if (!layer || !CanDecompose(*layer)) continue;
    Decomposer(graph, *layer).Run();
    graph.Erase(layer);
  }
  return true;
}

}  // namespace quiren::qir
