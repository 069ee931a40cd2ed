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

// Returns the parameter (Node::param) for the node of this layer: the number of the Conversion that
// the node has to apply to each element.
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

// Computes the strides of a tensor, from the innermost dimension to the outermost, and behind them
// the number of all elements, padding included. For example, a tensor of 5x2x3x4 elements without
// padding gets the strides 1, 4, 12 and 24, and then 120. A dynamic batch counts as a single image.
// `pitch` has the height, width and channels with padding.
void SetStrides(const qir::Pitch& pitch, const Dimensions& dims,
                uint32_t (&strides)[kMaxRelayoutRank + 1]) {
  strides[0] = 1;
  strides[1] = pitch.c;
  strides[2] = strides[1] * pitch.w;
  strides[3] = strides[2] * pitch.h;
  if (dims.empty()) return;

  // Compute the remaining entries. For up to four dimensions, that is only strides[4]: strides[3]
  // times the first dimension, which usually is the batch. Each further dimension adds an entry.
  const size_t outerCount = dims.size() > 4 ? dims.size() - 3 : 1;
  const llvm::ArrayRef<uint32_t> outerExtents = dims.extents().take_front(outerCount);
  uint32_t next = 4;
  for (const uint32_t extent : llvm::reverse(outerExtents)) {  // the outermost one last
    const uint32_t knownExtent = extent == qir::kDynamic ? 1 : extent;
    strides[next] = strides[next - 1] * knownExtent;
    ++next;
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

// Appends a node to the program: the command for one layer, followed by a slot for each output and
// then for each input. Also declares how much memory these operands need. `inputLayout` and
// `outputLayout` tell how they lie there, by default without padding.
template <typename T>
void CodeGenerator::Emit(const qir::Layer& layer, T node, const Layout& inputLayout,
                         const Layout& outputLayout) {
  node.numInputs = layer.GetNumInputs();
  node.numOutputs = layer.GetNumOutputs();

  // GetNodeSize includes the slots for the operands, whose number was set above.
  const uint32_t offset = program.size();
  program.resize(offset + GetNodeSize(node));
  std::memcpy(&program[offset], &node, sizeof(T));

  uint32_t slotOffset = offset + sizeof(T);
  for (const qir::OpResult& output : layer.GetOutputs()) {
    WriteSlot(slotOffset, output);
    slotOffset += sizeof(OperandSlot);
    DeclareOutput(output, outputLayout);
  }
  for (const qir::Tensor* input : layer.GetInputTensors()) {
    WriteSlot(slotOffset, *input);
    slotOffset += sizeof(OperandSlot);
    DeclareInput(*input, inputLayout);
  }
}

// Writes the slot of an operand to the program, at `offset`, and adds a binding for the operand's
// address. The device doesn't use this address: it finds the data by the id in the slot.
void CodeGenerator::WriteSlot(uint32_t offset, const qir::Tensor& operand) {
  const OperandSlot slot{/*address=*/0, operand.GetId()};
  std::memcpy(&program[offset], &slot, sizeof(slot));
  bindings.Add(offset, operand.GetId(), dla::Binding::k64Bits);
}

void CodeGenerator::DeclareOutput(const qir::Tensor& tensor, const Layout& layout) {
  const uint64_t size = layout.size.value_or(tensor.shape.GetByteSize());
  objects.Add(tensor, size, DataType::Invalid, layout.pitch);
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
// 32-bit floats or back.
void CodeGenerator::VisitRelayoutLayer(const qir::RelayoutLayer& layer) {
  const DataType inputType = layer.GetInput(0)->shape.type;
  const DataType outputType = layer.GetOutput()->shape.type;
  const Dimensions& dims = layer.GetOutput()->shape.dims();  // the same as those of the input

  // The node has the strides of both operands. They include the padding, which can differ.
  const Node header = MakeNode(NodeKind::kRelayout, GetConversion(layer));
  RelayoutNode node{header, /*inputStrides=*/{}, /*outputStrides=*/{}};
  SetStrides(layer.inputPitch, dims, node.inputStrides);
  SetStrides(layer.outputPitch, dims, node.outputStrides);

  // Emit also has to know how much memory the operands take with their padding.
  const Layout inputLayout = GetLayout(node.inputStrides, dims.GetRank(), inputType);
  const Layout outputLayout = GetLayout(node.outputStrides, dims.GetRank(), outputType);
  Emit(layer, node, inputLayout, outputLayout);
}

}  // namespace quiren::qvm
