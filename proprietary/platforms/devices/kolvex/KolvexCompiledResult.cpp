#include "proprietary/platforms/devices/kolvex/KolvexCompiledResult.h"

#include <algorithm>

#include "common/Log.h"
#include "proprietary/platforms/devices/kolvex/KolvexTransitHandler.h"
#include "proprietary/platforms/devices/kolvex/MicroPSupport.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"
#include "runtime/Runtime.h"

namespace quiren::platforms::kolvex::V2_0 {
namespace {

using dla::CompiledResult;

// The work of FoldSegment.
class SegmentFolder {
 public:
  SegmentFolder(Runtime& runtime, const ResultSegment& segment, const SegmentAnalysis& analysis,
                KolvexCompiledResult& folded)
      : runtime_(runtime), segment_(segment), analysis_(analysis), folded_(folded) {}

  bool Run() {
    for (const uint32_t position : segment_.results) {
      CompiledResult& member = analysis_.GetResult(position);
      if (!dynamic_cast<IonMemoryManager*>(&GetManager(member))) {
        LogError("Unsupported target kind {}", uint8_t{member.GetTargetKind()});
        return false;
      }
      if (member.HasDynamicShape()) folded_.mHeader |= CompiledResult::kDynamicShape;
      // From now on the runtime only knows the folded result, so buffers that the member still
      // lacks have to be allocated here.
      for (dla::BufferRecord& buffer : member.mMemoryMap.mBufferMap) {
        if (!AllocateFrom(GetManager(member), buffer, &member)) return false;
      }
    }

    folded_.mIOOpndToTensorMap = MergeOperands(analysis_, segment_.results);
    const auto& [inputs, outputs] = folded_.mIOOpndToTensorMap;
    if (!ExposeObjects(inputs) || !ExposeObjects(outputs)) return false;
    std::ranges::sort(folded_.mMemoryMap.mObjectMap, {}, &dla::MemoryObject::objId);

    return std::ranges::all_of(segment_.results,
                               [this](uint32_t position) { return LinkInputs(position); });
  }

 private:
  MemoryManager& GetManager(const CompiledResult& result) const {
    return runtime_.GetDevice(result.GetTargetKind()).GetMemoryManager();
  }

  // Adds the inputs or outputs of the folded result to its memory map. They stay in the members'
  // buffers, which the map names by handles of the engine.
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

