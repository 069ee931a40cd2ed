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

// Returns whether the condition of an If node is true, that is, whether its first element isn't 0.
// Normally it is a Boolean, but it can also be a number. A float can be 0 or -0, whose highest bit
// is set.
bool IsTrue(const Operand& condition) {
  const qir::DataType type = condition.object->objDataType;
  const uint32_t size = std::max(qir::GetDataTypeSize(type), 1u);
  uint64_t bits = 0;
  std::memcpy(&bits, condition.data, size);
  const bool isNegativeZero = qir::IsFloat(type) && bits == uint64_t{1} << (8 * size - 1);
  return bits != 0 && !isNegativeZero;
}

// Returns for each byte of a program whether the address of an operand begins there. The runtime
// may write addresses only to these places.
std::vector<bool> FindAddresses(std::span<uint8_t> program) {
  std::vector<bool> beginsAddress(program.size());
  std::span<uint8_t> rest = program;
  while (Node* node = TakeNode(rest)) {  // removes the node from `rest`
    for (const auto& slots : {GetOutputs(*node), GetInputs(*node)}) {
      for (const OperandSlot& slot : slots) {
        // `slot` lies in `program`, so the difference of the pointers is an offset in `program`.
        const auto* address = reinterpret_cast<const uint8_t*>(&slot.address);
        const size_t offsetInProgram = address - program.data();
        beginsAddress[offsetInProgram] = true;
      }
    }
  }
  return beginsAddress;
}

// Returns whether the runtime would only write addresses where the program has room for them. In a
// damaged file, bindings could lead to other parts of the program.
bool CheckBindings(std::span<uint8_t> program, const dla::CompiledResult& result) {
  const std::vector<bool> beginsAddress = FindAddresses(program);
  for (const dla::CodeInfo& code : result.mCodeInfoTable) {
    for (const dla::Binding& binding : code.mBindings.mBindings) {
      if (binding.mOffset >= beginsAddress.size() || !beginsAddress[binding.mOffset]) return false;
    }
  }
  return true;
}

// Returns a tensor that a command of a program names by its id, with its address in this inference.
// Returns std::nullopt if there is no such tensor, or if the command may not use it.
std::optional<Operand> FindTensor(const dla::MemoryMap& map, MemoryManager& manager, uint64_t id,
                                  bool isWritten) {
  const dla::MemoryObject* object = map.FindOperand(id, /*size=*/0, isWritten);
  if (!object) return std::nullopt;  // for example, if the command would write into an input
  const dla::BufferRecord& buffer = map.mBufferMap[object->bufferIdx];
  uint8_t* data = nullptr;  // if the buffer has no memory yet
  if (buffer.handle != dla::kNoHandle) {
    data = manager.GetHostPtr(buffer.handle) + object->offsetInBuffer;
  }
  return Operand{object, data, buffer.targetSize - object->offsetInBuffer};
}

// Returns whether a branch has suitable numbers of inputs and outputs for an If node. The first
// input of the node is its condition, which the branch doesn't get.
bool CanRunBranch(const dla::IOMap& branch, const Operands& operands) {
  return branch.mInputMap.mData.size() <= operands.inputs.size() - 1 &&
         branch.mOutputMap.mData.size() == operands.outputs.size();
}

// Returns whether a graph has suitable numbers of inputs and outputs for the condition of a While
// node.
bool CanRunCondition(const dla::IOMap& condition, const Operands& operands) {
  return condition.mInputMap.mData.size() <= operands.inputs.size() &&
         condition.mOutputMap.mData.size() == 1;
}

// Returns whether a graph has suitable numbers of inputs and outputs for the body of a While node.
// The body computes new values for the node's first inputs. After the last round, each output of
// the node gets one of them.
bool CanRunBody(const dla::IOMap& body, const Operands& operands) {
  const size_t newValues = body.mOutputMap.mData.size();
  return body.mInputMap.mData.size() <= operands.inputs.size() &&
         newValues <= operands.inputs.size() && newValues >= operands.outputs.size();
}

