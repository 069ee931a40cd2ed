#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"

#include <algorithm>
#include <ranges>

#include "common/Log.h"
#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using dla::CompiledResult;

// Connects the memory of several compiled results, so that they can run as one. Together they are
// called the folded result, and each of them is a member of the folded result.
class SegmentFolder {
 public:
  SegmentFolder(Runtime& runtime, const ResultSegment& segment, const SegmentAnalysis& analysis,
                KolvexCompiledResult& folded)
      : runtime_(runtime), segment_(segment), analysis_(analysis), folded_(folded) {}

  // Allocates the buffers of all members, gives the folded result its inputs and outputs, and
  // connects members that pass tensors to each other. Returns false if that fails.
  bool Run() {
    for (const uint32_t position : segment_.results) {
      CompiledResult& member = analysis_.GetResult(position);
      if (!dynamic_cast<IonMemoryManager*>(&GetManager(member))) {
        LogError("Unsupported target kind {}", uint8_t{member.GetTargetKind()});
        return false;
      }
      if (member.HasDynamicShape()) folded_.mHeader |= CompiledResult::kDynamicShape;
      // Allocate the member's buffers that have no memory yet. The runtime won't do that later,
      // because the folded result replaces the member in the runtime's list of compiled results.
      for (dla::BufferRecord& buffer : member.mMemoryMap.mBufferMap) {
        if (!AllocateFrom(GetManager(member), buffer, &member)) return false;
      }
    }

    folded_.mIOOpndToTensorMap = MergeOperands(analysis_, segment_.results);
    const auto& [inputs, outputs] = folded_.mIOOpndToTensorMap;
    if (!ExposeObjects(inputs) || !ExposeObjects(outputs)) return false;
    std::ranges::sort(folded_.mMemoryMap.mObjectMap, {}, &dla::MemoryObject::objId);

    return std::ranges::all_of(segment_.results,
                               [this](uint32_t position) { return ConnectInputs(position); });
  }

 private:
  MemoryManager& GetManager(const CompiledResult& result) const {
    return runtime_.GetDevice(result.GetTargetKind()).GetMemoryManager();
  }

  // Adds the inputs or outputs of the folded result to its memory map, where the runtime looks for
  // them. They stay in the buffers of the members.
  bool ExposeObjects(const dla::IOOpndMap& operands) {
    for (const auto& [link, entries] : operands) {
      for (const dla::IOEntry& entry : entries) {
        if (!entry.IsUnread() &&
            !ExposeObject(analysis_.GetResult(entry.mCompiledResultIdx), entry.mId)) {
          return false;
        }
      }
    }
    return true;
  }

  // Adds the memory object `id` of a member, and the buffer that it lies in, to the folded result.
  bool ExposeObject(CompiledResult& member, uint64_t id) {
    const auto [known, isNew] = folded_.memberOfObject.try_emplace(id, &member);
    if (!isNew) {
      if (known->second == &member) return true;  // it is already there
      LogError("Object {} is an input or output of two results that run as one", id);
      return false;
    }
    dla::MemoryObject object = member.mMemoryMap.GetObject(id);
    const auto [buffer, isNewBuffer] = exposedBuffers_.try_emplace(
        {&member, object.bufferIdx}, folded_.mMemoryMap.mBufferMap.size());
    // Several objects can lie in one buffer, which is added only once.
    if (isNewBuffer) ExposeBuffer(member, member.mMemoryMap.mBufferMap[object.bufferIdx]);
    object.bufferIdx = buffer->second;
    folded_.mMemoryMap.mObjectMap.push_back(std::move(object));
    return true;
  }

  // Adds a buffer of a member to the folded result, where all buffers have handles of the
  // KolvexEngine. So a buffer from another memory manager, such as the VPU's, gets a new handle.
  void ExposeBuffer(const CompiledResult& member, dla::BufferRecord record) {
    MemoryManager& manager = GetManager(member);
    if (&manager != &folded_.engine) {
      record.handle =
          folded_.engine.AddForeignBuffer(dynamic_cast<IonMemoryManager&>(manager), record.handle);
    }
    record.id = folded_.mMemoryMap.mBufferMap.size();
    folded_.mMemoryMap.mBufferMap.push_back(std::move(record));
  }

  // Makes a member, the compiled result at `position`, read its inputs from the memory where other
  // members write them. Returns false if the member can't use that memory.
  //
  // Inputs with dynamic dimensions can't be connected yet. ShareDynamicTensors does that in each
  // inference, for all inputs that this function adds to `dynamicInputs`. Inputs that are written
  // by compiled results outside the segment are added to `externalInputs`.
  bool ConnectInputs(uint32_t position) {
    CompiledResult& member = analysis_.GetResult(position);
    auto& dynamicInputs = folded_.dynamicInputs.emplace_back();
    for (const auto& [link, entries] : member.mIOOpndToTensorMap.mInputMap) {
      const auto producer = analysis_.GetLinks().producers.find(link);
      if (producer == analysis_.GetLinks().producers.end()) continue;
      const uint32_t writerPosition = producer->second->mCompiledResultIdx;
      CompiledResult& writer = analysis_.GetResult(writerPosition);
      const bool isInside = std::ranges::count(segment_.results, writerPosition) != 0;

      for (const dla::IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        if (!isInside) {
          folded_.externalInputs.push_back({&member, entry.mId});
          // `member` can only use the memory of `writer` if Kolvex runs both of them.
          if (!IsMicroPSupported(writer)) continue;
        }

        // The buffer of a tensor with dynamic dimensions can move in each inference, so its memory
        // is shared anew each time.
        const TensorRef written{GetManager(writer), writer, producer->second->mId};
        const TensorRef read{GetManager(member), member, entry.mId};
        if (IsTransitDynamic(written, read)) {
          dynamicInputs.push_back({isInside, written, read});
        } else if (isInside && !ShareMemory(written, read)) {
          LogError("Object {} is not where result #{} reads it", written.id, position);
          return false;
        }
      }
    }
    return true;
  }

