#include <algorithm>

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Frame.h"
#include "runtime/PreparedGraph.h"
#include "runtime/Runtime.h"

// The functions of Runtime for the inputs and outputs of a graph: they bind the caller's memory to
// an input or output, tell how it is bound, and set or return its dimensions. Where possible, a
// device works in the caller's memory. Otherwise it works in a buffer of its own, and the runtime
// copies the data.
//
// The compiler has cut the graph into compiled results, the parts that run on one device each. An
// IOEntry names a memory object of a compiled result that holds an input or output. An input can
// have several entries, because several compiled results can read it.

namespace quiren {
namespace {

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "Runtime Status (LEVEL 1)", /*per_inference=*/true});
}

// Memory that is to be bound to an input or output.
struct CallerMemory {
  bool isInput;
  uint32_t index;  // of the input or output; the low half if the caller passed a whole qir::IOLink
  void* address;
  uint64_t length;                       // bytes
  const IoBufferDescriptor* descriptor;  // nullptr if the memory isn't from a file
  bool staysForRun;                      // whether the memory is valid until the inference ends
};

// Returns the entries of the input or output with this index. Returns nullptr, and logs an error,
// if the graph has no such input or output.
const std::vector<dla::IOEntry>* FindEntries(const PreparedGraph& graph, bool isInput,
                                             uint32_t index) {
  const dla::IOMap& map = graph.compiled->mIOMap;
  const auto& entries = (isInput ? map.mInputMap : map.mOutputMap).mData;
  if (index < entries.size()) return &entries[index];
  LogError("The network has no {} #{}", isInput ? "input" : "output", index);
  return nullptr;
}

bool RunsOnAccelerator(const PreparedGraph::Result& result) {
  return dynamic_cast<IonMemoryManager*>(&result.device->GetMemoryManager()) != nullptr;
}

// Whether the device may write an output directly to the caller's memory while other devices are
// still running. Inputs are only read, so they always pass.
//
// If the memory is from a file, accelerators may work in the same file. The CPU's caches are then
// invalidated, which can discard what the CPU has just written there, even next to an accelerator's
// data. So in a graph that uses accelerators, compiled results on the CPU write to buffers of their
// own, and the runtime copies these when all results are done.
bool MayWriteDuringRun(const PreparedGraph& graph, const dla::IOEntry& entry,
                       const CallerMemory& memory) {
  return memory.isInput || !memory.descriptor ||
         RunsOnAccelerator(graph.results[entry.mCompiledResultIdx]) ||
         std::ranges::none_of(graph.results, RunsOnAccelerator);
}

// Whether the device can read an input, or write an output, directly in the caller's memory instead
// of a buffer of its own.
bool CanUseCallerMemory(const PreparedGraph& graph, const dla::IOEntry& entry,
                        const CallerMemory& memory) {
  const dla::MemoryMap& map = graph.results[entry.mCompiledResultIdx].result->mMemoryMap;
  const dla::MemoryObject& object = map.GetObject(entry.mId);
  const dla::BufferRecord& buffer = map.mBufferMap[object.bufferIdx];

  // The memory must be valid during the run, aligned, and at least as large as the device's buffer.
  // The buffer of a tensor with a dynamic shape can still grow, so that tensor stays there.
  const size_t alignment = std::max<size_t>(qir::GetDataTypeSize(object.objRawDataType), 1);
  const bool isAligned = reinterpret_cast<uintptr_t>(memory.address) % alignment == 0;
  if (!memory.staysForRun || !isAligned || memory.length < buffer.targetSize ||
      object.objGraphDimensions.IsDynamic()) {
    return false;
  }

  // The buffer must hold nothing but this input or output. Otherwise the other data in it would be
  // missing in the caller's memory.
  const auto type = memory.isInput ? dla::BufferType::kInput : dla::BufferType::kOutput;
  if (buffer.bufferType != type || graph.transit.Contains(entry.mId) ||
      graph.sharedBuffers.contains({entry.mCompiledResultIdx, object.bufferIdx})) {
    return false;
  }
  return MayWriteDuringRun(graph, entry, memory);
}

