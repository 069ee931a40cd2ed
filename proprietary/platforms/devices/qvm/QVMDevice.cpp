#include "proprietary/platforms/devices/qvm/QVMDevice.h"

#include <llvm/ADT/ScopeExit.h>

#include <algorithm>
#include <chrono>
#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"
#include "proprietary/platforms/devices/qvm/Kernels.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::qvm {
namespace {

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "QVM Device Status (LEVEL 2)", /*per_inference=*/true});
}

void Copy(uint8_t* destination, const uint8_t* source, uint64_t size) {
  if (size != 0 && destination != source) std::memmove(destination, source, size);
}

// Returns whether all bindings of the result are at the address fields of the program's operands.
// Bindings are the places in the code where the runtime writes the addresses of tensors. In a
// damaged file, they could lead to other parts of the program.
bool CheckBindings(std::span<uint8_t> program, const dla::CompiledResult& result) {
  // Mark the positions in the program where the address of an operand goes.
  const uint8_t* const start = program.data();
  std::vector<bool> takesAddress(program.size());
  while (Node* node = TakeNode(program)) {
    for (const auto& slots : {GetOutputs(*node), GetInputs(*node)}) {
      for (const OperandSlot& slot : slots) {
        takesAddress[reinterpret_cast<const uint8_t*>(&slot.address) - start] = true;
      }
    }
  }

  // Each binding must write to a position where the address of an operand goes.
  return std::ranges::all_of(result.mCodeInfoTable, [&](const dla::CodeInfo& code) {
    return std::ranges::all_of(code.mBindings.mBindings, [&](const dla::Binding& binding) {
      return binding.mOffset < takesAddress.size() && takesAddress[binding.mOffset];
    });
  });
}

}  // namespace

QVMDevice::QVMDevice(Runtime& runtime) : Device(&runtime.GetSettings()), runtime_(runtime) {}

util::ScopedTimer QVMDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessOutput", "Output Postprocess");
}

std::span<uint8_t> QVMDevice::GetProgram(const dla::CompiledResult& result) const {
  const uint64_t id = result.GetCodeObjectId(0);
  // Before a result is loaded, its code is still with the network's other constants.
  if (const auto data = result.mStaticData.find(id); data != result.mStaticData.end()) {
    return {const_cast<uint8_t*>(data->second.data()), data->second.size()};
  }
  return GetCode(result);
}

// Returns the tensors that a node, a command of the program, reads and writes, with their addresses
// in this inference. Returns std::nullopt if one of them doesn't exist, or if the node may not use
// it.
std::optional<Operands> QVMDevice::GetOperands(Node& node,
                                               const dla::CompiledResult& result) const {
  Operands operands;
  const dla::MemoryMap& map = result.mMemoryMap;
  // Adds the tensors that `slots` name to `found`. Returns false if one doesn't exist or lies in a
  // buffer for code, or if the node would write to an input of the result.
  const auto findTensors = [&](std::span<OperandSlot> slots, bool areWritten, auto& found) {
    for (const OperandSlot& slot : slots) {
      const dla::MemoryObject* object = map.FindOperand(slot.objectId, /*size=*/0, areWritten);
      if (!object) return false;
      const dla::BufferRecord& buffer = map.mBufferMap[object->bufferIdx];
      // A tensor without a buffer has no address.
      uint8_t* data = nullptr;
      if (buffer.handle != dla::kNoHandle) {
        const uint64_t address = GetMemoryManager().GetDevBufferRef(buffer.handle);
        data = reinterpret_cast<uint8_t*>(address) + object->offsetInBuffer;
      }
      found.push_back({object, data, buffer.targetSize - object->offsetInBuffer});
    }
    return true;
  };
  if (!findTensors(GetInputs(node), /*areWritten=*/false, operands.inputs) ||
      !findTensors(GetOutputs(node), /*areWritten=*/true, operands.outputs)) {
    return std::nullopt;
  }
  return operands;
}

bool QVMDevice::PreprocessCompiledResult(dla::CompiledResult& result) {
  // A program with dynamic shapes is checked by FitDynamicShape, when the sizes are known.
  return CheckBindings(GetProgram(result), result) &&
         (result.HasDynamicShape() || CheckProgram(result));
}

