#include "compiler/Bridges.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "common/Log.h"
#include "compiler/Conversion.h"

namespace quiren::compiler {
namespace {

// An object by which a step takes part in a link.
struct Endpoint {
  uint32_t step;
  uint64_t id;
  const dla::ObjectDecl* object;

  TensorLayout StoredLayout() const {
    return GetLayout(object->rawDataType, object->dims, object->pitch);
  }
  TensorLayout CallersLayout() const { return GetLayout(object->dataType, object->dims); }
};
using EndpointsByLink = std::map<uint64_t, std::vector<Endpoint>>;

class BridgeBuilder {
 public:
  BridgeBuilder(qir::Module& module, std::span<EmissionProgress* const> steps)
      : module_(module), steps_(steps) {}

  bool CollectEndpoints() {
    for (uint32_t i = 0; i < steps_.size(); ++i) {
      for (const auto& [link, entries] : steps_[i]->ioMaps.mInputMap) {
        for (const dla::IOEntry& entry : entries) {
          if (!entry.IsUnread() && !AddEndpoint(readers_[link], i, entry.mId)) return false;
        }
      }
      for (const auto& [link, entries] : steps_[i]->ioMaps.mOutputMap) {
        if (!entries.empty() && !AddEndpoint(writers_[link], i, entries.front().mId)) return false;
      }
    }
    return true;
  }

  bool BridgeInputs() {
    for (const auto& [link, readers] : readers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& reader : readers) {
        const TensorLayout from = reader.CallersLayout();
        const TensorLayout to = reader.StoredLayout();
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kInput, reader.step, link);
        const auto converted = AddConversion(graph, reader.object->dims, link, from, to);
        if (!converted) return false;
        Relink(steps_[reader.step]->ioMaps.mInputMap, link, *converted, reader.id);
      }
    }
    return true;
  }

  bool BridgeOutputs() {
    for (const auto& [link, writers] : writers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& writer : writers) {
        const TensorLayout from = writer.StoredLayout();
        const TensorLayout to = writer.CallersLayout();
        if (from == to) continue;
        const uint64_t stored = MakeTransitLink(writer.id);
        qir::Graph& graph = GetGraph(Bridge::Kind::kOutput, writer.step, link);
        if (!AddConversion(graph, writer.object->dims, stored, from, to, link)) return false;
        Relink(steps_[writer.step]->ioMaps.mOutputMap, link, stored, writer.id);
      }
    }
    return true;
  }

  bool BridgeSteps() {
    for (const auto& [link, writers] : writers_) {
      if (!dla::IsTransitLink(link)) continue;
      const Endpoint& writer = writers.front();
      const TensorLayout from = writer.StoredLayout();
      for (const Endpoint& reader : readers_[link]) {
        const TensorLayout to = reader.StoredLayout();
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kBetweenSteps, writer.step, reader.step);
        const auto converted = AddConversion(graph, writer.object->dims, link, from, to);
        if (!converted) return false;
        Relink(steps_[reader.step]->ioMaps.mInputMap, link, *converted, reader.id);
      }
    }
    return true;
  }

  std::vector<Bridge> TakeBridges() const {
    std::vector<Bridge> bridges;
    for (const auto& [key, graph] : graphs_) {
      bridges.push_back({std::get<0>(key), std::get<1>(key), graph});
    }
    return bridges;
  }

 private:
  bool AddEndpoint(std::vector<Endpoint>& endpoints, uint32_t step, uint64_t id) const {
    const dla::ObjectDecl* object = steps_[step]->objects.Find(id);
    if (!object) LogError("Step {} passes on object {}, which it did not declare", step, id);
    endpoints.push_back({step, id, object});
    return object;
  }

  // All tensors between the same two ends share a graph.
  qir::Graph& GetGraph(Bridge::Kind kind, uint32_t step, uint64_t other) {
    qir::Graph*& graph = graphs_[{kind, step, other}];
    if (!graph) graph = module_.AddGraph();
    return *graph;
  }

  static void Relink(dla::IOOpndMap& map, uint64_t from, uint64_t to, uint64_t id) {
    std::vector<dla::IOEntry>& old = map[from];
    const auto hasId = [id](const dla::IOEntry& entry) { return entry.mId == id; };
    const auto entry = std::find_if(old.begin(), old.end(), hasId);
    std::vector<dla::IOEntry>& entries = map[to];
    if (std::none_of(entries.begin(), entries.end(), hasId)) entries.push_back(*entry);
    old.erase(entry);
    if (old.empty()) map.erase(from);
  }

  qir::Module& module_;
  const std::span<EmissionProgress* const> steps_;
  EndpointsByLink readers_;
  EndpointsByLink writers_;
  std::map<std::tuple<Bridge::Kind, uint32_t, uint64_t>, qir::Graph*> graphs_;
};

}  // namespace

std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs) {
  BridgeBuilder builder(module, steps);
  if (!builder.CollectEndpoints()) return std::nullopt;
  if (bridgeInputs && !builder.BridgeInputs()) return std::nullopt;
  if (bridgeOutputs && !builder.BridgeOutputs()) return std::nullopt;
  if (!builder.BridgeSteps()) return std::nullopt;
  return builder.TakeBridges();
}

}  // namespace quiren::compiler