// Tells the device where to keep the input or output in the next run: in the caller's memory if it
// can work there, and otherwise in the buffer's own memory. `manager` manages the device's buffers,
// and learns of the caller's memory by HintFrontendBuffer.
bool ChooseMemory(PreparedGraph& graph, MemoryManager& manager, const dla::BufferRecord& buffer,
                  const dla::IOEntry& entry, const CallerMemory& memory) {
  const uint64_t size = buffer.targetSize;

  // With nullptr as the address, HintFrontendBuffer makes the buffer use its own memory.
  if (!CanUseCallerMemory(graph, entry, memory)) {
    return manager.HintFrontendBuffer(buffer.handle, /*address=*/nullptr, /*descriptor=*/nullptr,
                                      size);
  }

  // The last argument is the size of the descriptor if there is one, and else that of the buffer.
  const uint64_t describedSize = memory.descriptor ? sizeof(*memory.descriptor) : size;
  if (!manager.HintFrontendBuffer(buffer.handle, memory.address, memory.descriptor,
                                  describedSize)) {
    return false;
  }

  // The caller has lent his memory only for the next run. A loan is a record of that, by which
  // later runs stop using it.
  graph.AddLoan(manager, buffer.handle, size);
  return true;
}

// Binds the caller's memory to an input or output where one compiled result reads or writes it.
// Returns std::nullopt, and logs an error, if that fails.
std::optional<IOBinding> BindObject(PreparedGraph& graph, const dla::IOEntry& entry,
                                    const CallerMemory& memory) {
  const auto [result, device] = graph.results[entry.mCompiledResultIdx];
  const dla::MemoryObject& object = result->mMemoryMap.GetObject(entry.mId);
  dla::BufferRecord& buffer = result->mMemoryMap.mBufferMap[object.bufferIdx];
  MemoryManager& manager = device->GetMemoryManager();
  if (!AllocateFrom(manager, buffer, result)) {
    LogError("{} handle allocation failed.", memory.isInput ? "Input" : "Output");
    return std::nullopt;
  }

  // If compiled results also pass the tensor to each other ("transit"), it must stay in its buffer,
  // and the runtime copies it. That is impossible if the buffer is on the chip, where only devices
  // can reach it.
  const bool isPassedOn = graph.transit.Contains(entry.mId);
  const bool isBound = isPassedOn ? manager.GetHostPtr(buffer.handle) != nullptr
                                  : ChooseMemory(graph, manager, buffer, entry, memory);
  if (!isBound) {
    LogError("HintFrontendBuffer() failed on {} #{}, buffer addr = {:x} on DMM = {}",
             memory.isInput ? "input" : "output", memory.index,
             reinterpret_cast<uintptr_t>(memory.address), manager.GetTypeName());
    return std::nullopt;
  }
  return IOBinding{memory.index,
                   object.GetGraphType(),
                   memory.address,
                   memory.length,
                   MakeBufferRef(manager, *result, entry.mId),
                   device};
}

// Whether the runtime copies the data because an accelerator doesn't work in the caller's memory.
bool IsCopied(const IOBinding& binding) {
  auto* const manager = dynamic_cast<IonMemoryManager*>(binding.buffer.memoryManager);
  return manager && !manager->IsION(binding.buffer.handle);
}

}  // namespace

// Binds the caller's memory to an input, for each compiled result that reads it. Normally, the next
// run reads the input from this memory. But if `immediate` is true, the input is copied to the
// devices at once. The caller's memory isn't needed afterwards, and the input keeps its value for
// later inferences.
bool Runtime::SetInferenceInput(uint64_t index, const void* address, uint64_t length,
                                const IoBufferDescriptor* descriptor, bool immediate) {
  const auto timer = StartTimer("SetInferenceInput", "Set Inference Input");
  const CallerMemory memory{.isInput = true,
                            .index = static_cast<uint32_t>(index),
                            .address = const_cast<void*>(address),
                            .length = address ? length : 0,
                            .descriptor = descriptor,
                            .staysForRun = !immediate};

  // A frame is one run of a graph, with the memory that is bound to its inputs and outputs.
  Frame* frame = EnsureFrame();
  const auto* entries =
      frame ? FindEntries(*frame->graph, /*isInput=*/true, memory.index) : nullptr;
  if (!entries) return false;

  // Remember whether the input keeps its value, so that it needn't be bound again.
  frame->graph->holdsState[memory.index] = immediate;
  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;  // no layer reads the input there
    const std::optional<IOBinding> input = BindObject(*frame->graph, entry, memory);
    if (!input) return false;

    if (immediate) {
      if (!input->PrepareInput(settings_)) return false;  // copies the input now
      continue;
    }
    // The run will read the caller's memory, so that must be large enough. How large an input with
    // a dynamic shape is may not be known yet.
    const bool isTooSmall = !input->IsDynamic() && !input->HasWholeInput(settings_);
    if (isTooSmall) return false;
    frame->inputs[entry.mCompiledResultIdx].push_back(*input);
  }
  return true;
}

