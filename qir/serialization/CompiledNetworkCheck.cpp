#include "qir/serialization/CompiledNetworkCheck.h"

#include <algorithm>

namespace quiren::dla {
namespace {

bool CheckMemoryMap(MemoryMap& map) {
  auto& objects = map.mObjectMap;
  if (!std::ranges::is_sorted(objects, {}, &MemoryObject::objId)) {
    std::ranges::stable_sort(objects, {}, &MemoryObject::objId);
  }
  if (std::ranges::adjacent_find(objects, {}, &MemoryObject::objId) != objects.end()) return false;
  return std::ranges::all_of(objects, [&map](const MemoryObject& object) {
    if (object.bufferIdx >= map.mBufferMap.size()) return false;
    if (GetBaseTypeName(object.objDataType).empty()) return false;
    if (GetBaseTypeName(object.objRawDataType).empty()) return false;
    // In on-chip memory the buffer record doesn't tell how much there is.
    return map.mBufferMap[object.bufferIdx].memoryAffinity != MemoryAffinity::kDram ||
           object.objGraphDimensions.IsDynamic() || map.HasRoom(object, object.objSize);
  });
}

bool CheckBinding(const Binding& binding, const MemoryMap& map, uint64_t codeSize) {
  const BindingAttrs attrs = binding.mAttrs;
  return attrs.SizeCode() <= 3 && binding.End() <= codeSize && map.FindObject(binding.mObjId) &&
         attrs.Shift() < 64 && attrs.SourceLowBit() < 64 && attrs.SourceWidth() <= 64 &&
         attrs.TargetLowBit() < 64 && attrs.TargetWidth() <= 64;
}

bool CheckCode(const CompiledResult& result) {
  const MemoryMap& map = result.mMemoryMap;
  return !result.mCodeInfoTable.empty() &&
         std::ranges::all_of(result.mCodeInfoTable, [&map](const CodeInfo& code) {
           if (!map.FindObject(code.mCodeObjId)) return false;
           const BufferRecord& buffer = map.GetBufferOfObject(code.mCodeObjId);
           return buffer.bufferType == BufferType::kCode &&
                  std::ranges::all_of(code.mBindings.mBindings, [&](const Binding& binding) {
                    return CheckBinding(binding, map, buffer.targetSize);
                  });
         });
}

bool CheckStaticData(const CompiledResult& result) {
  const MemoryMap& map = result.mMemoryMap;
  return std::ranges::all_of(result.mStaticData, [&map](const auto& entry) {
    const auto& [id, data] = entry;
    if (!map.FindObject(id)) return false;
    const BufferRecord& buffer = map.GetBufferOfObject(id);
    return buffer.HoldsStaticData() && data.size() <= buffer.targetSize;
  });
}

// Whether there is such an object, and nothing written to it changes code.
bool IsData(uint64_t id, const MemoryMap& map) {
  return map.FindObject(id) && map.GetBufferOfObject(id).bufferType != BufferType::kCode;
}

bool CheckOperands(const IOOpndMap& operands, const MemoryMap& map, uint32_t position) {
  return std::ranges::all_of(operands, [&](const auto& operand) {
    return std::ranges::all_of(operand.second, [&](const IOEntry& entry) {
      return entry.mCompiledResultIdx == position && (entry.IsUnread() || IsData(entry.mId, map));
    });
  });
}

bool CheckGraphOperands(const IOMapData& operands, const CompiledGraph& graph) {
  const auto& results = graph.mCompiledResults;
  return std::ranges::all_of(operands.mData, [&results](const std::vector<IOEntry>& entries) {
    return std::ranges::all_of(entries, [&results](const IOEntry& entry) {
      const uint32_t position = entry.mCompiledResultIdx;
      if (entry.IsUnread()) return position == IOEntry::kNoResult;
      return position < results.size() && IsData(entry.mId, results[position]->mMemoryMap);
    });
  });
}

// What one result reads from another must have been written when its turn comes.
bool CheckTransitLinks(const CompiledGraph& graph) {
  const TransitMap transit = BuildTransitMap(graph.mCompiledResults);
  return std::ranges::all_of(transit.consumers, [&transit](const auto& link) {
    const auto producer = transit.producers.find(link.first);
    return std::ranges::all_of(link.second, [&](const IOEntry* consumer) {
      return consumer->IsUnread() ||
             (producer != transit.producers.end() && !producer->second->IsUnread() &&
              producer->second->mCompiledResultIdx < consumer->mCompiledResultIdx);
    });
  });
}

// Without the flag nobody would make room for the shape that an inference brings.
bool TellsOpenShapes(const CompiledResult& result) {
  return result.HasDynamicShape() ||
         std::ranges::none_of(result.mMemoryMap.mObjectMap, [](const MemoryObject& object) {
           return object.objGraphDimensions.IsDynamic();
         });
}

bool CheckGraph(CompiledGraph& graph) {
  for (uint32_t i = 0; i < graph.mCompiledResults.size(); ++i) {
    CompiledResult& result = *graph.mCompiledResults[i];
    const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
    if (!CheckMemoryMap(result.mMemoryMap) || !TellsOpenShapes(result) || !CheckCode(result) ||
        !CheckStaticData(result) || !CheckOperands(inputs, result.mMemoryMap, i) ||
        !CheckOperands(outputs, result.mMemoryMap, i)) {
      return false;
    }
  }
  return CheckGraphOperands(graph.mIOMap.mInputMap, graph) &&
         CheckGraphOperands(graph.mIOMap.mOutputMap, graph) && CheckTransitLinks(graph);
}

}  // namespace

bool CheckLoadedNetwork(CompiledNetwork& network) {
  return std::ranges::all_of(network.mGraphs, [](const auto& graph) { return CheckGraph(*graph); });
}

}  // namespace quiren::dla
