#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/TargetId.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Device.h"
#include "runtime/GraphPass.h"
#include "runtime/PreparedGraph.h"
#include "runtime/Runtime.h"

namespace quiren {
namespace {

using compiler::TargetId;

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "Runtime Status (LEVEL 1)"});
}

// Copies the constants and code of a compiled result to their buffers. Returns false if the host
// can't reach one of these buffers.
bool FillStaticData(dla::CompiledResult& result, MemoryManager& manager) {
  const auto timer = StartTimer("LoadCompiledNetwork_FillData", "Fill Constant Data");
  std::vector<bool> isFilled(result.mMemoryMap.mBufferMap.size());  // for each buffer
  for (auto& [id, data] : result.mStaticData) {
    const size_t buffer = result.mMemoryMap.GetObject(id).bufferIdx;
    uint8_t* memory = manager.GetHostPtr(result.mMemoryMap.mBufferMap[buffer].handle);
    if (!memory) return false;

    // `data` is the contents of the whole buffer. If the buffer holds several objects,
    // `mStaticData` has the same contents for each of them, so copy these only once.
    if (!isFilled[buffer] && !data.empty()) std::memmove(memory, data.data(), data.size());
    isFilled[buffer] = true;

    // From now on, refer to the buffer: the caller may free the bytes that the network was read
    // from.
    data = {memory, data.size()};
  }
  return true;
}

// Reads the data that the backend has stored with a compiled result for its device, and lets the
// device prepare the result for its runs. The profiler times each of these two steps.
bool LoadTargetData(dla::CompiledResult& result, Device& device) {
  {
    const auto timer =
        StartTimer("LoadCompiledNetwork_DeserializeSections", "Deserialize DLA Sections");
    result.mTargetData = device.DeserializeTargetData(result.mRawSections);
  }
  if (!result.mTargetData) {
    LogError("Fail to deserialize DLA sections");
    return false;
  }
  const auto timer =
      StartTimer("LoadCompiledNetwork_ProcessTargetData", "Process target-specific data");
  if (device.PreprocessCompiledResult(result)) return true;
  LogWarning("Fail to process target-specific data");
  return false;
}

// A tensor that one compiled result writes, and that others have as an input. `writer` and
// `readers` name these compiled results, and the memory object that holds the tensor there.
// `readers` also names results that have the tensor as an input, but in which no layer reads it.
// For these, IsUnread() returns true, and there is no memory object.
struct PassedTensor {
  const dla::IOEntry* writer;
  std::vector<const dla::IOEntry*> readers;
};

// Returns the tensors that the graph's compiled results pass to each other, ordered by the position
// of the result that writes them.
std::vector<PassedTensor> CollectPassedTensors(const dla::CompiledGraph& graph) {
  dla::TransitMap transit = dla::BuildTransitMap(graph.mCompiledResults);
  std::vector<PassedTensor> tensors;
  for (const auto& [key, writer] : transit.producers) {
    tensors.push_back({writer, std::move(transit.consumers[key])});
  }
  std::ranges::stable_sort(
      tensors, {}, [](const PassedTensor& tensor) { return tensor.writer->mCompiledResultIdx; });
  return tensors;
}

// Finds out which compiled results of the graph wait for which others. Returns std::nullopt if
// there are too many results, or if one reads a tensor that it or a later one writes.
std::optional<WorkGraph> BuildWorkGraph(const dla::CompiledGraph& graph) {
  std::vector<WorkGraph::Dependency> dependencies;
  for (const PassedTensor& tensor : CollectPassedTensors(graph)) {
    for (const dla::IOEntry* reader : tensor.readers) {
      dependencies.push_back({tensor.writer->mCompiledResultIdx, reader->mCompiledResultIdx});
    }
  }
  return WorkGraph::Build(graph.mCompiledResults.size(), dependencies);
}

TransitEnd MakeTransitEnd(const PreparedGraph& graph, const dla::IOEntry& entry) {
  const auto [result, device] = graph.results[entry.mCompiledResultIdx];
  return {*device,
          device->GetMemoryManager(),
          result->GetTargetKind(),
          *result,
          entry,
          result->mMemoryMap.GetBufferOfObject(entry.mId)};
}

