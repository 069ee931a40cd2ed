#include "proprietary/backends/zuna/legalization/Recurrent.h"

#include <algorithm>
#include <cmath>

namespace quiren::zuna {

using qir::Constant;
using qir::DataType;
using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// Operands of the layer. There are four input weights, recurrent weights and biases, one for each
// gate.
enum Operand : uint32_t {
  kInput = 0,
  kInputWeights = 1,
  kRecurrentWeights = 5,
  kBiases = 9,
  kCellState = 13,
  kPreviousOutput = 14,
};

constexpr uint32_t kGates = 4;
// The scales of 16-bit tensors: those before an activation, and the results of activations.
constexpr float kGateScale = 0x1p-12f, kActivationScale = 0x1p-15f;

// One fully connected layer computes all gates, in this order. The operands of a QLSTMLayer are in
// another order, with the forget gate before the cell gate: kPositionInOperands[gate] is the
// position of a gate's operand among the four.
enum Gate : uint32_t { kInputGate, kCellGate, kForgetGate, kOutputGate };
constexpr uint32_t kPositionInOperands[kGates] = {0, 2, 1, 3};

// The extents of the operands of an LSTM cell.
struct CellSizes {
  uint32_t batch, inputs, cells;
  uint32_t outputs = kGates * cells;           // one for each cell and gate
  uint32_t weightsPerOutput = inputs + cells;  // for the input, and for the previous output
};
CellSizes GetSizes(const qir::QLSTMLayer& layer) {
  const Shape& input = layer.GetInput(kInput)->shape;
  return {
      .batch = input[0], .inputs = input.Back(), .cells = layer.GetInput(kBiases)->shape.Back()};
}

// A constant operand of each gate, such as its biases.
using ConstantOfGates = std::array<const Constant*, kGates>;

// Returns four operands of the layer, one for each gate, such as the biases of the gates. They
// begin with operand number `firstOperand`. Returns std::nullopt unless all of them are constants
// of the given shape: only then can they be joined to one constant.
std::optional<ConstantOfGates> GetConstantOfGates(const qir::Layer& layer, uint32_t firstOperand,
                                                  const Shape& shape) {
  ConstantOfGates constants = {};
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    // The layer has its operands in another order than `constants`.
    const uint32_t operand = firstOperand + kPositionInOperands[gate];
    const Constant* constant = AsConstant(layer.GetInput(operand));
    const bool canBeJoined = constant && constant->data && constant->shape == shape;
    if (!canBeJoined) return std::nullopt;
    constants[gate] = constant;
  }
  return constants;
}

// The weights and biases of each gate.
struct GateOperands {
  ConstantOfGates inputWeights, recurrentWeights, biases;
};
// Returns the weights and biases of each gate. Returns std::nullopt unless all of them are
// constants with the extents that `sizes` demands, all weights have the same type, scale and zero
// point, and so have all biases.
std::optional<GateOperands> GetGateOperands(const qir::QLSTMLayer& layer, const CellSizes& sizes) {
  const uint32_t inputs = sizes.inputs, cells = sizes.cells;
  // kInputWeights, kRecurrentWeights and kBiases are each the first of four operands, one for each
  // gate.
  const Shape& weightType = layer.GetInput(kInputWeights)->shape;
  const Shape& biasType = layer.GetInput(kBiases)->shape;
  const auto inputWeights =
      GetConstantOfGates(layer, kInputWeights, WithDims(weightType, {cells, inputs}));
  const auto recurrentWeights =
      GetConstantOfGates(layer, kRecurrentWeights, WithDims(weightType, {cells, cells}));
  const auto biases = GetConstantOfGates(layer, kBiases, WithDims(biasType, {cells}));
  if (!inputWeights || !recurrentWeights || !biases) return std::nullopt;
  return GateOperands{*inputWeights, *recurrentWeights, *biases};
}