// Adds the graphs that the If and While nodes of a program run to `graphs`.
void AddInnerGraphs(std::span<const uint8_t> program, std::vector<uint32_t>& graphs) {
  // A program can only be read at an aligned address.
  std::vector<uint8_t> aligned(program.begin(), program.end());
  std::span<uint8_t> rest = aligned;
  while (Node* node = TakeNode(rest)) {  // removes the node from `rest`
    if (node->kind != NodeKind::kIf && node->kind != NodeKind::kWhile) continue;
    const auto& control = static_cast<const ControlFlowNode&>(*node);
    graphs.push_back(control.firstGraph);
    graphs.push_back(control.secondGraph);
  }
}

}  // namespace

QVMDevice::QVMDevice(Runtime& runtime) : Device(&runtime.GetSettings()), runtime_(runtime) {}

util::ScopedTimer QVMDevice::TimeCopy(bool isInput) const {
  return isInput ? StartTimer("PreprocessInput", "Input Preprocess")
                 : StartTimer("PostprocessOutput", "Output Postprocess");
}

std::span<uint8_t> QVMDevice::GetProgram(const dla::CompiledResult& result) const {
  const uint64_t id = result.GetCodeObjectId(0);
  // If the network comes from a file, `mStaticData` has the program. The result's code buffer only
  // has it once the result is loaded.
  if (const auto data = result.mStaticData.find(id); data != result.mStaticData.end()) {
    return {const_cast<uint8_t*>(data->second.data()), data->second.size()};
  }
  return GetCode(result);
}