// Returns whether the result's program can run: its nodes, that is, its commands, must be whole,
// their operands must have enough room, and the graphs that If and While nodes run must exist. A
// damaged file could break these rules.
bool QVMDevice::CheckProgram(const dla::CompiledResult& result) const {
  std::span<uint8_t> program = GetProgram(result);
  while (!program.empty()) {
    Node* node = TakeNode(program);
    if (!node) return false;
    const auto operands = GetOperands(*node, result);
    if (!operands || !HaveRoom(*node, *operands)) return false;
    if (node->kind == NodeKind::kIf || node->kind == NodeKind::kWhile) {
      if (!CheckGraphs(static_cast<const ControlFlowNode&>(*node), *operands)) return false;
    }
  }
  return true;
}

// Returns whether the two graphs that an If or While node runs fit the node: an If has a graph for
// each branch, and a While has one for its condition and one for its body. They must have suitable
// numbers of inputs and outputs, and must not run themselves.
bool QVMDevice::CheckGraphs(const ControlFlowNode& node, const Operands& operands) const {
  const auto& graphs = runtime_.GetCompiledNetwork()->mGraphs;
  std::vector<uint32_t> depths(graphs.size());
  const bool isIf = node.kind == NodeKind::kIf;
  const size_t nodeOutputs = operands.outputs.size();
  // The first operand of an If is its condition, which its graphs don't get.
  const size_t givenInputs = isIf ? operands.inputs.size() - 1 : operands.inputs.size();

  for (const uint32_t graph : {node.firstGraph, node.secondGraph}) {
    if (GetDepth(graph, /*level=*/1, depths) > kMaxNestedGraphs) return false;
    const size_t inputs = graphs[graph]->mIOMap.mInputMap.mData.size();
    const size_t outputs = graphs[graph]->mIOMap.mOutputMap.mData.size();
    if (inputs > givenInputs) return false;

    if (isIf) {
      if (outputs != nodeOutputs) return false;
    } else if (graph == node.firstGraph) {
      // The condition of a While returns whether there is another round.
      if (outputs != 1) return false;
    } else {
      // The outputs of a While's body are the first inputs of the next round. In the end, the first
      // of them are the outputs of the node.
      if (outputs < nodeOutputs || outputs > givenInputs) return false;
    }
  }
  return true;
}

// Returns how many levels of graphs run inside each other if `graph` runs. A graph with If and
// While nodes runs further graphs, which can have such nodes, too. Each level takes a piece of the
// stack, so there is a limit, kMaxNestedGraphs. `level` is the level of `graph` itself, and
// `depths` has the results of earlier calls, by graph.
uint32_t QVMDevice::GetDepth(uint32_t graph, uint32_t level, std::vector<uint32_t>& depths) const {
  if (graph >= depths.size() || level > kMaxNestedGraphs) return kMaxNestedGraphs + 1;
  if (depths[graph] != 0) return depths[graph];

  uint32_t depth = 1;
  for (const auto& result : runtime_.GetCompiledNetwork()->mGraphs[graph]->mCompiledResults) {
    if (result->GetTargetKind() != compiler::TargetId::QVM) continue;
    // A program can only be read at an aligned address. If its result isn't loaded yet, it can be
    // at any address. So read an aligned copy.
    const std::span<uint8_t> stored = GetProgram(*result);
    std::vector<uint8_t> aligned(stored.begin(), stored.end());
    std::span<uint8_t> program = aligned;
    while (Node* node = TakeNode(program)) {
      if (node->kind != NodeKind::kIf && node->kind != NodeKind::kWhile) continue;
      const auto& control = static_cast<const ControlFlowNode&>(*node);
      for (const uint32_t inner : {control.firstGraph, control.secondGraph}) {
        depth = std::max(depth, 1 + GetDepth(inner, level + 1, depths));
      }
    }
  }
  return depths[graph] = depth;
}