// Returns the weights of a single fully connected layer that computes all gates. They consist of
// the 8-bit weights of each gate. The layer has an output for each cell of the first gate, then for
// each cell of the second one, and so on.
Constant* JoinWeights(qir::Context& context, const GateOperands& operands, const CellSizes& sizes,
                      const Shape& type) {
  auto weights = context.AllocateArray<uint8_t>(size_t{sizes.outputs} * sizes.weightsPerOutput);
  uint8_t* to = weights.data();
  for (uint32_t gate = 0; gate < kGates; ++gate) {
    const auto* forInput = static_cast<const uint8_t*>(operands.inputWeights[gate]->data);
    const auto* recurrent = static_cast<const uint8_t*>(operands.recurrentWeights[gate]->data);
    for (uint32_t cell = 0; cell < sizes.cells; ++cell) {
      to = std::copy_n(forInput + size_t{cell} * sizes.inputs, sizes.inputs, to);
      to = std::copy_n(recurrent + size_t{cell} * sizes.cells, sizes.cells, to);
    }
  }
  return context.CreateConstant(WithDims(type, {sizes.outputs, sizes.weightsPerOutput}),
                                weights.data());
}

// Joins the biases of all gates, in the order of the outputs of JoinWeights.
Constant* JoinBiases(qir::Context& context, const GateOperands& operands, const CellSizes& sizes,
                     const Shape& type) {
  auto biases = context.AllocateArray<int32_t>(sizes.outputs);
  int32_t* to = biases.data();
  for (const Constant* gate : operands.biases) {
    to = std::copy_n(static_cast<const int32_t*>(gate->data), sizes.cells, to);
  }
  return context.CreateConstant(WithDims(type, {sizes.outputs}), biases.data());
}

// Returns the scale with which the fully connected layer can write the gates. That is kGateScale,
// except on ZUNA 1.5 and 1.7 if the bias has that scale or a larger one: there, the scale of a
// result must be larger than that of the bias.
float ChooseScaleOfGates(compiler::TargetId::Kind target, float biasScale) {
  const bool needsLargerScale = target < compiler::TargetId::ZUNA_2_0 && biasScale >= kGateScale;
  return needsLargerScale ? std::nextafter(biasScale, INFINITY) : kGateScale;
}

// Returns a matrix with a row for each element of the batch. A row has the input of the cells, and
// behind it their previous output. JoinWeights puts the weights into the same order.
Tensor* JoinInputs(qir::GraphBuilder& builder, const qir::QLSTMLayer& layer,
                   const CellSizes& sizes) {
  Tensor* input = layer.GetInput(kInput);
  const Shape result = WithDims(input->shape, {sizes.batch, sizes.weightsPerOutput});
  input = Reshape(builder, input, {sizes.batch, sizes.inputs});
  Tensor* previousOutput =
      Reshape(builder, layer.GetInput(kPreviousOutput), {sizes.batch, sizes.cells});
  return Add<qir::ConcatLayer>(builder, result, {input, previousOutput}, /*axis=*/1u);
}

// Adds a fully connected layer that computes all gates from the input and the previous output of
// the cells. Returns the gates before their activation, with the scale kGateScale.
Tensor* ComputeGates(Rewriter& rewriter, const qir::QLSTMLayer& layer, const CellSizes& sizes,
                     const GateOperands& operands) {
  const Shape& weightType = layer.GetInput(kInputWeights)->shape;
  const Shape& biasType = layer.GetInput(kBiases)->shape;
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* x = JoinInputs(builder, layer, sizes);
  Tensor* weights = JoinWeights(builder.context, operands, sizes, weightType);
  Tensor* bias = JoinBiases(builder.context, operands, sizes, biasType);

  // The fully connected layer can't always write the scale kGateScale. If it has to write another
  // one, convert its result.
  const float possibleScale = ChooseScaleOfGates(rewriter.target, biasType.GetScale());
  const Dimensions dims{sizes.batch, sizes.outputs};
  Tensor* gates = Add<qir::FullyConnectedLayer>(
      builder, {DataType::Int16Symmetric, dims, possibleScale}, {x, weights, bias});
  if (possibleScale == kGateScale) return gates;
  return Add<qir::RequantizeLayer>(builder, {DataType::Int16Symmetric, dims, kGateScale}, gates);
}

