#include "proprietary/backends/zuna/legalization/Recurrent.h"

#include <cmath>
#include <cstring>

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
// another order, with the forget gate before the cell gate: kOperandOrder[gate] is the position of
// a gate's operand.
enum Gate : uint32_t { kInputGate, kCellGate, kForgetGate, kOutputGate };
constexpr uint32_t kOperandOrder[kGates] = {0, 2, 1, 3};

// Returns the operands of all gates, the first of which is operand number `first` of the layer. An
// entry is nullptr if the operand isn't a constant with these extents and the element type and
// quantisation of `type`: such operands couldn't be joined to one constant.
std::array<const Constant*, kGates> GetGates(const qir::Layer& layer, uint32_t first,
                                             const Dimensions& dims, const Shape& type) {
  std::array<const Constant*, kGates> gates = {};
  for (uint32_t i = 0; i < kGates; ++i) {
    const Constant* gate = AsConstant(layer.GetInput(first + kOperandOrder[i]));
    if (gate && gate->data && gate->shape == WithDims(type, dims)) gates[i] = gate;
  }
  return gates;
}

}  // namespace

// Replaces one time step of an LSTM cell, with 8-bit weights and a 16-bit state, by layers that the
// accelerator has commands for. The gates of the cell decide how much of the old state it keeps,
// how much it adds, and how much it puts out.
void RewriteQLSTM(Rewriter& rewriter, const qir::QLSTMLayer& layer) {
  Tensor *input = layer.GetInput(kInput), *cellState = layer.GetInput(kCellState),
         *previousOutput = layer.GetInput(kPreviousOutput);
  const Shape &weightType = layer.GetInput(kInputWeights)->shape,
              &biasType = layer.GetInput(kBiases)->shape;
  const uint32_t batch = input->shape[0], inputs = input->shape.Back(), cells = biasType.Back();
  const auto inputWeights = GetGates(layer, kInputWeights, {cells, inputs}, weightType);
  const auto recurrentWeights = GetGates(layer, kRecurrentWeights, {cells, cells}, weightType);
  const auto biases = GetGates(layer, kBiases, {cells}, biasType);
  for (const auto& gates : {inputWeights, recurrentWeights, biases}) {
    if (llvm::is_contained(gates, nullptr)) return rewriter.Fail("its gates aren't alike");
  }

  // Join the weights of all gates. There is a row for each cell of each gate, with the weights of
  // the input, then those of the previous output.
  const uint32_t columns = inputs + cells, rows = kGates * cells;
  qir::GraphBuilder builder = rewriter.Builder();
  auto weights = builder.context.AllocateArray<uint8_t>(size_t{rows} * columns);
  auto bias = builder.context.AllocateArray<int32_t>(rows);
  for (uint32_t row = 0; row < rows; ++row) {
    const uint32_t gate = row / cells, cell = row % cells;
    uint8_t* to = &weights[size_t{row} * columns];
    const auto copy = [&](const Constant* from, uint32_t count) {
      std::memcpy(to, static_cast<const uint8_t*>(from->data) + size_t{cell} * count, count);
      to += count;
    };
    copy(inputWeights[gate], inputs);
    copy(recurrentWeights[gate], cells);
    bias[row] = static_cast<const int32_t*>(biases[gate]->data)[cell];
  }

  // Compute all gates. On ZUNA 1.5 and 1.7, the scale of the result must be larger than that of the
  // bias.
  const float biasScale = biasType.GetScale();
  const bool needsRoom = rewriter.target < compiler::TargetId::ZUNA_2_0 && biasScale >= kGateScale;
  const float scale = needsRoom ? std::nextafter(biasScale, INFINITY) : kGateScale;
  const Shape gatesType(DataType::Int16Symmetric, {batch, rows}, kGateScale);
  const Dimensions dims{batch, cells};
  Tensor* x = Add<qir::ConcatLayer>(
      builder, WithDims(input->shape, {batch, columns}),
      {Reshape(builder, input, {batch, inputs}), Reshape(builder, previousOutput, dims)},
      /*axis=*/1u);
  Tensor* gates = Add<qir::FullyConnectedLayer>(
      builder, {gatesType.type, gatesType, scale},
      {x, builder.context.CreateConstant(WithDims(weightType, {rows, columns}), weights.data()),
       builder.context.CreateConstant(WithDims(biasType, {rows}), bias.data())});
  if (needsRoom) gates = Add<qir::RequantizeLayer>(builder, gatesType, gates);

  // New state = input gate * candidate + forget gate * old state.
  const Shape activation(DataType::Int16Symmetric, dims, kActivationScale);
  const Shape stateType = WithDims(layer.GetOutput(0)->shape, dims);
  const auto sigmoid = [&](Gate gate) {
    return Add<qir::SigmoidLayer>(builder, activation,
                                  SliceChannels(builder, gates, gate * cells, cells));
  };
  Tensor* candidate = Add<qir::TanhLayer>(builder, activation,
                                          SliceChannels(builder, gates, kCellGate * cells, cells));
  Tensor* added =
      Add<qir::ElementWiseMulLayer>(builder, activation, {sigmoid(kInputGate), candidate});
  Tensor* kept = Add<qir::ElementWiseMulLayer>(
      builder, stateType, {sigmoid(kForgetGate), Reshape(builder, cellState, dims)});
  Tensor* state = Add<qir::ElementWiseAddLayer>(
      builder, stateType, {Add<qir::RequantizeLayer>(builder, stateType, added), kept});

  // Output = output gate * tanh(new state).
  Tensor* output = Add<qir::TanhLayer>(
      builder, activation, Add<qir::RequantizeLayer>(builder, WithDims(gatesType, dims), state));
  output = Add<qir::ElementWiseMulLayer>(builder, activation, {output, sigmoid(kOutputGate)});
  output = Add<qir::RequantizeLayer>(builder, WithDims(layer.GetOutput(1)->shape, dims), output);
  rewriter.expansion->results = {Reshape(builder, state, layer.GetOutput(0)->shape),
                                 Reshape(builder, output, layer.GetOutput(1)->shape)};
}

}  // namespace quiren::zuna