  bool ExposeObject(CompiledResult& member, uint64_t id) {
    const auto [known, isNew] = folded_.memberOfObject.try_emplace(id, &member);
    if (!isNew) {
      if (known->second == &member) return true;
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

  void ExposeBuffer(const CompiledResult& member, dla::BufferRecord record) {
    MemoryManager& manager = GetManager(member);
    if (&manager != &folded_.engine) {
      record.handle =
          folded_.engine.AddForeignBuffer(dynamic_cast<IonMemoryManager&>(manager), record.handle);
    }
    record.id = folded_.mMemoryMap.mBufferMap.size();
    folded_.mMemoryMap.mBufferMap.push_back(std::move(record));
  }

  // Makes a member read the tensors of other results where these write them. Nothing would copy a
  // tensor from one member to another. One from outside is copied unless it can be shared.
  bool LinkInputs(uint32_t position) {
    CompiledResult& member = analysis_.GetResult(position);
    for (const auto& [link, entries] : member.mIOOpndToTensorMap.mInputMap) {
      const auto producer = analysis_.GetLinks().producers.find(link);
      if (producer == analysis_.GetLinks().producers.end()) continue;
      const uint32_t writerPosition = producer->second->mCompiledResultIdx;
      const uint64_t written = producer->second->mId;
      CompiledResult& writer = analysis_.GetResult(writerPosition);
      const bool isInside = std::ranges::count(segment_.results, writerPosition) != 0;

      for (const dla::IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        if (!isInside) folded_.externalInputs.push_back({&member, entry.mId});
        if (!isInside && !IsMicroPSupported(writer)) continue;
        if (IsTransitDynamic(writer, written, member, entry.mId)) {
          folded_.transitLinks.push_back({isInside, &writer, written, &GetManager(writer), &member,
                                          entry.mId, &GetManager(member)});
        } else if (isInside && !ShareObject(GetManager(writer), writer, written, GetManager(member),
                                            member, entry.mId)) {
          LogError("Object {} is not where result #{} reads it", written, position);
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
  // From a member and the position of one of its buffers to the buffer's position in `folded_`.
  std::map<std::pair<const CompiledResult*, uint64_t>, uint64_t> exposedBuffers_;
};

}  // namespace

KolvexCompiledResult::~KolvexCompiledResult() {
  command.reset();  // it refers to the buffers
  const auto release = [](const dla::CompiledResult& result, KolvexEngine& owner) {
    for (const dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
      if (buffer.mapped) owner.Release(buffer.handle);
    }
  };
  for (const Member& member : members) {
    auto* owner = dynamic_cast<KolvexEngine*>(&member.device->GetMemoryManager());
    if (owner) release(*member.result, *owner);
  }
  release(*this, engine);
}

bool KolvexCompiledResult::JoinBuffers() {
  // A reader may need a larger buffer than its writer, since it can want more padding. A buffer
  // moves when it grows, so this has to come before any reader gets its address. A buffer from
  // outside can't grow, since that would lose what is in it.
  for (const TransitLink& link : transitLinks) {
    dla::BufferRecord& written = link.writer->mMemoryMap.GetBufferOfObject(link.writtenId);
    const uint64_t size = link.reader->mMemoryMap.GetBufferOfObject(link.readId).targetSize;
    if (!link.isInside || size <= written.targetSize) continue;
    if (!link.writerManager->ReallocateBuffer(written.handle, size)) return false;
    written.targetSize = size;
  }
  for (const TransitLink& link : transitLinks) {
    if (ShareObject(*link.writerManager, *link.writer, link.writtenId, *link.readerManager,
                    *link.reader, link.readId)) {
      continue;
    }
    LogError("Object {} can't be handed on", link.writtenId);
    return false;
  }
  return true;
}

void KolvexCompiledResult::UpdateRecords() {
  for (dla::MemoryObject& object : mMemoryMap.mObjectMap) {
    const dla::MemoryMap& map = GetMember(object.objId).mMemoryMap;
    const dla::MemoryObject& original = map.GetObject(object.objId);
    object.objSize = original.objSize;
    object.objRuntimeDimensions = original.objRuntimeDimensions;
    mMemoryMap.mBufferMap[object.bufferIdx].targetSize =
        map.mBufferMap[original.bufferIdx].targetSize;
  }
}

bool FoldSegment(Runtime& runtime, SegmentAnalysis::Results& results, const ResultSegment& segment,
                 const SegmentAnalysis& analysis, KolvexCompiledResult& folded) {
  for (const uint32_t position : segment.results) {
    std::unique_ptr<CompiledResult>& result = results[position];
    Device& device = runtime.GetDevice(result->GetTargetKind());
    folded.members.push_back({std::move(result), &device});
  }
  return SegmentFolder(runtime, segment, analysis, folded).Run();
}

KolvexCommand::VlmUse GetVlmUse(const dla::CompiledResult& member, uint64_t contextIndex) {
  constexpr uint64_t kSharedContext = 1, kFirstOwnContext = 2;
  KolvexCommand::VlmUse use = {0, kFirstOwnContext + contextIndex};
  for (const dla::BufferRecord& buffer : member.mMemoryMap.mBufferMap) {
    if (buffer.memoryAffinity == dla::MemoryAffinity::kL1) use.size += buffer.targetSize;
    if (buffer.IsSharedOnChip()) use.context = kSharedContext;
  }
  return use;
}

}  // namespace quiren::platforms::kolvex::V2_0