// Adds the activation T of one gate, and returns its result: a number from -1 to 1 for each cell.
// `type` is the type of the result.
template <typename T>
Tensor* ActivateGate(qir::GraphBuilder& builder, Tensor* gates, Gate gate, const Shape& type) {
  const uint32_t cells = type.Back();
  return Add<T>(builder, type, SliceChannels(builder, gates, gate * cells, cells));
}

// Returns the new state of the cells, in the type `stateType`:
//   input gate * candidate + forget gate * old state
Tensor* ComputeState(qir::GraphBuilder& builder, Tensor* gates, Tensor* oldState,
                     const Shape& activationType, const Shape& stateType) {
  Tensor* candidate = ActivateGate<qir::TanhLayer>(builder, gates, kCellGate, activationType);
  Tensor* inputGate = ActivateGate<qir::SigmoidLayer>(builder, gates, kInputGate, activationType);
  // Both factors lie between -1 and 1, so their product does, too, and can have the same type.
  Tensor* newPart = Add<qir::ElementWiseMulLayer>(builder, activationType, {inputGate, candidate});

  Tensor* forgetGate = ActivateGate<qir::SigmoidLayer>(builder, gates, kForgetGate, activationType);
  oldState = Reshape(builder, oldState, activationType.dims());
  Tensor* keptPart = Add<qir::ElementWiseMulLayer>(builder, stateType, {forgetGate, oldState});

  // Add both parts in the type of the state.
  newPart = Add<qir::RequantizeLayer>(builder, stateType, newPart);
  return Add<qir::ElementWiseAddLayer>(builder, stateType, {newPart, keptPart});
}

// Returns the new output of the cells, in the type `activation`:
//   output gate * tanh(state)
Tensor* ComputeOutput(qir::GraphBuilder& builder, Tensor* gates, Tensor* state,
                      const Shape& activation) {
  // Convert the state to the scale kGateScale for the tanh. The gates have the same scale before
  // their activation.
  const Shape beforeActivation(DataType::Int16Symmetric, activation, kGateScale);
  state = Add<qir::RequantizeLayer>(builder, beforeActivation, state);
  Tensor* limitedState = Add<qir::TanhLayer>(builder, activation, state);
  Tensor* outputGate = ActivateGate<qir::SigmoidLayer>(builder, gates, kOutputGate, activation);
  return Add<qir::ElementWiseMulLayer>(builder, activation, {limitedState, outputGate});
}

}  // namespace

// Replaces one time step of an LSTM cell, with 8-bit weights and a 16-bit state, by simpler layers.
void RewriteQLSTM(Rewriter& rewriter, const qir::QLSTMLayer& layer) {
  const CellSizes sizes = GetSizes(layer);
  const std::optional<GateOperands> operands = GetGateOperands(layer, sizes);
  if (!operands) return rewriter.Fail("its gates aren't alike");
  Tensor* gates = ComputeGates(rewriter, layer, sizes, *operands);

  // Compute the new state and the output of the cells from the gates. Both are matrices at first.
  // At the end, they get the extents of the layer's results, which can have four axes.
  const Dimensions matrix{sizes.batch, sizes.cells};
  const Shape activationType(DataType::Int16Symmetric, matrix, kActivationScale);
  const Shape &stateType = layer.GetOutput(0)->shape, &outputType = layer.GetOutput(1)->shape;
  qir::GraphBuilder builder = rewriter.Builder();
  Tensor* state = ComputeState(builder, gates, layer.GetInput(kCellState), activationType,
                               WithDims(stateType, matrix));
  Tensor* output = ComputeOutput(builder, gates, state, activationType);
  output = Add<qir::RequantizeLayer>(builder, WithDims(outputType, matrix), output);
  rewriter.expansion->results = {Reshape(builder, state, stateType),
                                 Reshape(builder, output, outputType)};
}

}  // namespace quiren::zuna
