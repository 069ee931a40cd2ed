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
// IOEntry names a memory object of a compiled result that holds an input or output, unless IsUnread
// returns true. An input can have several entries, because several compiled results can read it.

namespace quiren {
namespace {

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "Runtime Status (LEVEL 1)", /*per_inference=*/true});
}

// Memory that is to be bound to an input or output.
struct CallerMemory {
  bool isInput;
  // The position among the graph's inputs or outputs. If the caller passed the 64-bit key of a
  // qir::IOLink, this is its lower half.
  uint32_t index;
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

// Whether an output could get lost if its device wrote it directly to the caller's memory, while
// other devices are still running.
//
// If the memory is from a file, accelerators may write other outputs to the same file. The CPU's
// cache for this file is then invalidated, so that the CPU sees these outputs. That can discard
// data that the CPU has just written to another part of the file, and that is still only in its
// cache.
//
// So in a graph that uses accelerators, compiled results on other devices, such as the CPU, write
// such an output to a buffer of their own. The runtime copies it when all results are done.
bool CouldLoseOutput(const PreparedGraph& graph, const dla::IOEntry& entry,
                     const CallerMemory& memory) {
  const bool isOutputInFile = !memory.isInput && memory.descriptor;
  const bool isWrittenByCpu = !RunsOnAccelerator(graph.results[entry.mCompiledResultIdx]);
  return isOutputInFile && isWrittenByCpu && std::ranges::any_of(graph.results, RunsOnAccelerator);
}

bool IsAligned(const void* address, qir::DataType type) {
  const size_t alignment = std::max<size_t>(qir::GetDataTypeSize(type), 1);
  return reinterpret_cast<uintptr_t>(address) % alignment == 0;
}

// Whether the runtime should offer the caller's memory to the device, so that it reads an input, or
// writes an output, there instead of in a buffer of its own. The device can still decline.
bool CanUseCallerMemory(const PreparedGraph& graph, const dla::IOEntry& entry,
                        const CallerMemory& memory) {
  const dla::MemoryMap& map = graph.results[entry.mCompiledResultIdx].result->mMemoryMap;
  const dla::MemoryObject& object = map.GetObject(entry.mId);
  const dla::BufferRecord& buffer = map.mBufferMap[object.bufferIdx];

  // The memory must be valid during the run, aligned, and at least as large as the device's buffer.
  if (!memory.staysForRun) return false;
  if (!IsAligned(memory.address, object.objRawDataType)) return false;
  if (memory.length < buffer.targetSize) return false;

  // The buffer of a tensor with a dynamic shape may have to grow. The caller's memory can't.
  if (object.objGraphDimensions.IsDynamic()) return false;

  // If compiled results also pass the tensor to each other, they need it in the device's buffer.
  const bool isPassedOn = graph.transit.Contains(entry.mId);
  if (isPassedOn) return false;

  // The caller's memory would take the place of the whole buffer, so the buffer mustn't hold any
  // other data.
  const auto type = memory.isInput ? dla::BufferType::kInput : dla::BufferType::kOutput;
  const bool holdsOtherData =
      buffer.bufferType != type ||
      graph.sharedBuffers.contains({entry.mCompiledResultIdx, object.bufferIdx});
  if (holdsOtherData) return false;

  // If the CPU writes an output directly to memory that is mapped from a file, the output can get
  // lost when accelerators write to the same file. See CouldLoseOutput.
  return !CouldLoseOutput(graph, entry, memory);
}

// Lets the device work in the caller's memory in the next run if it can. Otherwise, the device uses
// the buffer's own memory. Returns false if the buffer can't be used at all.
bool OfferCallerMemory(PreparedGraph& graph, MemoryManager& manager,
                       const dla::BufferRecord& buffer, const CallerMemory& memory) {
  // The caller has lent his memory only for the next run. Record that, so that later runs stop
  // using it, even if the device fails while it moves the buffer there.
  graph.AddLoan(manager, buffer.handle, buffer.targetSize);
  // HintFrontendBuffer expects the size of the descriptor, or of the buffer if there is none.
  const uint64_t size = memory.descriptor ? sizeof(*memory.descriptor) : buffer.targetSize;
  return manager.HintFrontendBuffer(buffer.handle, memory.address, memory.descriptor, size);
}

// Lets the device work in the buffer's own memory. Returns false if that fails.
bool UseOwnMemory(MemoryManager& manager, const dla::BufferRecord& buffer) {
  // With nullptr as the address, the buffer stops using the caller's memory.
  return manager.HintFrontendBuffer(buffer.handle, /*address=*/nullptr, /*descriptor=*/nullptr,
                                    buffer.targetSize);
}

// Decides where the device works on an input or output in the next run: in the caller's memory if
// it can, and otherwise in its own buffer. In that case, the runtime copies the data between them.
// Returns false if neither is possible.
bool BindBuffer(PreparedGraph& graph, MemoryManager& manager, const dla::BufferRecord& buffer,
                const dla::IOEntry& entry, const CallerMemory& memory) {
  // A tensor that one compiled result passes to another must stay in the device's buffer. The
  // runtime then copies the data between this buffer and the caller's memory. It can do that only
  // if the CPU has an address for the buffer.
  const bool isPassedOn = graph.transit.Contains(entry.mId);
  if (isPassedOn) return manager.GetHostPtr(buffer.handle) != nullptr;

  if (!CanUseCallerMemory(graph, entry, memory)) return UseOwnMemory(manager, buffer);
  return OfferCallerMemory(graph, manager, buffer, memory);
}

// Binds the caller's memory to an input or output of the graph, for one of the compiled results
// that read or write it. `entry` names this result, and its memory object for the input or output.
// Returns std::nullopt, and logs an error, if that fails.
std::optional<IOBinding> BindObject(PreparedGraph& graph, const dla::IOEntry& entry,
                                    const CallerMemory& memory) {
  const auto [result, device] = graph.results[entry.mCompiledResultIdx];
  const dla::MemoryObject& object = result->mMemoryMap.GetObject(entry.mId);
  dla::BufferRecord& buffer = result->mMemoryMap.mBufferMap[object.bufferIdx];
  MemoryManager& manager = device->GetMemoryManager();

  // Allocate the device's buffer, unless that has been done. BindBuffer needs the buffer's handle,
  // even if the device will work in the caller's memory.
  if (!AllocateFrom(manager, buffer, result)) {
    LogError("{} handle allocation failed.", memory.isInput ? "Input" : "Output");
    return std::nullopt;
  }

  // Let the device work in the caller's memory if it can. BindBuffer normally calls
  // HintFrontendBuffer for that. The error names this function even if it wasn't called.
  if (!BindBuffer(graph, manager, buffer, entry, memory)) {
    LogError("HintFrontendBuffer() failed on {} #{}, buffer addr = {:x} on DMM = {}",
             memory.isInput ? "input" : "output", memory.index,
             reinterpret_cast<uintptr_t>(memory.address), manager.GetTypeName());
    return std::nullopt;
  }

  return IOBinding{.index = memory.index,
                   .graphType = object.GetGraphType(),
                   .callerAddress = memory.address,
                   .callerLength = memory.length,
                   .buffer = MakeBufferRef(manager, *result, entry.mId),
                   .device = device};
}

// Copies an input from the caller's memory to each device that reads it.
bool CopyInputNow(PreparedGraph& graph, const std::vector<dla::IOEntry>& entries,
                  const CallerMemory& memory, const RuntimeSettings& settings) {
  for (const dla::IOEntry& entry : entries) {
    if (entry.IsUnread()) continue;  // no layer reads the input there
    const std::optional<IOBinding> input = BindObject(graph, entry, memory);
    if (!input || !input->CopyInputToDevice(settings)) return false;
  }
  return true;
}

// Lets each device that reads an input get it from the caller's memory when the frame runs. Returns
// false if that fails, for instance because the memory is too small for an input with a fixed
// shape.
bool BindInputForRun(Frame& frame, const std::vector<dla::IOEntry>& entries,
                     const CallerMemory& memory, const RuntimeSettings& settings) {
  for (const dla::IOEntry& entry : entries) {
    if (entry.IsUnread()) continue;  // no layer reads the input there
    const std::optional<IOBinding> input = BindObject(*frame.graph, entry, memory);
    if (!input) return false;

    // Check only inputs with a fixed shape. The size of the others may not be known yet.
    const bool isTooSmall = !input->IsDynamic() && !input->HasWholeInput(settings);
    if (isTooSmall) return false;
    frame.inputs[entry.mCompiledResultIdx].push_back(*input);
  }
  return true;
}

// Whether the runtime copies the data because an accelerator doesn't work in the caller's memory.
bool IsCopied(const IOBinding& binding) {
  auto* const manager = dynamic_cast<IonMemoryManager*>(binding.buffer.memoryManager);
  return manager && !manager->IsION(binding.buffer.handle);
}

}  // namespace