// Adapts a result to the dimensions that its inputs have in this inference: computes the sizes of
// all tensors, and enlarges buffers that are too small for them.
bool QVMDevice::FitDynamicShape(dla::CompiledResult& result) {
  if (!result.FitIOShapes()) return false;
  dla::MemoryMap& map = result.mMemoryMap;
  for (dla::MemoryObject& object : map.mObjectMap) {
    if (!object.objGraphDimensions.IsDynamic()) continue;
    dla::BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
    qir::Dimensions& dims = object.objRuntimeDimensions;
    // Tensors with a dynamic batch lie in memory with four dimensions.
    if (!object.objGraphDimensions.empty() && object.objGraphDimensions[0] == qir::kDynamic) {
      if (const auto dims4D = qir::TryNormalizeTo4DDynamicBatch(dims)) dims = *dims4D;
    }

    // Enlarge the buffer if the tensor doesn't fit any more.
    object.objSize = object.GetPaddedSize();
    const uint64_t end = object.offsetInBuffer + object.objSize;
    if (end <= buffer.targetSize) continue;
    if (buffer.handle != dla::kNoHandle &&
        !GetMemoryManager().ReallocateBuffer(buffer.handle, end)) {
      return false;
    }
    buffer.targetSize = end;
  }
  return CheckProgram(result);
}

// Runs the program of a compiled result, one node after the other.
bool QVMDevice::Execute(dla::CompiledResult& result, const ExecutionOptions& options,
                        SubgraphQoSInfo*) {
  const auto timer = util::Profiler::StartTimer(
      {"Quiren VM Execute", "Execute On Device", "QVM Status (LEVEL 2)", /*per_inference=*/true});
  std::span<uint8_t> program = GetProgram(result);
  while (!program.empty()) {
    Node& node = *TakeNode(program);
    if (!ExecuteNode(node, *GetOperands(node, result), options)) return false;
  }
  return true;
}

// Runs one node of a program, that is, one small operation, or an If or While layer.
// PreprocessCompiledResult or FitDynamicShape has checked that all operands exist and have enough
// room.
bool QVMDevice::ExecuteNode(Node& node, const Operands& operands, const ExecutionOptions& options) {
  const auto& in = operands.inputs;
  const auto& out = operands.outputs;
  const auto conversion = static_cast<Conversion>(node.param);
  switch (node.kind) {
    case NodeKind::kIf:
      return ExecuteIf(static_cast<ControlFlowNode&>(node), operands, options);
    case NodeKind::kWhile:
      return ExecuteWhile(static_cast<ControlFlowNode&>(node), operands, options);
    case NodeKind::kRequantize:
      // Converts between signed and unsigned 8-bit values. The zero point differs by 128, which is
      // the highest bit.
      std::transform(in[0].data, in[0].data + in[0].GetByteSize(), out[0].data,
                     [](uint8_t value) { return value ^ 0x80; });
      return true;
    case NodeKind::kUpdateInput:
      return runtime_.UpdateInput(static_cast<UpdateInputNode&>(node).link, in[0].data,
                                  in[0].GetByteSize());
    case NodeKind::kInitOnce: {
      // The second input is the initial value of a state, the first one its value in later runs.
      uint8_t& isFirstRun = static_cast<InitOnceNode&>(node).isFirstRun;
      const Operand& source = std::exchange(isFirstRun, 0) ? in[1] : in[0];
      Copy(out[0].data, source.data, in[0].GetByteSize());
      return true;
    }
    case NodeKind::kConcat:
      // Both inputs go to the output, one behind the other.
      Copy(out[0].data, in[0].data, in[0].object->objSize);
      Copy(out[0].data + in[0].object->objSize, in[1].data, in[1].object->objSize);
      return true;
    case NodeKind::kCast:
      Convert(conversion, /*elementSize=*/0, in[0].data, out[0].data,
              in[0].object->GetRuntimeType().GetNumElements());
      return true;
    case NodeKind::kRelayout: {
      const auto& relayout = static_cast<RelayoutNode&>(node);
      Relayout(conversion, qir::GetDataTypeSize(in[0].object->objDataType), in[0].GetRelayoutDims(),
               in[0].data, relayout.inputStrides, out[0].data, relayout.outputStrides);
      return true;
    }
    case NodeKind::kIdentity:
      Copy(out[0].data, in[0].data, in[0].object->objSize);
      return true;
  }
  return false;
}