// Allocates the buffers of a compiled result, except those of its inputs and outputs. `parent` is a
// runtime that has already loaded the same constants, or nullptr. If `manager` can share constants,
// the result uses those of `parent` instead of a copy of its own.
bool AllocateBuffers(dla::CompiledResult& result, MemoryManager& manager, const Runtime* parent) {
  const auto timer = StartTimer("LoadCompiledNetwork_MapDMM", "Map Device Memory");
  MemoryManager* shared = nullptr;
  if (parent && manager.CanShareStaticBuffers()) {
    shared = &parent->GetDevice(result.GetTargetKind()).GetMemoryManager();
  }
  return AllocateCompiledResultBuffers(result, manager, shared);
}

// The code of a compiled result contains addresses of buffers, which Device::MapDeviceMemory writes
// before each inference. This function marks them: before the first inference, all addresses are
// written, and before later ones only those of buffers that can move.
void MarkAddressesToWrite(dla::CompiledResult& result) {
  for (dla::CodeInfo& code : result.mCodeInfoTable) code.mBindings.MakeAllPending();
  // Constants and code stay where they are between inferences. Other buffers can move into a
  // caller's memory or a buffer of another device, or grow.
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    buffer.alwaysRebind |= !buffer.HoldsStaticData();
  }
}

// Loads a compiled result onto its device, which it creates if necessary: allocates buffers, fills
// them with constants and code, and lets the device prepare the result. Returns the device, or
// nullptr if that fails.
Device* LoadResult(Runtime& runtime, dla::CompiledResult& result) {
  const uint8_t kind = result.GetTargetKind();
  Device* device = runtime.GetOrCreateDevice(kind);
  if (!device) {
    LogWarning("Found an unsupported target: {}", TargetId::KindName(kind));
    return nullptr;
  }
  if (const auto reason = device->CheckCompatibility(result)) {
    LogWarning("{} device cannot execute its CompiledResult due to {}", TargetId::KindName(kind),
               *reason);
    return nullptr;
  }

  // Bring constants and code into the device's memory, and then let the device prepare the result.
  MemoryManager& manager = device->GetMemoryManager();
  bool isLoaded = false;
  if (AllocateBuffers(result, manager, runtime.GetParent()) && FillStaticData(result, manager)) {
    MarkAddressesToWrite(result);
    isLoaded = LoadTargetData(result, *device);
  } else {
    LogError("Fail to allocate buffer on device");
  }
  if (!isLoaded) LogWarning("Fail to preprocess DLA: {}", TargetId::KindName(kind));
  return isLoaded ? device : nullptr;
}

bool LoadResults(Runtime& runtime, PreparedGraph& graph) {
  for (const auto& result : graph.compiled->mCompiledResults) {
    Device* device = LoadResult(runtime, *result);
    if (!device) return false;
    graph.results.push_back({result.get(), device});
  }
  return true;
}

// Decides how a tensor gets from the compiled result that writes it to one that reads it, which may
// be on another device. Asks the transit handlers in turn, until one knows how to do it for these
// devices.
bool BuildTransit(Runtime& runtime, PreparedGraph& graph, const dla::IOEntry& writer,
                  const dla::IOEntry& reader) {
  const TransitEnd source = MakeTransitEnd(graph, writer);
  const TransitEnd destination = MakeTransitEnd(graph, reader);
  for (const auto& handler : runtime.GetTransitHandlers()) {
    if (auto actions = handler->MakeTransit(source, destination, runtime)) {
      graph.transit.Add(source, destination, std::move(*actions));
      return true;
    }
  }
  return false;
}

// Compiled results pass tensors to each other. For each such tensor, this function decides how it
// gets from the result that writes it to the results that read it. Returns false if there is no way
// for one of them.
bool BuildTransits(Runtime& runtime, PreparedGraph& graph) {
  const auto timer = util::Profiler::StartTimer(
      {"BuildTransitMap", "Build Transit Map", "Transit Status (LEVEL 2)"});
  for (const PassedTensor& tensor : CollectPassedTensors(*graph.compiled)) {
    for (const dla::IOEntry* reader : tensor.readers) {
      if (reader->IsUnread()) continue;
      if (!BuildTransit(runtime, graph, *tensor.writer, *reader)) return false;
    }
  }
  return true;
}