// Binds the caller's memory to an input. The next run reads the input from this memory. But if
// `immediate` is true, the input is copied to the devices at once, and keeps its value for later
// inferences.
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
  if (!frame) return false;

  // There is an entry for each part of the graph that reads the input.
  const auto* entries = FindEntries(*frame->graph, /*isInput=*/true, memory.index);
  if (!entries) return false;

  // An `immediate` input keeps its value for later runs, so the caller needn't bind memory to it
  // again. Record that for HoldsState, unless the value couldn't be copied.
  const bool isCopied = immediate && CopyInputNow(*frame->graph, *entries, memory, settings_);
  frame->graph->holdsState[memory.index] = isCopied;
  return immediate ? isCopied : BindInputForRun(*frame, *entries, memory, settings_);
}

// Binds the caller's memory to an output of the graph that runs next.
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
  if (!frame) return false;

  // Each entry names a memory object that a device writes the output to. Normally, an output has
  // only one entry.
  const auto* entries = FindEntries(*frame->graph, /*isInput=*/false, memory.index);
  if (!entries) return false;
  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;  // has no memory object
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

// Returns whether all devices that use this input or output may work directly in the caller's
// memory, so that the runtime needn't copy the data. `length` is the size of this memory in bytes.
// An accelerator can still decline the memory, for example because it isn't mapped from a file.
bool Runtime::WorksInPlace(bool isInput, uint64_t index, uint64_t length) const {
  // There is an entry for each part of the network that reads the input or writes the output.
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), isInput, index) : nullptr;
  if (!entries) return false;

  // The address isn't known yet. Use nullptr in its place, which counts as aligned.
  const CallerMemory memory{.isInput = isInput,
                            .index = static_cast<uint32_t>(index),
                            .address = nullptr,
                            .length = length,
                            .descriptor = nullptr,
                            .staysForRun = true};
  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;  // has no memory object
    if (!CanUseCallerMemory(graphs_.front(), entry, memory)) return false;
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
    // An input with a fixed shape can't get other dimensions, since buffers are only enlarged for
    // objects with a dynamic shape.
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
