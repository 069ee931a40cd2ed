#include "qir/serialization/CompiledNetworkCheck.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace quiren::dla {
namespace {

// Whether the sizes of all buffers add up to less than 2^63 bytes. Memory managers round the sizes
// up and add them, which must not overflow.
bool CheckSizes(const std::vector<BufferRecord>& buffers) {
  uint64_t total = 0;
  for (const BufferRecord& buffer : buffers) total = llvm::SaturatingAdd(total, buffer.targetSize);
  return std::in_range<int64_t>(total);
}

// `isAlone`: there is no other object in the buffer.
bool CheckObject(const MemoryObject& object, const MemoryMap& map, bool isAlone) {
  if (GetBaseTypeName(object.objDataType).empty()) return false;
  if (GetBaseTypeName(object.objRawDataType).empty()) return false;
  const BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
  const bool isDynamic = object.objGraphDimensions.IsDynamic();
  const bool isOperand =
      buffer.bufferType == BufferType::kInput || buffer.bufferType == BufferType::kOutput;

  // Some objects must have a buffer of their own: those with unknown extents, because the runtime
  // enlarges the buffer in an inference, and inputs and outputs, because the runtime can put the
  // caller's memory in place of the buffer.
  if ((isDynamic || isOperand) && !(isAlone && object.offsetInBuffer == 0)) return false;
  if (isDynamic) return !buffer.HoldsStaticData();

  // The record of a buffer on the chip doesn't tell how much memory there is.
  return buffer.memoryAffinity != MemoryAffinity::kDram || map.HasRoom(object, object.objSize);
}

// Checks objects and buffers, and sorts the objects.
bool CheckMemoryMap(MemoryMap& map) {
  auto& objects = map.mObjectMap;
  if (!std::ranges::is_sorted(objects, {}, &MemoryObject::objId)) {
    std::ranges::stable_sort(objects, {}, &MemoryObject::objId);
  }
  if (std::ranges::adjacent_find(objects, {}, &MemoryObject::objId) != objects.end()) return false;

  std::vector<uint32_t> objectsInBuffer(map.mBufferMap.size());
  for (const MemoryObject& object : objects) {
    if (object.bufferIdx >= objectsInBuffer.size()) return false;
    ++objectsInBuffer[object.bufferIdx];
  }
  return CheckSizes(map.mBufferMap) && std::ranges::all_of(objects, [&](const auto& object) {
           return CheckObject(object, map, objectsInBuffer[object.bufferIdx] == 1);
         });
}

// Whether the binding changes only words within the code, and shifts by less than a word.
bool CheckBinding(const Binding& binding, const MemoryMap& map, uint64_t codeSize) {
  const BindingAttrs attrs = binding.mAttrs;
  return attrs.SizeCode() <= Binding::k64Bits && binding.End() <= codeSize &&
         map.FindObject(binding.mObjId) && attrs.Shift() < 64 && attrs.SourceLowBit() < 64 &&
         attrs.SourceWidth() <= 64 && attrs.TargetLowBit() < 64 && attrs.TargetWidth() <= 64;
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

// Whether the object exists and isn't code, which the caller or another result could overwrite.
bool IsData(uint64_t id, const MemoryMap& map) {
  return map.FindObject(id) && map.GetBufferOfObject(id).bufferType != BufferType::kCode;
}

// Checks the inputs or outputs of the result with this position in its graph.
bool CheckOperands(const IOOpndMap& operands, const MemoryMap& map, uint32_t position) {
  return std::ranges::all_of(operands, [&](const auto& operand) {
    return std::ranges::all_of(operand.second, [&](const IOEntry& entry) {
      return entry.mCompiledResultIdx == position && (entry.IsUnread() || IsData(entry.mId, map));
    });
  });
}

// Checks the inputs or outputs of a whole graph.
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

// Whether a tensor can pass between two results by way of this object. The object must have a
// buffer of `type`, input or output, which the runtime can copy. Or it lies in the on-chip memory
// that all results share.
bool CanBePassedOn(uint64_t id, BufferType type, const MemoryMap& map) {
  const BufferRecord& buffer = map.GetBufferOfObject(id);
  return buffer.bufferType == type || buffer.IsSharedOnChip();
}

// Checks the tensors that pass from one result to others. Each must be written by exactly one
// result, and before another reads it. The reader may work in the buffer in which the writer has
// put the tensor. So both must agree whether the extents are unknown, and the reader can't receive
// two tensors in one object.
bool CheckTransitLinks(const CompiledGraph& graph) {
  // The links that have been written so far. The value tells whether the extents are unknown.
  std::map<uint64_t, bool> written;
  // The objects that have been read, each behind the position of its result.
  std::set<std::pair<uint32_t, uint64_t>> read;
  for (const auto& result : graph.mCompiledResults) {
    const MemoryMap& map = result->mMemoryMap;
    const auto isDynamic = [&map](const IOEntry& entry) {
      return map.GetObject(entry.mId).objGraphDimensions.IsDynamic();
    };
    for (const auto& [link, entries] : result->mIOOpndToTensorMap.mInputMap) {
      if (!IsTransitLink(link)) continue;
      for (const IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        const auto writer = written.find(link);
        if (writer == written.end() || writer->second != isDynamic(entry) ||
            !CanBePassedOn(entry.mId, BufferType::kInput, map) ||
            !read.emplace(entry.mCompiledResultIdx, entry.mId).second) {
          return false;
        }
      }
    }
    for (const auto& [link, entries] : result->mIOOpndToTensorMap.mOutputMap) {
      if (!IsTransitLink(link) || entries.empty()) continue;
      const IOEntry& entry = entries.front();
      if (entry.IsUnread() || !CanBePassedOn(entry.mId, BufferType::kOutput, map) ||
          !written.emplace(link, isDynamic(entry)).second) {
        return false;
      }
    }
  }

  // An object that is read from another result can't be an input or output of the network as well.
  // The runtime would copy as much as the reader's buffer holds, while the tensor may lie in the
  // writer's buffer, which can be smaller.
  for (const IOMapData* operands : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (const std::vector<IOEntry>& entries : operands->mData) {
      for (const IOEntry& entry : entries) {
        if (read.contains({entry.mCompiledResultIdx, entry.mId})) return false;
      }
    }
  }
  return true;
}

// Whether a result with unknown extents has the flag for that. Without it, the runtime wouldn't
// enlarge the buffers to the extents of an inference.
bool HasDynamicShapeFlagIfNeeded(const CompiledResult& result) {
  return result.HasDynamicShape() ||
         std::ranges::none_of(result.mMemoryMap.mObjectMap, [](const MemoryObject& object) {
           return object.objGraphDimensions.IsDynamic();
         });
}

bool CheckGraph(CompiledGraph& graph) {
  for (uint32_t i = 0; i < graph.mCompiledResults.size(); ++i) {
    CompiledResult& result = *graph.mCompiledResults[i];
    const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
    if (!CheckMemoryMap(result.mMemoryMap) || !HasDynamicShapeFlagIfNeeded(result) ||
        !CheckCode(result) || !CheckStaticData(result) ||
        !CheckOperands(inputs, result.mMemoryMap, i) ||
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
