#include <algorithm>

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Frame.h"
#include "runtime/PreparedGraph.h"
#include "runtime/Runtime.h"

// How memory gets bound to the inputs and outputs of a frame.

namespace quiren {
namespace {

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer(
      {function, label, "Runtime Status (LEVEL 1)", /*per_inference=*/true});
}

// Memory that is to be bound to an input or output.
struct CallerMemory {
  bool isInput;
  uint32_t index;  // the low half of a link, where that names the input
  void* address;
  uint64_t length;
  const IoBufferDescriptor* descriptor;
  bool staysForRun;  // a device may work in it
};

// The objects that carry the input or output. Null, and a line in the log, when there is none.
const std::vector<dla::IOEntry>* FindEntries(const PreparedGraph& graph, bool isInput,
                                             uint32_t index) {
  const dla::IOMap& map = graph.graph->mIOMap;
  const auto& entries = (isInput ? map.mInputMap : map.mOutputMap).mData;
  if (index < entries.size()) return &entries[index];
  LogError("The network has no {} #{}", isInput ? "input" : "output", index);
  return nullptr;
}

bool IsAccelerator(const PreparedGraph::Result& result) {
  return dynamic_cast<IonMemoryManager*>(&result.device->GetMemoryManager()) != nullptr;
}

// Where an accelerator works in a file, caches lose what the host writes there at the same time: it
// may even lie in the same line. So the host's results follow when all of them are done.
bool MayWriteEarly(const PreparedGraph& graph, const dla::IOEntry& entry,
                   const CallerMemory& memory) {
  return memory.isInput || !memory.descriptor ||
         IsAccelerator(graph.results[entry.mCompiledResultIdx]) ||
         std::ranges::none_of(graph.results, IsAccelerator);
}

// Whether the object's buffer can be the caller's memory: that has to hold all of it, and nobody
// else may look for the buffer.
bool MayLend(const PreparedGraph& graph, const dla::IOEntry& entry, const CallerMemory& memory) {
  const dla::MemoryMap& map = graph.results[entry.mCompiledResultIdx].result->mMemoryMap;
  const dla::MemoryObject& object = map.GetObject(entry.mId);
  const dla::BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
  const auto type = memory.isInput ? dla::BufferType::kInput : dla::BufferType::kOutput;
  const size_t alignment = std::max<size_t>(qir::GetDataTypeSize(object.objRawDataType), 1);
  return memory.staysForRun && !object.objGraphDimensions.IsDynamic() &&
         buffer.bufferType == type && memory.length >= buffer.targetSize &&
         reinterpret_cast<uintptr_t>(memory.address) % alignment == 0 &&
         MayWriteEarly(graph, entry, memory) && !graph.transit.Contains(entry.mId) &&
         !graph.sharedBuffers.contains({entry.mCompiledResultIdx, object.bufferIdx});
}

bool Lend(PreparedGraph& graph, MemoryManager& manager, const dla::BufferRecord& buffer,
          const dla::IOEntry& entry, const CallerMemory& memory) {
  const uint64_t size = buffer.targetSize;
  if (!MayLend(graph, entry, memory)) {
    return manager.HintFrontendBuffer(buffer.handle, nullptr, nullptr, size);
  }
  if (!manager.HintFrontendBuffer(buffer.handle, memory.address, memory.descriptor,
                                  memory.descriptor ? sizeof(*memory.descriptor) : size)) {
    return false;
  }
  graph.AddLoan(manager, buffer.handle, size);
  return true;
}

std::optional<IOBinding> Bind(PreparedGraph& graph, const dla::IOEntry& entry,
                              const CallerMemory& memory) {
  const auto [result, device] = graph.results[entry.mCompiledResultIdx];
  const dla::MemoryObject& object = result->mMemoryMap.GetObject(entry.mId);
  dla::BufferRecord& buffer = result->mMemoryMap.mBufferMap[object.bufferIdx];
  MemoryManager& manager = device->GetMemoryManager();
  if (!AllocateFrom(manager, buffer, result)) {
    LogError("{} handle allocation failed.", memory.isInput ? "Input" : "Output");
    return std::nullopt;
  }
  // What results hand on stays where they find it. That can be on the chip.
  const bool isReachable = graph.transit.Contains(entry.mId)
                               ? manager.GetHostPtr(buffer.handle) != nullptr
                               : Lend(graph, manager, buffer, entry, memory);
  if (!isReachable) {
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

bool IsCopied(const IOBinding& binding) {
  auto* const manager = dynamic_cast<IonMemoryManager*>(binding.buffer.memoryManager);
  return manager && !manager->IsION(binding.buffer.handle);
}

}  // namespace

bool Runtime::SetInferenceInput(uint64_t index, const void* address, uint64_t length,
                                const IoBufferDescriptor* descriptor, bool immediate) {
  const auto timer = StartTimer("SetInferenceInput", "Set Inference Input");
  const CallerMemory memory{true,
                            static_cast<uint32_t>(index),
                            const_cast<void*>(address),
                            address ? length : 0,
                            descriptor,
                            !immediate};
  Frame* frame = EnsureFrame();
  const auto* entries = frame ? FindEntries(*frame->graph, true, memory.index) : nullptr;
  if (!entries) return false;
  frame->graph->holdsState[memory.index] = immediate;
  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;
    const std::optional<IOBinding> input = Bind(*frame->graph, entry, memory);
    if (!input) return false;
    if (immediate) {
      if (!input->PrepareInput(settings_)) return false;
    } else {
      if (!input->IsDynamic() && !input->HasWholeInput(settings_)) return false;
      frame->inputs[entry.mCompiledResultIdx].push_back(*input);
    }
  }
  return true;
}

bool Runtime::SetInferenceOutput(uint64_t index, void* address, uint64_t length,
                                 const IoBufferDescriptor* descriptor) {
  const auto timer = StartTimer("SetInferenceOutput", "Set Inference Output");
  const CallerMemory memory{
      false, static_cast<uint32_t>(index), address, address ? length : 0, descriptor, true};
  Frame* frame = EnsureFrame();
  const auto* entries = frame ? FindEntries(*frame->graph, false, memory.index) : nullptr;
  if (!entries) return false;
  for (const dla::IOEntry& entry : *entries) {
    if (entry.IsUnread()) continue;
    const std::optional<IOBinding> output = Bind(*frame->graph, entry, memory);
    if (!output) return false;
    frame->outputs.push_back(*output);
  }
  return true;
}

bool Runtime::ReadsInput(uint64_t index) const {
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), true, index) : nullptr;
  return entries && !std::ranges::all_of(*entries, &dla::IOEntry::IsUnread);
}

