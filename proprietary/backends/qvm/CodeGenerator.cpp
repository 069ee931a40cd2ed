#include "proprietary/backends/qvm/CodeGenerator.h"

#include <cstring>

#include "common/Log.h"
#include "qir/Dump.h"

namespace quiren::qvm {
namespace {

using namespace platforms::qvm;
using qir::DataType;
using qir::Dimensions;

// Returns the header of a program's node, without the numbers of inputs and outputs.
// CodeGenerator::Emit sets these.
Node MakeNode(NodeKind kind, uint16_t param = 0) {
  return {kind, /*numInputs=*/0, /*numOutputs=*/0, param};
}

// Returns how the node of this layer has to convert each element, as the node's parameter.
uint16_t GetConversion(const qir::Layer& layer) {
  const DataType from = layer.GetInput(0)->shape.type, to = layer.GetOutput()->shape.type;
  auto conversion = Conversion::kNone;
  if (from == DataType::Float16 && to == DataType::Float32)
    conversion = Conversion::kFloat16ToFloat32;
  if (from == DataType::Float32 && to == DataType::Float16)
    conversion = Conversion::kFloat32ToFloat16;
  return static_cast<uint16_t>(conversion);
}

// Returns the position of a graph in its module. The compiled network has its graphs in that order.
uint32_t GetPositionInModule(const qir::Graph& graph) {
  const auto& graphs = graph.module.graphs;
  return llvm::find_if(graphs, [&](const auto& other) { return other.get() == &graph; }) -
         graphs.begin();
}

// Computes the strides of a tensor with the dimensions `dims`: how many elements lie between
// neighbours in each dimension, from the innermost to the outermost. Behind these strides follows
// the number of all elements with padding. Only the three innermost dimensions, height, width and
// channel, can have padding, which `pitch` includes. A dynamic batch counts as 1.
void SetStrides(const qir::Pitch& pitch, const Dimensions& dims,
                uint32_t (&strides)[kMaxRelayoutRank + 1]) {
  strides[0] = 1;
  strides[1] = pitch.c;
  strides[2] = strides[1] * pitch.w;
  strides[3] = strides[2] * pitch.h;
  if (dims.empty()) return;

  // Continue with the dimensions outside of the height, usually only the batch. They are the first
  // entries of `dims`, which begins with the outermost one. A tensor with less than four dimensions
  // has none, but strides[4] is computed nevertheless, as if dims[0] were one.
  const uint32_t numOuterDims = dims.GetRank() > 3 ? dims.GetRank() - 3 : 1;
  uint32_t position = 4;
  for (uint32_t d = numOuterDims; d-- > 0; ++position) {
    const uint32_t extent = dims[d] == qir::kDynamic ? 1 : dims[d];
    strides[position] = strides[position - 1] * extent;
  }
}

// Returns how an operand of a RelayoutNode lies in memory. `strides` come from SetStrides, and
// `rank` is the number of dimensions.
Layout GetLayout(const uint32_t (&strides)[kMaxRelayoutRank + 1], uint32_t rank, DataType type) {
  const uint64_t elementCount = strides[rank];  // with padding; it follows the strides
  return {{strides[1], strides[2], strides[3]}, elementCount * qir::GetDataTypeSize(type)};
}

}  // namespace

void CodeGenerator::Generate(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) Visit(layer);
}

// Appends a node to the program: the command for one layer, followed by a slot for the address of
// each operand. The addresses are only known at run time, so `bindings` lists where they go.
// Declares the operands as memory objects.
template <typename T>
void CodeGenerator::Emit(const qir::Layer& layer, T node, const Layout& inputs,
                         const Layout& outputs) {
  node.numInputs = layer.GetNumInputs();
  node.numOutputs = layer.GetNumOutputs();

  // GetNodeSize includes the slots for the operands, whose number was set above.
  const uint32_t offset = program.size();
  program.resize(offset + GetNodeSize(node));
  std::memcpy(&program[offset], &node, sizeof(T));

  // The slots of the operands follow: outputs first, then inputs.
  uint32_t slotOffset = offset + sizeof(T);
  const auto addOperand = [&](const qir::Tensor& tensor) {
    const OperandSlot slot{/*address=*/0, tensor.GetId()};
    std::memcpy(&program[slotOffset], &slot, sizeof(slot));
    bindings.Add(slotOffset, tensor.GetId(), dla::Binding::k64Bits);
    slotOffset += sizeof(slot);
  };

  // Fill the slots, and declare the operands as memory objects.
  for (const qir::OpResult& output : layer.GetOutputs()) {
    addOperand(output);
    objects.Add(output, outputs.size.value_or(output.shape.GetByteSize()), DataType::Invalid,
                outputs.pitch);
  }
  for (const qir::Tensor* input : layer.GetInputTensors()) {
    addOperand(*input);
    DeclareInput(*input, inputs);
  }
}

