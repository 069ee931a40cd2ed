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

// Moves the contents of constants and code into their buffers.
bool FillStaticData(dla::CompiledResult& result, MemoryManager& manager) {
  const auto timer = StartTimer("LoadCompiledNetwork_FillData", "Fill Constant Data");
  std::vector<bool> filled(result.mMemoryMap.mBufferMap.size());
  for (auto& [id, data] : result.mStaticData) {
    const size_t buffer = result.mMemoryMap.GetObject(id).bufferIdx;
    uint8_t* memory = manager.GetHostPtr(result.mMemoryMap.mBufferMap[buffer].handle);
    if (!memory) return false;
    // Objects that share a buffer carry the whole of it each.
    if (!filled[buffer] && !data.empty()) std::memmove(memory, data.data(), data.size());
    filled[buffer] = true;
    // What the network was read from may go once it is loaded.
    data = {memory, data.size()};
  }
  return true;
}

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

// Something that one result of a graph writes and others read.
struct Link {
  const dla::IOEntry* writer;
  std::vector<const dla::IOEntry*> readers;
};

// By the position of the writer.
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

// The device that now has the result, or null.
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
    for (dla::CodeInfo& code : result.mCodeInfoTable) code.mBindings.MakeAllPending();
    // They are lent to callers, shared between devices and grown.
    for (dla::BufferRecord& buffer : result.mMemoryMap.mBufferMap) {
      buffer.alwaysRebind |= !buffer.HoldsStaticData();
    }
    if (LoadTargetData(result, *device)) return device;
  }
  LogWarning("Fail to preprocess DLA: {}", TargetId::KindName(kind));
  return nullptr;
}

bool LoadResults(Runtime& runtime, PreparedGraph& graph) {
  for (const auto& result : graph.graph->mCompiledResults) {
    Device* device = LoadResult(runtime, *result);
    if (!device) return false;
    graph.results.push_back({result.get(), device});
  }
  return true;
}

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
  for (const Link& link : CollectLinks(*graph.graph)) {
    for (const dla::IOEntry* reader : link.readers) {
      if (!reader->IsUnread() && !BuildTransit(runtime, graph, *link.writer, *reader)) return false;
    }
  }
  return true;
}

// Passes that devices have brought may put other results in the place of those that were loaded.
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
  std::optional<WorkGraph> works = BuildWorkGraph(graph);
  QUIREN_CHECK(works) << "a pass has mixed up the order of results";
  prepared.works = std::move(*works);
  return true;
}

// By their order in the network. One of several sub-commands leaves a number for each of them.
void NumberResults(std::vector<PreparedGraph>& graphs) {
  int32_t next = 0;
  for (PreparedGraph& graph : graphs) {
    for (const auto& [result, device] : graph.results) {
      graph.numbers.push_back(next);
      const auto commands = device->GetSubCommandKinds(*result);
      next += commands ? std::max<size_t>(commands->size(), 1) : 1;
    }
  }
}

void FindSharedBuffers(PreparedGraph& graph) {
  std::set<std::pair<uint32_t, uint64_t>> used;
  const dla::IOMap& map = graph.graph->mIOMap;
  for (const auto* operands : {&map.mInputMap, &map.mOutputMap}) {
    for (const std::vector<dla::IOEntry>& entries : operands->mData) {
      for (const dla::IOEntry& entry : entries) {
        if (entry.IsUnread()) continue;
        const uint32_t result = entry.mCompiledResultIdx;
        const std::pair buffer(
            result, graph.results[result].result->mMemoryMap.GetObject(entry.mId).bufferIdx);
        if (!used.insert(buffer).second) graph.sharedBuffers.insert(buffer);
      }
    }
  }
}

}  // namespace

std::optional<std::vector<PreparedGraph>> LoadCompiledNetwork(Runtime& runtime,
                                                              dla::CompiledNetwork& network) {
  std::vector<PreparedGraph> graphs;
  for (const auto& graph : network.mGraphs) {
    std::optional<WorkGraph> works = BuildWorkGraph(*graph);
    if (!works) {
      LogError("The network doesn't list its compiled results in the order in which they run");
      return std::nullopt;
    }
    PreparedGraph& loaded = graphs.emplace_back();
    loaded.graph = graph.get();
    loaded.works = std::move(*works);
    loaded.holdsState.resize(graph->mIOMap.mInputMap.mData.size());
  }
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