// Binds the caller's memory to an output of the graph that runs next. `entries` names the compiled
// result that writes the output: the part of the graph that runs on one device.
bool Runtime::SetInferenceOutput(uint64_t index, void* address, uint64_t length,
                                 const IoBufferDescriptor* descriptor) {
  const auto timer = StartTimer("SetInferenceOutput", "Set Inference Output");
  const CallerMemory memory{.isInput = false,
                            .index = static_cast<uint32_t>(index),
                            .address = address,
                            .length = address ? length : 0,
                            .descriptor = descriptor,
                            .staysForRun = true};

  // A frame is one run of a graph, with the memory that is bound to its inputs and outputs.
  Frame* frame = EnsureFrame();
  const auto* entries =
      frame ? FindEntries(*frame->graph, /*isInput=*/false, memory.index) : nullptr;
  if (!entries) return false;

  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;
    const std::optional<IOBinding> output = BindObject(*frame->graph, entry, memory);
    if (!output) return false;
    frame->outputs.push_back(*output);
  }
  return true;
}

bool Runtime::ReadsInput(uint64_t index) const {
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), /*isInput=*/true, index) : nullptr;
  return entries && !std::ranges::all_of(*entries, &dla::IOEntry::IsUnread);
}

// Whether all devices that use this input or output can work in `length` bytes of the caller's
// memory, so that the runtime needn't copy the data. There is an entry for each compiled result, a
// part of the network, that reads the input or writes the output. The address isn't known yet, but
// taken to be aligned.
bool Runtime::WorksInPlace(bool isInput, uint64_t index, uint64_t length) const {
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), isInput, index) : nullptr;
  const CallerMemory memory{.isInput = isInput,
                            .index = static_cast<uint32_t>(index),
                            .address = nullptr,
                            .length = length,
                            .descriptor = nullptr,
                            .staysForRun = true};
  if (!entries) return false;
  for (const dla::IOEntry& entry : *entries) {
    if (!entry.IsUnread() && !CanUseCallerMemory(graphs_.front(), entry, memory)) return false;
  }
  return true;
}

bool Runtime::CopiesInputs() const {
  return frameCount_ != 0 &&
         std::ranges::any_of(frames_[frameCount_ - 1]->inputs, [](const auto& inputs) {
           return std::ranges::any_of(inputs, IsCopied);
         });
}

bool Runtime::CopiesOutputs() const {
  return frameCount_ != 0 && std::ranges::any_of(frames_[frameCount_ - 1]->outputs, IsCopied);
}

bool Runtime::HoldsState(uint64_t index) const {
  return prepared_ && index < graphs_.front().holdsState.size() &&
         graphs_.front().holdsState[index];
}

// Sets the dimensions that an input with a dynamic shape has in the next inference, for each
// compiled result that reads it.
bool Runtime::SetInferenceInputShape(uint64_t index, const qir::Dimensions& dims) {
  const auto timer = StartTimer("SetInferenceInputShape", "Set Inference Input Shape");
  const Frame* frame = EnsureFrame();
  const auto* entries = frame ? FindEntries(*frame->graph, /*isInput=*/true, index) : nullptr;
  if (!entries) return false;

  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;
    const auto [result, device] = frame->graph->results[entry.mCompiledResultIdx];
    // The runtime adapts a result to new dimensions only if its inputs have dynamic shapes.
    if (!result->mMemoryMap.GetObject(entry.mId).objGraphDimensions.IsDynamic()) {
      LogError("Input #{} of the network has a fixed shape", index);
      return false;
    }
    if (!device->SetObjectRuntimeDims(*result, entry.mId, dims)) return false;
  }
  return true;
}

const qir::Dimensions* Runtime::GetInferenceOutputShape(uint64_t index) {
  const auto* entries =
      prepared_ ? FindEntries(graphs_.front(), /*isInput=*/false, index) : nullptr;
  if (!entries || entries->empty() || entries->front().IsUnread()) return nullptr;
  const dla::IOEntry& entry = entries->front();
  const auto [result, device] = graphs_.front().results[entry.mCompiledResultIdx];
  return &device->GetObjectRuntimeDims(*result, entry.mId);
}

}  // namespace quiren