// Runs an If layer. Its first input is the condition, which decides which of two graphs runs. All
// other inputs are those of the graph.
bool QVMDevice::ExecuteIf(const ControlFlowNode& node, const Operands& operands,
                          const ExecutionOptions& options) {
  llvm::SmallVector<Value, 8> inputs, outputs;
  for (const Operand& operand : llvm::drop_begin(operands.inputs)) {
    inputs.push_back({operand.data, operand.GetByteSize()});
  }
  for (const Operand& operand : operands.outputs) {
    outputs.push_back({operand.data, operand.GetByteSize()});
  }
  const bool condition = *operands.inputs[0].data != 0;
  return RunGraph(condition ? node.firstGraph : node.secondGraph, options, inputs, outputs);
}

// Runs a While layer: as long as the graph of its condition returns true, the graph of its body
// computes new values for the layer's first inputs. There are two sets of buffers: the body reads
// its inputs from `current` and writes their new values to `next`, then the two are swapped. Inputs
// that the body doesn't change are in both sets, and are never copied.
bool QVMDevice::ExecuteWhile(const ControlFlowNode& node, const Operands& operands,
                             const ExecutionOptions& options) {
  using Clock = std::chrono::steady_clock;
  const auto& graphs = runtime_.GetCompiledNetwork()->mGraphs;
  // The number of inputs that get a new value in each round. They come first.
  const size_t changedInputs = graphs[node.secondGraph]->mIOMap.mOutputMap.mData.size();

  std::vector<std::unique_ptr<uint8_t[]>> memory;
  const auto allocate = [&](uint64_t size) {
    memory.push_back(std::make_unique_for_overwrite<uint8_t[]>(size));
    return memory.back().get();
  };
  llvm::SmallVector<Value, 8> current, next;
  for (size_t i = 0; i < operands.inputs.size(); ++i) {
    const uint64_t size = operands.inputs[i].object->objSize;
    const Value input{operands.inputs[i].data, size};
    if (i >= std::max(changedInputs, operands.outputs.size())) {
      current.push_back(input);
    } else {
      // Start in the node's own output, so that the result needn't be copied if it ends up there.
      const bool isOutput = i < operands.outputs.size();
      current.push_back({isOutput ? operands.outputs[i].data : allocate(size), size});
      Copy(current.back().data, input.data, size);
    }
    next.push_back(i < changedInputs ? Value{allocate(size), size} : input);
  }

  uint8_t condition = 0;
  const Value conditionValue{&condition, sizeof(condition)};
  const auto start = Clock::now();
  while (true) {
    if (!RunGraph(node.firstGraph, options, current, conditionValue)) return false;
    if (!condition) break;
    if (!RunGraph(node.secondGraph, options, current,
                  llvm::ArrayRef<Value>(next).take_front(changedInputs))) {
      return false;
    }
    std::swap(current, next);
    if (options.loopTimeoutMs != 0 &&
        Clock::now() - start > std::chrono::milliseconds(options.loopTimeoutMs)) {
      LogError("A WHILE ran for more than {} ms", options.loopTimeoutMs);
      options.Report(kStatusTimeout);
      return false;
    }
  }

  for (size_t i = 0; i < operands.outputs.size(); ++i) {
    Copy(operands.outputs[i].data, current[i].data, current[i].size);
  }
  return true;
}

// Runs another graph of the network, for an If or While layer. `graph` is its position in the
// network. It needn't use all of the `inputs`.
bool QVMDevice::RunGraph(uint32_t graph, const ExecutionOptions& options,
                         llvm::ArrayRef<Value> inputs, llvm::ArrayRef<Value> outputs) {
  const dla::IOMap& map = runtime_.GetCompiledNetwork()->mGraphs[graph]->mIOMap;
  const size_t inputCount = map.mInputMap.mData.size();
  // A frame is one run of a graph, with the memory for its inputs and outputs.
  runtime_.PushFrame(graph, options);
  const auto pop = llvm::make_scope_exit([this] { runtime_.DiscardFrame(); });
  for (size_t i = 0; i < inputCount; ++i) {
    if (!runtime_.SetInferenceInput(i, inputs[i].data, inputs[i].size)) return false;
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!runtime_.SetInferenceOutput(i, outputs[i].data, outputs[i].size)) return false;
  }
  return runtime_.RunFrame();
}

}  // namespace quiren::platforms::qvm
