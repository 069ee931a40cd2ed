#include "qir/serialization/CompiledNetworkCheck.h"

#include <llvm/ADT/SmallVector.h>
#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <map>
#include <set>
#include <utility>

namespace quiren::dla {
namespace {

// Returns true if the sizes of all buffers add up to less than 2^63 bytes. Memory managers round
// them up and add them, which mustn't overflow.
bool CheckSizes(const std::vector<BufferRecord>& buffers) {
  uint64_t total = 0;
  for (const BufferRecord& buffer : buffers) total = llvm::SaturatingAdd(total, buffer.targetSize);
  return std::in_range<int64_t>(total);
}

// Returns true if the object is valid: its types exist, it has a buffer of its own if it needs one,
// and it lies within its buffer, as far as that can be checked. `isAlone` tells whether it is the
// only object in the buffer.
bool CheckObject(const MemoryObject& object, const MemoryMap& map, bool isAlone) {
  if (GetBaseTypeName(object.objDataType).empty()) return false;
  if (GetBaseTypeName(object.objRawDataType).empty()) return false;
  const BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
  const bool isDynamic = object.objGraphDimensions.IsDynamic();
  const bool isOperand =
      buffer.bufferType == BufferType::kInput || buffer.bufferType == BufferType::kOutput;

  // Two sorts of objects must have a buffer of their own: objects with dynamic extents, because the
  // runtime can enlarge the buffer in an inference, and objects in a buffer for an input or output,
  // because the runtime can use the caller's memory as that buffer.
  const bool hasOwnBuffer = isAlone && object.offsetInBuffer == 0;
  if ((isDynamic || isOperand) && !hasOwnBuffer) return false;

  // An object with dynamic extents can't be a constant or code. Its size isn't known yet, so there
  // is nothing to compare with the size of the buffer.
  if (isDynamic) return !buffer.HoldsStaticData();

  // Only objects in DRAM are compared with the size of their buffer.
  return buffer.memoryAffinity != MemoryAffinity::kDram || map.HasRoom(object, object.objSize);
}

// Checks the buffers and objects of a compiled result. First sorts the objects by their ids, since
// MemoryMap finds them by binary search.
bool CheckMemoryMap(MemoryMap& map) {
  auto& objects = map.mObjectMap;
  if (!std::ranges::is_sorted(objects, {}, &MemoryObject::objId)) {
    std::ranges::stable_sort(objects, {}, &MemoryObject::objId);
  }
  if (std::ranges::adjacent_find(objects, {}, &MemoryObject::objId) != objects.end()) return false;

  // Count the objects in each buffer, since some objects, such as inputs, mustn't share theirs.
  std::vector<uint32_t> objectCounts(map.mBufferMap.size());
  for (const MemoryObject& object : objects) {
    if (object.bufferIdx >= objectCounts.size()) return false;
    ++objectCounts[object.bufferIdx];
  }

  if (!CheckSizes(map.mBufferMap)) return false;
  for (const MemoryObject& object : objects) {
    const bool isAlone = objectCounts[object.bufferIdx] == 1;
    if (!CheckObject(object, map, isAlone)) return false;
  }
  return true;
}

// Returns true if the binding can write the address of its object into the code: the object exists,
// the word to change lies within the code's buffer, and no shift is by 64 bits or more.
bool CheckBinding(const Binding& binding, const MemoryMap& map, uint64_t codeSize) {
  const BindingAttrs attrs = binding.mAttrs;
  return attrs.SizeCode() <= Binding::k64Bits && binding.End() <= codeSize &&
         map.FindObject(binding.mObjId) && attrs.Shift() < 64 && attrs.SourceLowBit() < 64 &&
         attrs.SourceWidth() <= 64 && attrs.TargetLowBit() < 64 && attrs.TargetWidth() <= 64;
}

// Returns true if there is code, if it lies in buffers for code, and if its bindings are valid. A
// binding is a place in the code into which the address of an object is written.
bool CheckCode(const CompiledResult& result) {
  const MemoryMap& map = result.mMemoryMap;
  if (result.mCodeInfoTable.empty()) return false;
  for (const CodeInfo& code : result.mCodeInfoTable) {
    if (!map.FindObject(code.mCodeObjId)) return false;
    const BufferRecord& buffer = map.GetBufferOfObject(code.mCodeObjId);
    if (buffer.bufferType != BufferType::kCode) return false;
    for (const Binding& binding : code.mBindings.mBindings) {
      if (!CheckBinding(binding, map, /*codeSize=*/buffer.targetSize)) return false;
    }
  }
  return true;
}

// Returns true if all constants and code fit into the buffers for them.
bool CheckStaticData(const CompiledResult& result) {
  const MemoryMap& map = result.mMemoryMap;
  return std::ranges::all_of(result.mStaticData, [&map](const auto& entry) {
    const auto& [id, data] = entry;
    if (!map.FindObject(id)) return false;
    const BufferRecord& buffer = map.GetBufferOfObject(id);
    return buffer.HoldsStaticData() && data.size() <= buffer.targetSize;
  });
}

// Returns true if the object exists and isn't code. Code mustn't be used as an input or output,
// because it could be overwritten.
bool IsData(uint64_t id, const MemoryMap& map) {
  return map.FindObject(id) && map.GetBufferOfObject(id).bufferType != BufferType::kCode;
}

// Returns true if the inputs, or the outputs, of a compiled result are valid. Each entry must name
// `position`, which is the result's position in its graph. Unless the entry is unread, it must also
// name a memory object that isn't code.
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

// Returns true if the memory object `id` can hold a tensor that one compiled result passes to
// another. Its buffer must be of the type `type`, kInput or kOutput, so that the runtime can copy
// the tensor. Or it must lie in the L1 memory that all compiled results share: if both results have
// the tensor there, no copy is needed.
bool IsCopyableOrShared(uint64_t id, BufferType type, const MemoryMap& map) {
  const BufferRecord& buffer = map.GetBufferOfObject(id);
  return buffer.bufferType == type || buffer.IsSharedOnChip();
}

// Memory objects of a graph. The first number of a pair is the position of a compiled result in the
// graph's list, and the second one is the id of an object in that result.
using ObjectSet = std::set<std::pair<uint32_t, uint64_t>>;

// Returns true if an input or output of the whole graph lies in one of these objects.
bool HasGraphOperandIn(const ObjectSet& objects, const CompiledGraph& graph) {
  const auto isInObjects = [&objects](const IOEntry& entry) {
    return objects.contains({entry.mCompiledResultIdx, entry.mId});
  };
  for (const IOMapData* operands : {&graph.mIOMap.mInputMap, &graph.mIOMap.mOutputMap}) {
    for (const std::vector<IOEntry>& entries : operands->mData) {
      if (std::ranges::any_of(entries, isInObjects)) return true;
    }
  }
  return false;
}

// A tensor that a compiled result passes to another one. Each of the two has the tensor in a memory
// object of its own.
struct PassedTensor {
  uint64_t link;    // identifies the tensor in all compiled results
  uint64_t object;  // the id of the memory object in one of them
};
using PassedTensors = llvm::SmallVector<PassedTensor, 8>;

// Returns the tensors that `result` reads from other compiled results.
PassedTensors GetReceivedTensors(const CompiledResult& result) {
  PassedTensors received;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    if (!IsTransitLink(link)) continue;  // an input of the whole graph
    for (const IOEntry& entry : entries) {
      if (!entry.IsUnread()) received.push_back({.link = link, .object = entry.mId});
    }
  }
  return received;
}

bool HasDynamicExtents(uint64_t object, const MemoryMap& map) {
  return map.GetObject(object).objGraphDimensions.IsDynamic();
}

// What later compiled results must know about a tensor that was written for them.
struct WrittenTensor {
  bool hasDynamicExtents;
};
using WrittenTensors = std::map<uint64_t, WrittenTensor>;  // by their links, see PassedTensor

// Returns true if `result` can read its tensors from the earlier compiled results. `written` has
// all tensors that these have written.
bool CheckReceivedTensors(const CompiledResult& result, const WrittenTensors& written) {
  const MemoryMap& map = result.mMemoryMap;
  for (const auto& [link, object] : GetReceivedTensors(result)) {
    const auto tensor = written.find(link);
    if (tensor == written.end()) return false;  // no earlier compiled result has written it

    // Both compiled results may use the same buffer for the tensor, so they must agree whether its
    // extents are dynamic.
    if (HasDynamicExtents(object, map) != tensor->second.hasDynamicExtents) return false;
    if (!IsCopyableOrShared(/*id=*/object, BufferType::kInput, map)) return false;
  }
  return true;
}

// Returns true if later compiled results can read the tensors that `result` writes for them. Adds
// these tensors to `written`.
bool CheckSentTensors(const CompiledResult& result, WrittenTensors& written) {
  const MemoryMap& map = result.mMemoryMap;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mOutputMap) {
    if (!IsTransitLink(link)) continue;  // an output of the whole graph
    if (entries.empty()) continue;

    // A compiled result writes a tensor only once, so the runtime uses only the first entry.
    const IOEntry& entry = entries.front();
    const bool hasObject = !entry.IsUnread();
    if (!hasObject) return false;
    if (!IsCopyableOrShared(/*id=*/entry.mId, BufferType::kOutput, map)) return false;

    // No earlier compiled result may have written the same tensor.
    const WrittenTensor tensor{.hasDynamicExtents = HasDynamicExtents(entry.mId, map)};
    const bool isNew = written.emplace(link, tensor).second;
    if (!isNew) return false;
  }
  return true;
}

