#include <algorithm>
#include <cmath>

#include "qir/GraphBuilder.h"
#include "qir/Numbers.h"
#include "qir/Operands.h"
#include "qir/passes/Int8Constant.h"
#include "qir/passes/Passes.h"

namespace quiren::qir {
namespace {

using namespace operands::qlstm;  // NOLINT: positions of the layer's operands

// Scales of 16-bit numbers: operands of an activation lie within ±8, its results within ±1.
constexpr float kGateScale = 0x1p-12f;
constexpr float kActivationScale = 0x1p-15f;

// Returns true if the Decomposer below can replace the layer. All weights and biases must be
// constant, and none may be left out, except those from the cell state to the gates, which the
// Decomposer ignores. The input and the weights of the output gate must be quantised. If the layer
// updates its states itself, they must be graph inputs with known extents.
bool CanDecompose(const QLSTMV2Layer& layer) {
  // Returns true if the `count` operands from `first` on are constants with data.
  const auto areConstant = [&](uint32_t first, uint32_t count) {
    for (uint32_t i = first; i < first + count; ++i) {
      const Constant* constant = AsConstant(layer.GetInput(i));
      if (!constant || !constant->data) return false;
    }
    return true;
  };
  const auto isGraphInput = [&](uint32_t i) {
    const Tensor* state = layer.GetInput(i);
    return state->IsInput() && !state->shape.IsDynamic();
  };
  const bool areWeightsConstant =
      areConstant(kInputWeights, kNumGates) && areConstant(kRecurrentWeights, kNumGates) &&
      areConstant(kBiases, kNumGates) && areConstant(kNormWeights, kNumGates) &&
      areConstant(kProjectionWeights, 1) && areConstant(kProjectionBias, 1);
  if (!areWeightsConstant) return false;

  // The input and the weights must be quantised, as they are in every valid layer. Of the weights,
  // only those of one gate are tested.
  const Tensor* outputGateWeights = layer.GetInput(kInputWeights + kOutputGate);
  if (!layer.GetInput(kInput)->shape.IsQuantized() || !outputGateWeights->shape.IsQuantized()) {
    return false;
  }

  // If `selfUpdate` is true, Decomposer::Store overwrites the old states with the new states, for
  // the next inference. That is only possible if the old states are inputs of the graph.
  return !layer.selfUpdate || (isGraphInput(kOutputState) && isGraphInput(kCellState));
}

// Turns {N, C} into {N, 1, 1, C}, an image of one pixel, as accelerators expect it.
Dimensions ToPixel(const Dimensions& dims) {
  return dims.GetRank() == 2 ? Dimensions{dims[0], 1, 1, dims[1]} : dims;
}

// Returns true if the layer that reads a tensor works for {N, C} as well as for {N, 1, 1, C}.
bool AcceptsAnyRank(const InputLink& use) { return use.user->Is<OutputLayer, UpdateInputLayer>(); }

Constant* ConvertToFloat16(Context& context, const Tensor* tensor) {
  return WriteNumbers(context, {DataType::Float16, tensor->shape},
                      *ReadNumbers(*AsConstant(tensor)));
}

// Inserts new layers in front of one QLSTMV2Layer. Layers that read the results of the QLSTMV2Layer
// then read those of the new layers instead. The new layers compute the same as the QLSTMV2Layer,
// except that they ignore weights from the cell state to the gates.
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

  // Adds layers that compute one step of the LSTM: a new cell state and a new output, from the
  // input and from the cell state and output of the step before. Replaces the results of the old
  // layer.
  void Run() {
    Tensor* oldOutput = GetState(outputState_);
    Tensor* oldCell = GetState(cellState_);
    const Shape& cellType = cellState_->shape;

    // cell = forget * oldCell + input * candidate
    Tensor* forget =
        Activate<SigmoidLayer>(AddGate(kForgetGate, layer_.scaleForgetGate, oldOutput));
    Tensor* candidate = Activate<TanhLayer>(AddGate(kCellGate, layer_.scaleCellGate, oldOutput));
    Tensor* input = Activate<SigmoidLayer>(AddGate(kInputGate, layer_.scaleInputGate, oldOutput));
    Tensor* cell = Add<ElementWiseAddLayer>(
        cellType, {Add<ElementWiseMulLayer>(cellType, {forget, oldCell}),
                   Add<ElementWiseMulLayer>(cellType, {input, candidate})});
    cell = Clip(cell, GetCellLimit());
    Store(cell, cellState_);
    ReplaceResult(kNewCellState, cell);

    // output = projection(outputGate * tanh(cell))
    Tensor* outputGate =
        Activate<SigmoidLayer>(AddGate(kOutputGate, layer_.scaleOutputGate, oldOutput));
    Tensor* output = Clip(Project(outputGate, Activate<TanhLayer>(cell)), GetProjectionLimit());
    Store(output, outputState_);
    ReplaceResult(kNewOutputState, output);
    ReplaceResult(kOutput, output);
  }