  Runtime& runtime_;
  const ResultSegment& segment_;
  const SegmentAnalysis& analysis_;
  KolvexCompiledResult& folded_;
  // The members' buffers that ExposeBuffer has added to `folded_`. The key is the member and
  // the buffer's position in the member. The value is the buffer's position in `folded_`.
  std::map<std::pair<const CompiledResult*, uint64_t>, uint64_t> exposedBuffers_;
};

}  // namespace

// Frees all buffers of this result and of its members that a KolvexEngine manages. The engine would
// otherwise keep them until the runtime itself is destroyed, although the network is gone.
KolvexCompiledResult::~KolvexCompiledResult() {
  command.reset();  // it refers to the buffers
  const auto releaseBuffers = [](const dla::CompiledResult& result, KolvexEngine& owner) {
    for (const dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
      const bool hasMemory = buffer.mapped;
      if (hasMemory) owner.Release(buffer.handle);
    }
  };
  for (const Member& member : members) {
    auto* owner = dynamic_cast<KolvexEngine*>(&member.device->GetMemoryManager());
    if (owner) releaseBuffers(*member.result, *owner);
  }
  releaseBuffers(*this, engine);
}

// One compiled result writes the tensor `input`, and another one reads it. Makes the writer's
// buffer large enough for the reader, which can need more padding, so that both results can use the
// same memory. Returns false if that fails. If `input.isInside` is false, an earlier driver command
// has already run the writer. Then this function does nothing, because a buffer that grows loses
// its contents.
static bool EnlargeWrittenBuffer(const KolvexCompiledResult::TransitLink& input) {
  dla::BufferRecord& written = input.written.GetBuffer();
  // The reader's buffer can be larger than this inference needs. If an earlier inference failed
  // because its batch was too large, there may be no memory for a second buffer of that size.
  const uint64_t neededSize = input.read.GetObject().objSize;
  if (!input.isInside || neededSize <= written.targetSize) return true;
  if (!input.written.manager.ReallocateBuffer(written.handle, neededSize)) return false;
  written.targetSize = neededSize;
  return true;
}

// Each tensor in `dynamicInputs` is written by one compiled result and read by another one. Makes
// the reader use the writer's memory for the tensor. This is necessary in each inference, because a
// buffer that grows moves to another address. Returns false if that fails.
bool KolvexCompiledResult::ShareDynamicTensors() {
  const auto allInputs = std::views::join(dynamicInputs);  // as one list
  // First enlarge all buffers that are too small. A buffer that grows moves to another address, so
  // its memory can be shared only afterwards.
  for (const TransitLink& input : allInputs) {
    if (!EnlargeWrittenBuffer(input)) return false;
  }
  for (const TransitLink& input : allInputs) {
    if (!ShareMemory(input.written, input.read)) {
      LogError("Object {} can't be handed on", input.written.id);
      return false;
    }
  }
  return true;
}

void KolvexCompiledResult::CopySizesFromMembers() {
  for (dla::MemoryObject& object : mMemoryMap.mObjectMap) {
    const dla::MemoryMap& map = GetMember(object.objId).mMemoryMap;
    const dla::MemoryObject& original = map.GetObject(object.objId);
    object.objSize = original.objSize;
    object.objRuntimeDimensions = original.objRuntimeDimensions;
    mMemoryMap.mBufferMap[object.bufferIdx].targetSize =
        map.mBufferMap[original.bufferIdx].targetSize;
  }
}

// Moves the compiled results of `segment` out of `results` into `folded`, which replaces them in
// the network. Returns false if that fails, for example because they can't share memory.
bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded) {
  for (const uint32_t position : segment.results) {
    std::unique_ptr<CompiledResult>& result = results[position];
    Device& device = runtime.GetDevice(result->GetTargetKind());
    folded.members.push_back({std::move(result), &device});
  }
  return SegmentFolder(runtime, segment, analysis, folded).Run();
}

// Returns how many bytes of L1, the memory on the chip, a compiled result uses, and the number of
// its context. Results see the same contents in L1 only if they have the same context.
KolvexCommand::L1Use GetL1Use(const dla::CompiledResult& member, uint64_t contextIndex) {
  constexpr uint64_t kSharedContext = 1, kFirstOwnContext = 2;
  KolvexCommand::L1Use use = {0, kFirstOwnContext + contextIndex};
  for (const dla::BufferRecord& buffer : member.mMemoryMap.mBufferMap) {
    if (buffer.memoryAffinity == dla::MemoryAffinity::kL1) use.size += buffer.targetSize;
    if (buffer.IsSharedOnChip()) use.context = kSharedContext;
  }
  return use;
}

}  // namespace quiren::platforms::kolvex::V2_0