// Runs the passes that devices have added to the runtime. A pass can replace several compiled
// results by one that a driver runs as a whole, so `prepared` then gets the new list of results and
// their new order.
bool RunGraphPasses(Runtime& runtime, dla::CompiledGraph& graph, PreparedGraph& prepared) {
  if (runtime.GetGraphPasses().empty()) return true;
  for (const auto& pass : runtime.GetGraphPasses()) {
    if (pass->Run(graph)) continue;
    LogError("Fail to run {}", pass->GetName());
    return false;
  }

  // List the results again, and find out anew which of them wait for which others.
  prepared.results.clear();
  for (const auto& result : graph.mCompiledResults) {
    prepared.results.push_back({result.get(), &runtime.GetDevice(result->GetTargetKind())});
  }
  std::optional<WorkGraph> workGraph = BuildWorkGraph(graph);
  QUIREN_CHECK(workGraph) << "a pass has mixed up the order of results";
  prepared.workGraph = std::move(*workGraph);
  return true;
}

// Gives each compiled result a number, by which the profiler's reports call it. A result with
// several sub-commands takes as many numbers.
void NumberResults(std::vector<PreparedGraph>& graphs) {
  int32_t next = 0;
  for (PreparedGraph& graph : graphs) {
    for (const auto& [result, device] : graph.results) {
      graph.profileNumbers.push_back(next);
      const auto commands = device->GetSubCommandKinds(*result);
      next += commands ? std::max<size_t>(commands->size(), 1) : 1;
    }
  }
}

// Finds the buffers that hold more than one input or output of the graph. Such a buffer can't lie
// in the memory that the caller binds to one of them, since that has no room for the others.
void FindSharedBuffers(PreparedGraph& graph) {
  std::set<std::pair<uint32_t, uint64_t>> seenBuffers;
  const dla::IOMap& map = graph.compiled->mIOMap;
  for (const auto* operands : {&map.mInputMap, &map.mOutputMap}) {
    for (const std::vector<dla::IOEntry>& entries : operands->mData) {
      for (const dla::IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        const uint32_t resultIndex = entry.mCompiledResultIdx;
        const dla::CompiledResult& result = *graph.results[resultIndex].result;
        const std::pair buffer(resultIndex, result.mMemoryMap.GetObject(entry.mId).bufferIdx);
        // A buffer that was seen before also holds another input or output.
        const bool isNew = seenBuffers.insert(buffer).second;
        if (!isNew) graph.sharedBuffers.insert(buffer);
      }
    }
  }
}

}  // namespace

// Loads a network so that it can run. A network consists of graphs, and the compiler has cut each
// of these into compiled results, which run on one device each.
std::optional<std::vector<PreparedGraph>> LoadCompiledNetwork(Runtime& runtime,
                                                              dla::CompiledNetwork& network) {
  // Check the order of the compiled results before loading any of them.
  std::vector<PreparedGraph> graphs;
  for (const auto& graph : network.mGraphs) {
    std::optional<WorkGraph> workGraph = BuildWorkGraph(*graph);
    if (!workGraph) {
      LogError("The network doesn't list its compiled results in the order in which they run");
      return std::nullopt;
    }
    PreparedGraph& prepared = graphs.emplace_back();
    prepared.compiled = graph.get();
    prepared.workGraph = std::move(*workGraph);
    prepared.holdsState.resize(graph->mIOMap.mInputMap.mData.size());
  }

  // Load the results onto their devices, and then let them pass tensors to each other.
  for (PreparedGraph& graph : graphs) {
    if (!LoadResults(runtime, graph)) return std::nullopt;
  }
  for (PreparedGraph& graph : graphs) {
    if (!BuildTransits(runtime, graph)) return std::nullopt;
  }
  for (const auto& [kind, device] : runtime.GetDevices()) {
    if (device->FinishLoading()) continue;
    LogError("{} device can't take in the network's constants", TargetId::KindName(kind));
    return std::nullopt;
  }

  // Run the passes only now. Before that, all compiled results must be loaded, and BuildTransits
  // must have decided how they pass tensors to each other.
  for (size_t i = 0; i < graphs.size(); ++i) {
    if (!RunGraphPasses(runtime, *network.mGraphs[i], graphs[i])) return std::nullopt;
    FindSharedBuffers(graphs[i]);  // buffers that can't lie in the caller's memory
  }
  NumberResults(graphs);  // for the profiler's reports
  return graphs;
}

}  // namespace quiren