 private:
  // Adds a layer and returns its result.
  template <typename T, typename... Parameters>
  Tensor* Add(const Shape& result, llvm::ArrayRef<Tensor*> inputs, Parameters&&... parameters) {
    return builder_.Create<T>(result, inputs, std::forward<Parameters>(parameters)...)->GetOutput();
  }

  // Adds a fully connected layer, whose result is {N, C}, and reshapes this to `result`.
  Tensor* AddFullyConnected(const Shape& result, llvm::ArrayRef<Tensor*> inputs) {
    Shape rows = result;
    rows.SetDimensions({units_[0], result.Back()});
    return Add<ReshapeLayer>(result, {Add<FullyConnectedLayer>(rows, inputs)});
  }

  // Returns the operand as {N, 1, 1, C}. If no layer computes it, the tensor itself gets that
  // shape, and other layers that need the old one read a reshaped copy.
  Tensor* UseAsPixel(uint32_t operand) {
    Tensor* tensor = layer_.GetInput(operand);
    if (tensor->shape.GetRank() != 2) return tensor;
    const Shape old = tensor->shape;
    Shape pixel = old;
    pixel.SetDimensions(ToPixel(old));
    if (tensor->GetProducer()) return Add<ReshapeLayer>(pixel, {tensor});

    tensor->shape = pixel;
    const auto needsOldShape = [&](const InputLink& use) {
      return use.user != &layer_ && !AcceptsAnyRank(use);
    };
    if (!std::any_of(tensor->uses.begin(), tensor->uses.end(), needsOldShape)) return tensor;
    auto* reshape =
        graph_.InsertBefore(graph_.begin(), context_.CreateLayer<ReshapeLayer>(old, tensor));
    tensor->ReplaceUsesIf(reshape->GetOutput(), [&](const InputLink& use) {
      return use.user != reshape && needsOldShape(use);
    });
    return tensor;
  }

  // Replaces result `i` of the old layer by `replacement` in all layers that read this result.
  // Layers that need the result's old shape get a reshaped copy of `replacement`.
  void ReplaceResult(uint32_t i, Tensor* replacement) {
    OpResult* result = layer_.GetOutput(i);
    result->ReplaceUsesIf(replacement, AcceptsAnyRank);
    if (result->uses.empty()) return;
    Shape old = replacement->shape;
    old.SetDimensions(result->shape);
    result->ReplaceAllUsesWith(Add<ReshapeLayer>(old, {replacement}));
  }

  // Returns the state that the last inference left, or zeros in the first one. If the layer doesn't
  // update its states itself, returns `state` as it is.
  Tensor* GetState(Tensor* state) {
    if (!layer_.selfUpdate) return state;
    Constant* zero = context_.CreateFilledConstant(state->shape, state->shape.GetZeroPoint());
    return Add<InitOnceLayer>(state->shape, {state, zero});
  }

  // If the layer updates its states itself, keeps the value as the state for the next inference.
  void Store(Tensor* value, Tensor* state) {
    if (!layer_.selfUpdate) return;
    builder_.Create<UpdateInputLayer>({}, {value}, IOLink{static_cast<Input*>(state)->link});
  }

