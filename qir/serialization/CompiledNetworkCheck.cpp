#include "qir/serialization/CompiledNetworkCheck.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace quiren::dla {
namespace {

// Memory managers round the sizes up and add them.
bool CheckSizes(const std::vector<BufferRecord>& buffers) {
  uint64_t total = 0;
  for (const BufferRecord& buffer : buffers) total = llvm::SaturatingAdd(total, buffer.targetSize);
  return std::in_range<int64_t>(total);
}

bool CheckObject(const MemoryObject& object, const MemoryMap& map, bool isAlone) {
  if (GetBaseTypeName(object.objDataType).empty()) return false;
  if (GetBaseTypeName(object.objRawDataType).empty()) return false;
  const BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
  const bool isOpen = object.objGraphDimensions.IsDynamic();
  const bool isOperand =
      buffer.bufferType == BufferType::kInput || buffer.bufferType == BufferType::kOutput;
  // A buffer grows with an open shape, and other memory takes the place of an input's or output's:
  // nothing else may lie there.
  if ((isOpen || isOperand) && !(isAlone && object.offsetInBuffer == 0)) return false;
  if (isOpen) return !buffer.HoldsStaticData();
  // In on-chip memory the buffer record doesn't tell how much there is.
  return buffer.memoryAffinity != MemoryAffinity::kDram || map.HasRoom(object, object.objSize);
}

bool CheckMemoryMap(MemoryMap& map) {
  auto& objects = map.mObjectMap;
  if (!std::ranges::is_sorted(objects, {}, &MemoryObject::objId)) {
    std::ranges::stable_sort(objects, {}, &MemoryObject::objId);
  }
  if (std::ranges::adjacent_find(objects, {}, &MemoryObject::objId) != objects.end()) return false;
  std::vector<uint32_t> counts(map.mBufferMap.size());  // of the objects in each buffer
  for (const MemoryObject& object : objects) {
    if (object.bufferIdx >= counts.size()) return false;
    ++counts[object.bufferIdx];
  }
  return CheckSizes(map.mBufferMap) && std::ranges::all_of(objects, [&](const auto& object) {
           return CheckObject(object, map, counts[object.bufferIdx] == 1);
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

// Whether devices can bring the object from one result to another: it has a buffer for that, or its
// place on the chip is the same for all.
bool CanBeHandedOn(uint64_t id, BufferType type, const MemoryMap& map) {
  const BufferRecord& buffer = map.GetBufferOfObject(id);
  return buffer.bufferType == type || buffer.IsSharedOnChip();
}

// What one result reads from another must have been written when its turn comes, by that one alone.
// It can be read where it was written: the shapes of both are open or neither's is, and nobody else
// writes there.
bool CheckTransitLinks(const CompiledGraph& graph) {
  std::map<uint64_t, bool> written;              // by link, whether the shape is open
  std::set<std::pair<uint32_t, uint64_t>> read;  // by result and object
  for (const auto& result : graph.mCompiledResults) {
    const MemoryMap& map = result->mMemoryMap;
    const auto isOpen = [&map](const IOEntry& entry) {
      return map.GetObject(entry.mId).objGraphDimensions.IsDynamic();
    };
    for (const auto& [link, entries] : result->mIOOpndToTensorMap.mInputMap) {
      if (!IsTransitLink(link)) continue;
      for (const IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        const auto writer = written.find(link);
        if (writer == written.end() || writer->second != isOpen(entry) ||
            !CanBeHandedOn(entry.mId, BufferType::kInput, map) ||
            !read.emplace(entry.mCompiledResultIdx, entry.mId).second) {
          return false;
        }
      }
    }
    for (const auto& [link, entries] : result->mIOOpndToTensorMap.mOutputMap) {
      if (!IsTransitLink(link) || entries.empty()) continue;
      const IOEntry& entry = entries.front();
      if (entry.IsUnread() || !CanBeHandedOn(entry.mId, BufferType::kOutput, map) ||
          !written.emplace(link, isOpen(entry)).second) {
        return false;
      }
    }
  }
  // A caller would copy as much as the reader's own buffer holds. The writer's may be smaller.
  for (const IOMapData* operands : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (const std::vector<IOEntry>& entries : operands->mData) {
      for (const IOEntry& entry : entries) {
        if (read.contains({entry.mCompiledResultIdx, entry.mId})) return false;
      }
    }
  }
  return true;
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
