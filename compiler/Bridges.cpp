#include "compiler/Bridges.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>

#include "common/Log.h"
#include "compiler/Conversion.h"

namespace quiren::compiler {
namespace {

// An object of a step, whether it has its place in memory or not.
struct PassedObject {
  qir::Dimensions dims;
  TensorLayout callers;
  TensorLayout stored;
};

// What is asked of a step.
struct Step {
  dla::IOOpndToTensorMap& links;
  std::function<std::optional<PassedObject>(uint64_t id)> findObject;
};

Step MakeStep(EmissionProgress& step) {
  return {step.ioMaps, [&step](uint64_t id) -> std::optional<PassedObject> {
            const dla::ObjectDecl* object = step.objects.Find(id);
            if (!object) return std::nullopt;
            return PassedObject{object->dims, GetLayout(object->dataType, object->dims),
                                GetLayout(object->rawDataType, object->dims, object->pitch)};
          }};
}

Step MakeStep(dla::CompiledResult& step) {
  return {step.mIOOpndToTensorMap, [&step](uint64_t id) -> std::optional<PassedObject> {
            const dla::MemoryObject* object = step.mMemoryMap.FindObject(id);
            if (!object) return std::nullopt;
            const qir::Dimensions& dims = object->objGraphDimensions;
            return PassedObject{dims, GetLayout(object->objDataType, dims),
                                GetLayout(object->objRawDataType, dims, object->pitch.mStrides)};
          }};
}

// An object by which a step takes part in a link.
struct Endpoint {
  uint32_t step;
  uint64_t id;
  PassedObject object;
};
using EndpointsByLink = std::map<uint64_t, std::vector<Endpoint>>;

class BridgeBuilder {
 public:
  BridgeBuilder(qir::Module& module, std::vector<Step> steps)
      : module_(module), steps_(std::move(steps)) {}

  bool CollectEndpoints() {
    for (uint32_t i = 0; i < steps_.size(); ++i) {
      for (const auto& [link, entries] : steps_[i].links.mInputMap) {
        for (const dla::IOEntry& entry : entries) {
          if (!entry.IsUnread() && !AddEndpoint(readers_[link], i, entry.mId)) return false;
        }
      }
      for (const auto& [link, entries] : steps_[i].links.mOutputMap) {
        if (!entries.empty() && !AddEndpoint(writers_[link], i, entries.front().mId)) return false;
      }
    }
    return true;
  }

  bool BridgeInputs() {
    for (const auto& [link, readers] : readers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& reader : readers) {
        const auto& [dims, from, to] = reader.object;
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kInput, reader.step, link);
        const auto converted = AddConversion(graph, dims, link, from, to);
        if (!converted) return false;
        Relink(steps_[reader.step].links.mInputMap, link, *converted, reader.id);
      }
    }
    return true;
  }

  // Without conversions the caller can hand over an input in one form only.
  bool CheckInputs() const {
    for (const auto& [link, readers] : readers_) {
      if (dla::IsTransitLink(link)) continue;
      const TensorLayout& first = readers.front().object.stored;
      const auto isAlike = [&](const Endpoint& reader) { return reader.object.stored == first; };
      if (std::ranges::all_of(readers, isAlike)) continue;
      LogError("Input {} has to be converted: its readers need it in different forms",
               qir::IOLink::FromKey(link).index);
      return false;
    }
    return true;
  }

  bool BridgeOutputs() {
    for (const auto& [link, writers] : writers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& writer : writers) {
        const auto& [dims, to, from] = writer.object;
        if (from == to) continue;
        dla::IOOpndMap& outputs = steps_[writer.step].links.mOutputMap;
        uint64_t stored = MakeTransitLink(writer.id);
        // By this link, other steps may get the tensor as a second object.
        const auto known = outputs.find(stored);
        if (known != outputs.end() && known->second.front().mId != writer.id) {
          stored = MakeTransitLink(qir::TakeTensorId());
        }
        qir::Graph& graph = GetGraph(Bridge::Kind::kOutput, writer.step, link);
        if (!AddConversion(graph, dims, stored, from, to, link)) return false;
        Relink(outputs, link, stored, writer.id);
      }
    }
    return true;
  }

  bool BridgeSteps() {
    for (const auto& [link, writers] : writers_) {
      if (!dla::IsTransitLink(link)) continue;
      const Endpoint& writer = writers.front();
      const TensorLayout& from = writer.object.stored;
      for (const Endpoint& reader : readers_[link]) {
        const TensorLayout& to = reader.object.stored;
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kBetweenSteps, writer.step, reader.step);
        const auto converted = AddConversion(graph, writer.object.dims, link, from, to);
        if (!converted) return false;
        Relink(steps_[reader.step].links.mInputMap, link, *converted, reader.id);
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
    std::optional<PassedObject> object = steps_[step].findObject(id);
    if (!object) {
      LogError("Step {} passes on object {}, which it did not declare", step, id);
      return false;
    }
    endpoints.push_back({step, id, std::move(*object)});
    return true;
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
  const std::vector<Step> steps_;
  EndpointsByLink readers_;
  EndpointsByLink writers_;
  std::map<std::tuple<Bridge::Kind, uint32_t, uint64_t>, qir::Graph*> graphs_;
};

std::optional<std::vector<Bridge>> Build(BridgeBuilder builder, bool bridgeInputs,
                                         bool bridgeOutputs) {
  if (!builder.CollectEndpoints()) return std::nullopt;
  if (!(bridgeInputs ? builder.BridgeInputs() : builder.CheckInputs())) return std::nullopt;
  if (bridgeOutputs && !builder.BridgeOutputs()) return std::nullopt;
  if (!builder.BridgeSteps()) return std::nullopt;
  return builder.TakeBridges();
}

template <typename T>
std::vector<Step> MakeSteps(std::span<const T> steps) {
  std::vector<Step> views;
  for (const T& step : steps) views.push_back(MakeStep(*step));
  return views;
}

}  // namespace

std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs) {
  return Build(BridgeBuilder(module, MakeSteps(steps)), bridgeInputs, bridgeOutputs);
}

std::optional<std::vector<Bridge>> BuildBridges(
    qir::Module& module, std::span<const std::unique_ptr<dla::CompiledResult>> steps,
    bool bridgeInputs, bool bridgeOutputs) {
  return Build(BridgeBuilder(module, MakeSteps(steps)), bridgeInputs, bridgeOutputs);
}

TargetId::Kind GetConverter(const CompilerOptions& options, const qir::Graph& bridge) {
  const auto isLarge = [](const qir::Tensor* tensor, const qir::Pitch& pitch) {
    const qir::Dimensions stored{tensor->shape[0], pitch.h, pitch.w, pitch.c};
    const auto size = qir::BasicShape(tensor->shape.type, stored).GetByteSize64();
    return size && *size > INT32_MAX;  // an open batch may turn out to be small
  };
  const bool hasLarge = llvm::any_of(bridge, [&](const qir::Layer& layer) {
    const auto* relayout = layer.As<qir::RelayoutLayer>();
    if (!relayout) return false;
    // The source of a cast before it lies in the same pitches.
    const qir::Layer* cast = relayout->GetInput(0)->GetProducer();
    return isLarge(cast ? cast->GetInput(0) : relayout->GetInput(0), relayout->inputPitch) ||
           isLarge(relayout->GetOutput(), relayout->outputPitch);
  });
  return hasLarge ? TargetId::QVM : options.GetBridgingDevice();
}

}  // namespace quiren::compiler