void CodeGenerator::DeclareInput(const qir::Tensor& tensor, const Layout& layout) {
  const uint64_t size = layout.size.value_or(tensor.shape.GetByteSize());
  if (tensor.IsInput()) {
    objects.Add(tensor, size, DataType::Invalid, layout.pitch);
  } else if (const qir::Constant* constant = qir::AsConstant(&tensor)) {
    objects.AddConstant(*constant, size);
  }
}

void CodeGenerator::EmitControlFlow(const qir::ControlFlowBase& layer, NodeKind kind) {
  Emit(layer, ControlFlowNode{MakeNode(kind), GetPositionInModule(*layer.subgraphs.first.Get()),
                              GetPositionInModule(*layer.subgraphs.second.Get())});
}

void CodeGenerator::VisitLayer(const qir::Layer& layer) {
  LogFatal("{} in QVM backend is not supported", layer.GetKindName());
}

void CodeGenerator::VisitConcatLayer(const qir::ConcatLayer& layer) {
  Emit(layer, MakeNode(NodeKind::kConcat, layer.axis));
}
void CodeGenerator::VisitIfLayer(const qir::IfLayer& layer) {
  EmitControlFlow(layer, NodeKind::kIf);
}
void CodeGenerator::VisitWhileLayer(const qir::WhileLayer& layer) {
  EmitControlFlow(layer, NodeKind::kWhile);
}
void CodeGenerator::VisitInitOnceLayer(const qir::InitOnceLayer& layer) {
  Emit(layer, InitOnceNode{MakeNode(NodeKind::kInitOnce), /*isFirstRun=*/1, {}});
}
void CodeGenerator::VisitRequantizeLayer(const qir::RequantizeLayer& layer) {
  const bool toUnsigned = layer.GetOutput()->shape.type == DataType::UInt8Asymmetric;
  Emit(layer, MakeNode(NodeKind::kRequantize, toUnsigned));
}
void CodeGenerator::VisitCastLayer(const qir::CastLayer& layer) {
  Emit(layer, MakeNode(NodeKind::kCast, GetConversion(layer)));
}
void CodeGenerator::VisitIdentityLayer(const qir::IdentityLayer& layer) {
  Emit(layer, MakeNode(NodeKind::kIdentity));
}
void CodeGenerator::VisitUpdateInputLayer(const qir::UpdateInputLayer& layer) {
  Emit(layer, UpdateInputNode{MakeNode(NodeKind::kUpdateInput), layer.link.GetKey()});
}

// A RelayoutLayer copies a tensor to memory with another padding, and can convert 16-bit floats to
// 32-bit floats or back. Its operands need room for their padding.
void CodeGenerator::VisitRelayoutLayer(const qir::RelayoutLayer& layer) {
  const qir::Shape& input = layer.GetInput(0)->shape;
  const qir::Shape& output = layer.GetOutput()->shape;
  RelayoutNode node{MakeNode(NodeKind::kRelayout, GetConversion(layer)), {}, {}};

  // The input has the same dimensions as the output, but its own padding.
  const uint32_t rank = output.GetRank();
  SetStrides(layer.inputPitch, output, node.inputStrides);
  SetStrides(layer.outputPitch, output, node.outputStrides);
  Emit(layer, node, GetLayout(node.inputStrides, rank, input.type),
       GetLayout(node.outputStrides, rank, output.type));
}

}  // namespace quiren::qvm