// Returns the tensors that a node, a command of the program, reads and writes. Returns std::nullopt
// if one of these tensors doesn't exist, or if the node may not use it. For example, a node may not
// write to an input of the compiled result.
std::optional<Operands> QVMDevice::GetOperands(Node& node,
                                               const dla::CompiledResult& result) const {
  Operands operands;
  for (const OperandSlot& slot : GetInputs(node)) {
    const auto tensor =
        FindTensor(result.mMemoryMap, GetMemoryManager(), slot.objectId, /*isWritten=*/false);
    if (!tensor) return std::nullopt;
    operands.inputs.push_back(*tensor);
  }
  for (const OperandSlot& slot : GetOutputs(node)) {
    const auto tensor =
        FindTensor(result.mMemoryMap, GetMemoryManager(), slot.objectId, /*isWritten=*/true);
    if (!tensor) return std::nullopt;
    operands.outputs.push_back(*tensor);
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
  KnownLevels knownLevels;  // shared by all nodes, which can run the same graphs
  while (!program.empty()) {
    Node* node = TakeNode(program);
    if (!node) return false;
    const auto operands = GetOperands(*node, result);
    if (!operands || !HaveRoom(*node, *operands)) return false;
    if (node->kind == NodeKind::kIf || node->kind == NodeKind::kWhile) {
      const auto& control = static_cast<const ControlFlowNode&>(*node);
      if (!CheckGraphs(control, *operands, knownLevels)) return false;
    }
  }
  return true;
}

// Returns whether an If or While node can run its two graphs: the branches of an If, or the
// condition and the body of a While.
bool QVMDevice::CheckGraphs(const ControlFlowNode& node, const Operands& operands,
                            KnownLevels& knownLevels) const {
  const auto& graphs = runtime_.GetCompiledNetwork()->mGraphs;
  for (const uint32_t graph : {node.firstGraph, node.secondGraph}) {
    // This refuses a graph that doesn't exist, runs itself, or has too many levels inside it.
    if (!CountLevels(graph, kMaxNestedGraphs, knownLevels)) return false;

    const dla::IOMap& inputsAndOutputs = graphs[graph]->mIOMap;
    bool canRun;
    if (node.kind == NodeKind::kIf) {
      canRun = CanRunBranch(inputsAndOutputs, operands);
    } else if (graph == node.firstGraph) {
      canRun = CanRunCondition(inputsAndOutputs, operands);
    } else {
      canRun = CanRunBody(inputsAndOutputs, operands);
    }
    if (!canRun) return false;
  }
  return true;
}

// Returns the graphs that the If and While nodes of `graph` run.
std::vector<uint32_t> QVMDevice::ListInnerGraphs(uint32_t graph) const {
  std::vector<uint32_t> innerGraphs;
  for (const auto& result : runtime_.GetCompiledNetwork()->mGraphs[graph]->mCompiledResults) {
    const bool isProgram = result->GetTargetKind() == compiler::TargetId::QVM;
    if (isProgram) AddInnerGraphs(GetProgram(*result), innerGraphs);
  }
  return innerGraphs;
}

// The If and While layers of a graph run other graphs, which can have such layers, too. Returns how
// many levels of graphs there are: 1 if `graph` runs no others, 2 if it runs graphs that run no
// others, and so on. Returns std::nullopt if there are more than `maxLevels`, or if one of the
// graphs doesn't exist. A graph that runs itself has endlessly many levels.
std::optional<uint32_t> QVMDevice::CountLevels(uint32_t graph, uint32_t maxLevels,
                                               KnownLevels& knownLevels) const {
  const bool exists = graph < runtime_.GetCompiledNetwork()->mGraphs.size();
  if (!exists || maxLevels == 0) return std::nullopt;

  // Several If and While layers can run the same `graph`. If an earlier call has counted its
  // levels, `knownLevels` has their number.
  const auto known = knownLevels.find(graph);
  if (known != knownLevels.end()) {
    return known->second <= maxLevels ? std::optional(known->second) : std::nullopt;
  }

  uint32_t innerLevels = 0;
  for (const uint32_t inner : ListInnerGraphs(graph)) {
    // If a graph runs itself, these calls end when `maxLevels` is 0.
    const std::optional<uint32_t> levels = CountLevels(inner, maxLevels - 1, knownLevels);
    if (!levels) return std::nullopt;
    innerLevels = std::max(innerLevels, *levels);
  }
  return knownLevels[graph] = innerLevels + 1;
}

// Enlarges a buffer if the tensor doesn't fit into it any more. Returns false if that fails.
static bool MakeRoom(const dla::MemoryObject& object, dla::BufferRecord& buffer,
                     MemoryManager& manager) {
  const uint64_t end = object.offsetInBuffer + object.objSize;
  if (end <= buffer.targetSize) return true;
  if (buffer.handle != dla::kNoHandle && !manager.ReallocateBuffer(buffer.handle, end)) {
    return false;
  }
  buffer.targetSize = end;
  return true;
}

// Sets the size in bytes that a tensor with dynamic dimensions has in this inference. If its batch
// is dynamic, also gives it four dimensions, unless it has more.
static void UpdateSize(dla::MemoryObject& object) {
  if (object.HasDynamicBatch()) {
    // Up to four dimensions become N, H, W and C. For example, 8 x 10 becomes 8 x 1 x 1 x 10.
    const auto dims4D = qir::TryNormalizeTo4DDynamicBatch(object.objRuntimeDimensions);
    if (dims4D) object.objRuntimeDimensions = *dims4D;
  }
  object.objSize = object.GetPaddedSize();
}

// Adapts a result to the dimensions that its inputs have in this inference: computes the sizes of
// tensors with dynamic dimensions, enlarges buffers that are too small for them, and checks the
// program.
bool QVMDevice::FitDynamicShape(dla::CompiledResult& result) {
  if (!result.FitIOShapes()) return false;
  dla::MemoryMap& map = result.mMemoryMap;
  for (dla::MemoryObject& object : map.mObjectMap) {
    if (!object.objGraphDimensions.IsDynamic()) continue;
    UpdateSize(object);
    if (!MakeRoom(object, map.mBufferMap[object.bufferIdx], GetMemoryManager())) return false;
  }
  // The program wasn't checked when the result was loaded, because the sizes weren't known yet.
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
// other inputs are for that graph.
bool QVMDevice::ExecuteIf(const ControlFlowNode& node, const Operands& operands,
                          const ExecutionOptions& options) {
  llvm::SmallVector<Value, 8> inputs, outputs;
  for (const Operand& operand : llvm::drop_begin(operands.inputs)) {
    inputs.push_back({operand.data, operand.GetByteSize()});
  }
  for (const Operand& operand : operands.outputs) {
    outputs.push_back({operand.data, operand.GetByteSize()});
  }
  const uint32_t graph = IsTrue(operands.inputs[0]) ? node.firstGraph : node.secondGraph;
  return RunGraph(graph, options, inputs, outputs);
}

uint8_t* QVMDevice::LoopInputs::Allocate(uint64_t size) {
  memory.push_back(std::make_unique_for_overwrite<uint8_t[]>(size));
  return memory.back().get();
}

// Returns the buffers for the inputs of a While layer. In each round, the layer's body reads all of
// them in `current`, and writes new values for the first `changedInputs` to `next`. Then the two
// are swapped.
QVMDevice::LoopInputs QVMDevice::MakeLoopInputs(const Operands& operands, size_t changedInputs) {
  LoopInputs loop;
  for (size_t i = 0; i < operands.inputs.size(); ++i) {
    // An input that doesn't change stays where it is, and all rounds read it there.
    const Value input = {operands.inputs[i].data, operands.inputs[i].object->objSize};
    Value current = input, next = input;

    // In each round, the body reads this input from `current` and writes its new value to `next`.
    // Then the two are swapped. The body mustn't write to the buffer of `input`, so `current` and
    // `next` get buffers of their own. If the layer has an output for the last value of this input,
    // `current` uses the buffer of that output.
    if (i < changedInputs) {
      const bool hasOutput = i < operands.outputs.size();
      current.data = hasOutput ? operands.outputs[i].data : loop.Allocate(input.size);
      next.data = loop.Allocate(input.size);
      Copy(current.data, input.data, input.size);
    }
    loop.current.push_back(current);
    loop.next.push_back(next);
  }
  return loop;
}

// Returns whether a While layer that began at `start` has run for longer than `loopTimeoutMs`
// allows. If so, also logs an error and sets kStatusTimeout in the status of the inference.
static bool HasTimedOut(std::chrono::steady_clock::time_point start,
                        const ExecutionOptions& options) {
  const auto limit = std::chrono::milliseconds(options.loopTimeoutMs);
  if (options.loopTimeoutMs == 0 || std::chrono::steady_clock::now() - start <= limit) return false;
  LogError("A WHILE ran for more than {} ms", options.loopTimeoutMs);
  options.Report(kStatusTimeout);
  return true;
}

// Runs a While layer: as long as the graph of its condition returns true, the graph of its body
// computes new values for the layer's first inputs. Each output of the layer gets the last value of
// the input at the same position.
bool QVMDevice::ExecuteWhile(const ControlFlowNode& node, const Operands& operands,
                             const ExecutionOptions& options) {
  const uint32_t conditionGraph = node.firstGraph, bodyGraph = node.secondGraph;
  const auto& body = runtime_.GetCompiledNetwork()->mGraphs[bodyGraph];
  const size_t changedInputs = body->mIOMap.mOutputMap.mData.size();
  // `loop.current` has the inputs of this round, and `loop.next` gets those of the next one.
  LoopInputs loop = MakeLoopInputs(operands, changedInputs);
  uint8_t condition = 0;
  const Value conditionOutput = {&condition, sizeof(condition)};
  const auto start = std::chrono::steady_clock::now();
  while (true) {
    // Ask the condition whether there is another round.
    if (!RunGraph(conditionGraph, options, loop.current, conditionOutput)) return false;
    if (condition == 0) break;

    // Run the body. What it computes becomes the input of the next round.
    const auto newValues = llvm::ArrayRef<Value>(loop.next).take_front(changedInputs);
    if (!RunGraph(bodyGraph, options, loop.current, newValues)) return false;
    std::swap(loop.current, loop.next);
    if (HasTimedOut(start, options)) return false;
  }

  // `loop.current` has the last values of the inputs. Copy them to the layer's outputs. `Copy` does
  // nothing for a value that already lies in the output's buffer.
  for (size_t i = 0; i < operands.outputs.size(); ++i) {
    Copy(operands.outputs[i].data, loop.current[i].data, loop.current[i].size);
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