// Returns true if each compiled result has a separate memory object for each tensor that it reads
// from another one, and if no input or output of the whole graph lies in such an object.
bool HaveReceivedTensorsOwnObjects(const CompiledGraph& graph) {
  ObjectSet objects;
  for (uint32_t position = 0; position < graph.mCompiledResults.size(); ++position) {
    for (const PassedTensor& tensor : GetReceivedTensors(*graph.mCompiledResults[position])) {
      const bool isNew = objects.emplace(position, tensor.object).second;
      if (!isNew) return false;
    }
  }

  // `objects` now has the memory objects of all tensors that a compiled result reads from another
  // one. No input or output of the whole graph may lie in these objects. To avoid a copy, the
  // runtime may let the reading compiled result use the writing one's buffer for the tensor. This
  // buffer may be too small for an input or output of the graph.
  return !HasGraphOperandIn(objects, graph);
}

// Checks the tensors that compiled results pass to each other. Each tensor must be written by
// exactly one compiled result, which must run before those that read the tensor.
bool CheckPassedTensors(const CompiledGraph& graph) {
  WrittenTensors written;  // by the compiled results so far
  for (const auto& result : graph.mCompiledResults) {
    if (!CheckReceivedTensors(*result, written)) return false;
    if (!CheckSentTensors(*result, written)) return false;
  }
  return HaveReceivedTensorsOwnObjects(graph);
}

