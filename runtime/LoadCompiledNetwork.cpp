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

// Copies the result's constants and code to their buffers. Returns false if the host can't reach
// one of these buffers.
bool FillStaticData(dla::CompiledResult& result, MemoryManager& manager) {
  const auto timer = StartTimer("LoadCompiledNetwork_FillData", "Fill Constant Data");
  std::vector<bool> isFilled(result.mMemoryMap.mBufferMap.size());  // for each buffer
  for (auto& [id, data] : result.mStaticData) {
    const size_t buffer = result.mMemoryMap.GetObject(id).bufferIdx;
    uint8_t* memory = manager.GetHostPtr(result.mMemoryMap.mBufferMap[buffer].handle);
    if (!memory) return false;

    // `data` is the contents of the whole buffer, even if the buffer holds several objects.
    if (!isFilled[buffer] && !data.empty()) std::memmove(memory, data.data(), data.size());
    isFilled[buffer] = true;

    // From now on, refer to the buffer: the caller may free the bytes that the network was read
    // from.
    data = {memory, data.size()};
  }
  return true;
}

// Reads the data that the device's backend has stored with the result, and lets the device prepare
// the result.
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

// An object that one result of a graph writes and others read. Each of these results has an entry
// for it.
struct Link {
  const dla::IOEntry* writer;
  std::vector<const dla::IOEntry*> readers;
};

// Returns the links between the results of the graph, ordered by the position of the result that
// writes.
std::vector<Link> CollectLinks(const dla::CompiledGraph& graph) {
  dla::TransitMap transit = dla::BuildTransitMap(graph.mCompiledResults);
  std::vector<Link> links;
  for (const auto& [key, writer] : transit.producers) {
    links.push_back({writer, std::move(transit.consumers[key])});
  }
  std::ranges::stable_sort(links, {},
                           [](const Link& link) { return link.writer->mCompiledResultIdx; });
  return links;
}

// Returns std::nullopt if a result reads what a later one writes.
std::optional<WorkGraph> BuildWorkGraph(const dla::CompiledGraph& graph) {
  std::vector<WorkGraph::Link> links;
  for (const Link& link : CollectLinks(graph)) {
    for (const dla::IOEntry* reader : link.readers) {
      links.push_back({link.writer->mCompiledResultIdx, reader->mCompiledResultIdx});
    }
  }
  return WorkGraph::Build(graph.mCompiledResults.size(), links);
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

bool AllocateBuffers(dla::CompiledResult& result, MemoryManager& manager, const Runtime* parent) {
  const auto timer = StartTimer("LoadCompiledNetwork_MapDMM", "Map Device Memory");
  MemoryManager* shared = nullptr;
  if (parent && manager.CanShareStaticBuffers()) {
    shared = &parent->GetDevice(result.GetTargetKind()).GetMemoryManager();
  }
  return AllocateCompiledResultBuffers(result, manager, shared);
}

// Makes Device::MapDeviceMemory write the addresses of all buffers into the result's code before
// the first inference. Before later ones, it does so again for the buffers that can move.
void PrepareBindings(dla::CompiledResult& result) {
  for (dla::CodeInfo& code : result.mCodeInfoTable) code.mBindings.MakeAllPending();
  // Only constants and code never move. Other buffers can move into a caller's memory or a buffer
  // of another device, or grow.
  for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
    buffer.alwaysRebind |= !buffer.HoldsStaticData();
  }
}

// Loads the result onto its device and returns that device, or nullptr if this fails.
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

  MemoryManager& manager = device->GetMemoryManager();
  if (!AllocateBuffers(result, manager, runtime.GetParent()) || !FillStaticData(result, manager)) {
    LogError("Fail to allocate buffer on device");
  } else {
    PrepareBindings(result);
    if (LoadTargetData(result, *device)) return device;
  }
  LogWarning("Fail to preprocess DLA: {}", TargetId::KindName(kind));
  return nullptr;
}

bool LoadResults(Runtime& runtime, PreparedGraph& graph) {
  for (const auto& result : graph.compiled->mCompiledResults) {
    Device* device = LoadResult(runtime, *result);
    if (!device) return false;
    graph.results.push_back({result.get(), device});
  }
  return true;
}

// Finds a handler that can bring the object from the result that writes it to one that reads it.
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

bool BuildTransits(Runtime& runtime, PreparedGraph& graph) {
  const auto timer = util::Profiler::StartTimer(
      {"BuildTransitMap", "Build Transit Map", "Transit Status (LEVEL 2)"});
  for (const Link& link : CollectLinks(*graph.compiled)) {
    for (const dla::IOEntry* reader : link.readers) {
      if (!reader->IsUnread() && !BuildTransit(runtime, graph, *link.writer, *reader)) return false;
    }
  }
  return true;
}

// Runs the passes that devices have added to the runtime. Since these can replace results, this
// then updates what `prepared` knows of the graph's results.
bool RunGraphPasses(Runtime& runtime, dla::CompiledGraph& graph, PreparedGraph& prepared) {
  if (runtime.GetGraphPasses().empty()) return true;
  for (const auto& pass : runtime.GetGraphPasses()) {
    if (pass->Run(graph)) continue;
    LogError("Fail to run {}", pass->GetName());
    return false;
  }

  prepared.results.clear();
  for (const auto& result : graph.mCompiledResults) {
    prepared.results.push_back({result.get(), &runtime.GetDevice(result->GetTargetKind())});
  }
  std::optional<WorkGraph> workGraph = BuildWorkGraph(graph);
  QUIREN_CHECK(workGraph) << "a pass has mixed up the order of results";
  prepared.workGraph = std::move(*workGraph);
  return true;
}

// Numbers the results for the profiler's reports, in the order of the network. A result with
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

// Sets `sharedBuffers`: the buffers with more than one input or output.
void FindSharedBuffers(PreparedGraph& graph) {
  std::set<std::pair<uint32_t, uint64_t>> found;
  const dla::IOMap& map = graph.compiled->mIOMap;
  for (const auto* operands : {&map.mInputMap, &map.mOutputMap}) {
    for (const std::vector<dla::IOEntry>& entries : operands->mData) {
      for (const dla::IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        const uint32_t result = entry.mCompiledResultIdx;
        const std::pair buffer(
            result, graph.results[result].result->mMemoryMap.GetObject(entry.mId).bufferIdx);
        if (!found.insert(buffer).second) graph.sharedBuffers.insert(buffer);
      }
    }
  }
}

}  // namespace

std::optional<std::vector<PreparedGraph>> LoadCompiledNetwork(Runtime& runtime,
                                                              dla::CompiledNetwork& network) {
  // Check the order of the results before loading them, which takes much longer.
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

  // Load the results onto their devices, and then connect them.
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

  for (size_t i = 0; i < graphs.size(); ++i) {
    if (!RunGraphPasses(runtime, *network.mGraphs[i], graphs[i])) return std::nullopt;
    FindSharedBuffers(graphs[i]);
  }
  NumberResults(graphs);
  return graphs;
}

}  // namespace quiren