  // Computes a gate up to its activation:
  //
  //   norm(inputWeights * input + recurrentWeights * oldOutput)
  //
  // `scale` is that of the sum.
  Tensor* AddGate(Gate gate, float scale, Tensor* oldOutput) {
    const Shape sumType(cellState_->shape.type, units_, scale);
    Tensor* fromInput = AddFullyConnected(sumType, {input_, layer_.GetInput(kInputWeights + gate)});
    Tensor* fromOutput =
        AddFullyConnected(sumType, {oldOutput, layer_.GetInput(kRecurrentWeights + gate)});
    Tensor* sum = Add<ElementWiseAddLayer>(sumType, {fromInput, fromOutput});

    // Layer normalisations compute with floats.
    const Shape halfType(DataType::Float16, units_);
    const Tensor* normWeights = layer_.GetInput(kNormWeights + gate);
    Tensor* gamma = ConvertToFloat16(context_, normWeights);
    Tensor* beta = ConvertToFloat16(context_, layer_.GetInput(kBiases + gate));
    Tensor* normalized =
        Add<LayerNormLayer>(halfType, {Add<DequantizeLayer>(halfType, {sum}), gamma, beta},
                            /*beginNormAxis=*/-1, /*beginParamsAxis=*/-1);
    return Add<QuantizeLayer>({normWeights->shape.type, units_, kGateScale}, {normalized});
  }

  template <typename T>
  Tensor* Activate(Tensor* x) {
    return Add<T>({x->shape.type, units_, kActivationScale}, {x});
  }

  // Multiplies the output gate by the activated cell state. Applies the projection, a fully
  // connected layer, to the product, which is called the hidden state. The factors and the hidden
  // state have the 8-bit type of the output state.
  Tensor* Project(Tensor* outputGate, Tensor* cell) {
    const DataType type = outputState_->shape.type;

    // `outputGate` and `cell` lie within ±1. So the scale 1/128 suits their 8-bit type.
    const Shape factorType(type, units_, 0x1p-7f, IsUnsignedInteger(type) ? kUInt8Offset : 0);
    const Shape hiddenType(type, units_, layer_.scaleHiddenState, layer_.zeroPointHiddenState);
    Tensor* hidden = Add<ElementWiseMulLayer>(
        hiddenType,
        {Add<RequantizeLayer>(factorType, {outputGate}), Add<RequantizeLayer>(factorType, {cell})});

    Tensor* weights = layer_.GetInput(kProjectionWeights);
    const Constant* bias = AsConstant(layer_.GetInput(kProjectionBias));
    const Shape biasType(DataType::Int32Symmetric, bias->shape,
                         layer_.scaleHiddenState * weights->shape.GetScale(),
                         bias->shape.GetZeroPoint());
    Shape result = layer_.GetOutput(0)->shape;
    result.SetDimensions(ToPixel(result));
    return AddFullyConnected(result,
                             {hidden, weights, context_.CreateConstant(biasType, bias->data)});
  }

  // Returns the largest magnitude that the cell state may have. A result of 0 or less means that
  // there is no limit. There is also none if `cellClip` is smaller than the scale of the cell
  // state: for example, std::trunc turns the quotient 0.5 into 0.
  float GetCellLimit() const {
    constexpr float kMaxInt16 = 32767;
    const float scale = cellState_->shape.GetScale();
    return std::trunc(std::min(layer_.cellClip / scale, kMaxInt16)) * scale;
  }
  // Returns the largest magnitude that the output of the projection may have, or 0 if there is no
  // limit. `projectionClip` is ignored if it is smaller than the scale of the projection's weights.
  float GetProjectionLimit() const {
    const float scale = layer_.GetInput(kProjectionWeights)->shape.GetScale();
    return layer_.projectionClip >= scale ? layer_.projectionClip : 0;
  }

  Tensor* Clip(Tensor* x, float limit) {
    if (limit <= 0) return x;
    return Add<ClipLayer>(x->shape, {x}, /*ceiling=*/float{limit}, /*floor=*/-limit);
  }

  Graph& graph_;
  Context& context_;
  QLSTMV2Layer& layer_;
  GraphBuilder builder_;
  Tensor *input_, *outputState_, *cellState_;  // operands as {N, 1, 1, C}
  Dimensions units_;                           // extents of the gates and the cell state
};

}  // namespace

// Replaces each QLSTMV2Layer for which CanDecompose returns true by the simple layers of a
// Decomposer, since few targets support it as a whole.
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