// Returns false if a result has dynamic extents, but not the flag for that. Without it, the runtime
// wouldn't enlarge the buffers to the extents of an inference.
bool HasDynamicShapeFlagIfNeeded(const CompiledResult& result) {
  return result.HasDynamicShape() ||
         std::ranges::none_of(result.mMemoryMap.mObjectMap, [](const MemoryObject& object) {
           return object.objGraphDimensions.IsDynamic();
         });
}

// Returns true if a compiled result is valid by itself. `position` is its position in the graph,
// which its inputs and outputs must name.
bool CheckResult(CompiledResult& result, uint32_t position) {
  const auto& [inputs, outputs] = result.mIOOpndToTensorMap;
  return CheckMemoryMap(result.mMemoryMap) && HasDynamicShapeFlagIfNeeded(result) &&
         CheckCode(result) && CheckStaticData(result) &&
         CheckOperands(inputs, result.mMemoryMap, position) &&
         CheckOperands(outputs, result.mMemoryMap, position);
}

// Returns true if all compiled results of a graph are valid, and if they fit together.
bool CheckGraph(CompiledGraph& graph) {
  for (uint32_t position = 0; position < graph.mCompiledResults.size(); ++position) {
    if (!CheckResult(*graph.mCompiledResults[position], position)) return false;
  }
  return CheckGraphOperands(graph.mIOMap.mInputMap, graph) &&
         CheckGraphOperands(graph.mIOMap.mOutputMap, graph) && CheckPassedTensors(graph);
}

}  // namespace

bool CheckLoadedNetwork(CompiledNetwork& network) {
  return std::ranges::all_of(network.mGraphs, [](const auto& graph) { return CheckGraph(*graph); });
}

}  // namespace quiren::dla
