#include "qir/serialization/CompiledNetworkCheck.h"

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

// Returns true if the object has known types and lies within its buffer, as far as the size of the
// buffer is known. `isAlone` tells whether it is the only object there.
bool CheckObject(const MemoryObject& object, const MemoryMap& map, bool isAlone) {
  if (GetBaseTypeName(object.objDataType).empty()) return false;
  if (GetBaseTypeName(object.objRawDataType).empty()) return false;
  const BufferRecord& buffer = map.mBufferMap[object.bufferIdx];
  const bool isDynamic = object.objGraphDimensions.IsDynamic();
  const bool isOperand =
      buffer.bufferType == BufferType::kInput || buffer.bufferType == BufferType::kOutput;

  // Two sorts of objects must have a buffer of their own: objects with dynamic extents, because the
  // runtime enlarges the buffer in an inference, and inputs and outputs, because the runtime can
  // use the caller's memory as their buffer.
  const bool hasOwnBuffer = isAlone && object.offsetInBuffer == 0;
  if ((isDynamic || isOperand) && !hasOwnBuffer) return false;

  // An object with dynamic extents can't be a constant or code. Its size isn't known yet, so there
  // is nothing to compare with the size of the buffer.
  if (isDynamic) return !buffer.HoldsStaticData();

  // The record of a buffer on the chip doesn't tell how much memory there is.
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

  std::vector<uint32_t> objectsInBuffer(map.mBufferMap.size());  // how many
  for (const MemoryObject& object : objects) {
    if (object.bufferIdx >= objectsInBuffer.size()) return false;
    ++objectsInBuffer[object.bufferIdx];
  }
  return CheckSizes(map.mBufferMap) && std::ranges::all_of(objects, [&](const auto& object) {
           return CheckObject(object, map, /*isAlone=*/objectsInBuffer[object.bufferIdx] == 1);
         });
}

// Returns true if the binding, which writes an address into the code, changes only words within the
// code, and shifts the address by less than 64 bits.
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

// Returns true if the object exists and isn't code. As an input or output, code could be
// overwritten.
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

// Returns true if a tensor can pass between two results by way of this object. Either the object
// has a buffer of the type `type`, an input or output, which the runtime can copy. Or it lies in
// the L1 memory that all results share.
bool CanBePassedOn(uint64_t id, BufferType type, const MemoryMap& map) {
  const BufferRecord& buffer = map.GetBufferOfObject(id);
  return buffer.bufferType == type || buffer.IsSharedOnChip();
}

// Memory objects of the results in a graph: the position of the result, and the object's id.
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

// The tensors that results have written for later results: the link of each, and whether its
// extents are dynamic.
using WrittenLinks = std::map<uint64_t, bool>;

bool HasDynamicExtents(const IOEntry& entry, const MemoryMap& map) {
  return map.GetObject(entry.mId).objGraphDimensions.IsDynamic();
}

// Checks the tensors that `result` reads from earlier results. `written` lists the tensors that
// these have written. Adds the objects in which `result` receives the tensors to `receivers`.
bool CheckReceivedTensors(const CompiledResult& result, const WrittenLinks& written,
                          ObjectSet& receivers) {
  const MemoryMap& map = result.mMemoryMap;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mInputMap) {
    if (!IsTransitLink(link)) continue;  // an input of the whole graph
    for (const IOEntry& entry : entries) {
      if (entry.IsUnread()) continue;
      // An earlier result must have written the tensor. Both results may use the same buffer for
      // it, so they must agree whether its extents are dynamic.
      const auto writer = written.find(link);
      if (writer == written.end() || writer->second != HasDynamicExtents(entry, map)) return false;
      if (!CanBePassedOn(entry.mId, BufferType::kInput, map)) return false;
      // Each tensor needs an object of its own.
      const bool isNew = receivers.emplace(entry.mCompiledResultIdx, entry.mId).second;
      if (!isNew) return false;
    }
  }
  return true;
}

// Checks the tensors that a result writes for later results, and adds them to `written`. No earlier
// result may have written the same tensor.
bool CheckSentTensors(const CompiledResult& result, WrittenLinks& written) {
  const MemoryMap& map = result.mMemoryMap;
  for (const auto& [link, entries] : result.mIOOpndToTensorMap.mOutputMap) {
    if (!IsTransitLink(link) || entries.empty()) continue;
    const IOEntry& entry = entries.front();
    if (entry.IsUnread() || !CanBePassedOn(entry.mId, BufferType::kOutput, map)) return false;
    const bool isNew = written.emplace(link, HasDynamicExtents(entry, map)).second;
    if (!isNew) return false;
  }
  return true;
}

// A compiled result is the part of a graph that one device runs. Checks the tensors that pass
// from one result to others. Each must be written by exactly one result, which must run before
// those that read it.
bool CheckTransitLinks(const CompiledGraph& graph) {
  WrittenLinks written;  // the tensors that the results so far have written for others
  ObjectSet receivers;   // the objects, in a reader's memory, that get such a tensor
  for (const auto& result : graph.mCompiledResults) {
    if (!CheckReceivedTensors(*result, written, receivers) || !CheckSentTensors(*result, written)) {
      return false;
    }
  }

  // An object that receives a tensor can't be an input or output of the network as well. The
  // runtime would copy as many bytes as the object's own buffer has. But the tensor may lie in the
  // buffer of the result that wrote it, which can be smaller.
  return !HasGraphOperandIn(receivers, graph);
}

// Returns false if a result has dynamic extents, but not the flag for that. Without it, the runtime
// wouldn't enlarge the buffers to the extents of an inference.
bool HasDynamicShapeFlagIfNeeded(const CompiledResult& result) {
  return result.HasDynamicShape() ||
         std::ranges::none_of(result.mMemoryMap.mObjectMap, [](const MemoryObject& object) {
           return object.objGraphDimensions.IsDynamic();
         });
}

// Returns true if all compiled results of a graph are valid, and if they fit together.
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