bool Runtime::WorksInPlace(bool isInput, uint64_t index, uint64_t length) const {
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), isInput, index) : nullptr;
  const CallerMemory memory{isInput, static_cast<uint32_t>(index), nullptr, length, nullptr, true};
  return entries && std::ranges::all_of(*entries, [&](const dla::IOEntry& entry) {
           return entry.IsUnread() || MayLend(graphs_.front(), entry, memory);
         });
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

bool Runtime::SetInferenceInputShape(uint64_t index, const qir::Dimensions& dims) {
  const auto timer = StartTimer("SetInferenceInputShape", "Set Inference Input Shape");
  const Frame* frame = EnsureFrame();
  const auto* entries = frame ? FindEntries(*frame->graph, true, index) : nullptr;
  return entries && std::ranges::all_of(*entries, [&](const dla::IOEntry& entry) {
           if (entry.IsUnread()) return true;
           const auto [result, device] = frame->graph->results[entry.mCompiledResultIdx];
           // Nobody fits a result to a shape that it doesn't leave open.
           if (!result->mMemoryMap.GetObject(entry.mId).objGraphDimensions.IsDynamic()) {
             LogError("Input #{} of the network has a fixed shape", index);
             return false;
           }
           return device->SetObjectRuntimeDims(*result, entry.mId, dims);
         });
}

const qir::Dimensions* Runtime::GetInferenceOutputShape(uint64_t index) {
  const auto* entries = prepared_ ? FindEntries(graphs_.front(), false, index) : nullptr;
  if (!entries || entries->empty() || entries->front().IsUnread()) return nullptr;
  const dla::IOEntry& entry = entries->front();
  const auto [result, device] = graphs_.front().results[entry.mCompiledResultIdx];
  return &device->GetObjectRuntimeDims(*result, entry.mId);
}

}  // namespace quiren
