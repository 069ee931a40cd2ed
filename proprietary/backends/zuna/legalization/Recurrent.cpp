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

constexpr uint32_t kGates = 4;
constexpr float kGateScale = 0x1p-12f, kActivationScale = 0x1p-15f;

// All gates are computed at once, in this order. The layer's operands have those of the forget gate
// before those of the cell.
enum Gate : uint32_t { kInputGate, kCellGate, kForgetGate, kOutputGate };
constexpr uint32_t kOperandOrder[kGates] = {0, 2, 1, 3};

// Operands of the layer, from `first` on, that can be joined without being converted. Null where
// one isn't like that.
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

void RewriteQLSTM(Rewriter& rewriter, const qir::QLSTMLayer& layer) {
  Tensor *input = layer.GetInput(0), *cellState = layer.GetInput(13), *output = layer.GetInput(14);
  const Shape &weightType = layer.GetInput(1)->shape, &biasType = layer.GetInput(9)->shape;
  const uint32_t batch = input->shape[0], inputs = input->shape.Back(), cells = biasType.Back();
  const auto inputWeights = GetGates(layer, 1, {cells, inputs}, weightType);
  const auto outputWeights = GetGates(layer, 5, {cells, cells}, weightType);
  const auto biases = GetGates(layer, 9, {cells}, biasType);
  for (const auto& gates : {inputWeights, outputWeights, biases}) {
    if (llvm::is_contained(gates, nullptr)) return rewriter.Fail("its gates aren't alike");
  }

  // Each row holds the weights of the input, then those of the output before.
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
    copy(outputWeights[gate], cells);
    bias[row] = static_cast<const int32_t*>(biases[gate]->data)[cell];
  }

  // The first generations need a result whose unit is larger than that of the bias.
  const float biasScale = biasType.GetScale();
  const bool needsRoom = rewriter.target < compiler::TargetId::ZUNA_2_0 && biasScale >= kGateScale;
  const float scale = needsRoom ? std::nextafter(biasScale, INFINITY) : kGateScale;
  const Shape all(DataType::Int16Symmetric, {batch, rows}, kGateScale);
  const Dimensions dims{batch, cells};
  Tensor* x = Add<qir::ConcatLayer>(
      builder, WithDims(input->shape, {batch, columns}),
      {Reshape(builder, input, {batch, inputs}), Reshape(builder, output, dims)}, 1u);
  Tensor* gates = Add<qir::FullyConnectedLayer>(
      builder, {all.type, all, scale},
      {x, builder.context.CreateConstant(WithDims(weightType, {rows, columns}), weights.data()),
       builder.context.CreateConstant(WithDims(biasType, {rows}), bias.data())});
  if (needsRoom) gates = Add<qir::RequantizeLayer>(builder, all, gates);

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
  Tensor* visible = Add<qir::TanhLayer>(
      builder, activation, Add<qir::RequantizeLayer>(builder, WithDims(all, dims), state));
  visible = Add<qir::ElementWiseMulLayer>(builder, activation, {visible, sigmoid(kOutputGate)});
  visible = Add<qir::RequantizeLayer>(builder, WithDims(layer.GetOutput(1)->shape, dims), visible);
  rewriter.expansion->results = {Reshape(builder, state, layer.GetOutput(0)->shape),
                                 Reshape(builder, visible, layer.GetOutput(1)->shape)};
}

}  // namespace quiren::zuna
