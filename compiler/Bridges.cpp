#include "compiler/Bridges.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>

#include "common/Log.h"
#include "compiler/Conversion.h"

namespace quiren::compiler {
namespace {

// A tensor that a step reads or writes.
struct PassedObject {
  qir::Dimensions dims;
  TensorLayout callerLayout;  // if it is an input or output of the network
  TensorLayout storedLayout;  // for the step
};

// A step, whether its backend is still waiting or has finished.
struct StepView {
  dla::IOOpndToTensorMap& links;  // which objects are its inputs and outputs
  std::function<std::optional<PassedObject>(uint64_t id)> findObject;
};

StepView MakeStepView(EmissionProgress& step) {
  return {step.ioMaps, [&step](uint64_t id) -> std::optional<PassedObject> {
            const dla::ObjectDecl* object = step.objects.Find(id);
            if (!object) return std::nullopt;
            return PassedObject{object->dims, GetLayout(object->dataType, object->dims),
                                GetLayout(object->rawDataType, object->dims, object->pitch)};
          }};
}

StepView MakeStepView(dla::CompiledResult& step) {
  return {step.mIOOpndToTensorMap, [&step](uint64_t id) -> std::optional<PassedObject> {
            const dla::MemoryObject* object = step.mMemoryMap.FindObject(id);
            if (!object) return std::nullopt;
            const qir::Dimensions& dims = object->objGraphDimensions;
            return PassedObject{dims, GetLayout(object->objDataType, dims),
                                GetLayout(object->objRawDataType, dims, object->pitch.mStrides)};
          }};
}

// One side of a link: the object by which a step reads or writes what the link passes on.
struct Endpoint {
  uint32_t step;
  uint64_t id;
  PassedObject object;
};
using EndpointsByLink = std::map<uint64_t, std::vector<Endpoint>>;

class BridgeBuilder {
 public:
  BridgeBuilder(qir::Module& module, std::vector<StepView> steps)
      : module_(module), steps_(std::move(steps)) {}

  // Finds the steps and objects on both sides of every link.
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

  // Converts inputs of the network for the steps that need another layout than the caller's.
  bool BridgeInputs() {
    for (const auto& [link, readers] : readers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& reader : readers) {
        const auto& [dims, from, to] = reader.object;
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kInput, reader.step, link);
        const auto converted = AddConversion(graph, dims, link, from, to);
        if (!converted) return false;
        ChangeLink(steps_[reader.step].links.mInputMap, link, *converted, reader.id);
      }
    }
    return true;
  }

  // For inputs that aren't converted: checks that all steps need an input in the same layout, since
  // the caller hands it over only once.
  bool CheckInputs() const {
    for (const auto& [link, readers] : readers_) {
      if (dla::IsTransitLink(link)) continue;
      const TensorLayout& first = readers.front().object.storedLayout;
      const auto hasSameLayout = [&](const Endpoint& reader) {
        return reader.object.storedLayout == first;
      };
      if (std::ranges::all_of(readers, hasSameLayout)) continue;
      LogError("Input {} has to be converted: its readers need it in different forms",
               qir::IOLink::FromKey(link).index);
      return false;
    }
    return true;
  }

  // Converts outputs of the network that steps write in another layout than the caller's.
  bool BridgeOutputs() {
    for (const auto& [link, writers] : writers_) {
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& writer : writers) {
        const auto& [dims, to, from] = writer.object;
        if (from == to) continue;
        dla::IOOpndMap& outputs = steps_[writer.step].links.mOutputMap;
        // The link from the step to the conversion. A tensor that also goes to other steps can have
        // a second object for them, which already has the tensor's link.
        uint64_t transitLink = MakeTransitLink(writer.id);
        const auto known = outputs.find(transitLink);
        if (known != outputs.end() && known->second.front().mId != writer.id) {
          transitLink = MakeTransitLink(qir::TakeTensorId());
        }
        qir::Graph& graph = GetGraph(Bridge::Kind::kOutput, writer.step, link);
        if (!AddConversion(graph, dims, transitLink, from, to, link)) return false;
        ChangeLink(outputs, link, transitLink, writer.id);
      }
    }
    return true;
  }

  // Converts tensors that one step writes in another layout than a later step needs.
  bool BridgeSteps() {
    for (const auto& [link, writers] : writers_) {
      if (!dla::IsTransitLink(link)) continue;
      const Endpoint& writer = writers.front();
      const TensorLayout& from = writer.object.storedLayout;
      for (const Endpoint& reader : readers_[link]) {
        const TensorLayout& to = reader.object.storedLayout;
        if (from == to) continue;
        qir::Graph& graph = GetGraph(Bridge::Kind::kBetweenSteps, writer.step, reader.step);
        const auto converted = AddConversion(graph, writer.object.dims, link, from, to);
        if (!converted) return false;
        ChangeLink(steps_[reader.step].links.mInputMap, link, *converted, reader.id);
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

  // Returns the graph that converts between a step and the other end: a step as well, or a link to
  // the caller. All tensors between the same ends are converted in one graph.
  qir::Graph& GetGraph(Bridge::Kind kind, uint32_t step, uint64_t otherEnd) {
    qir::Graph*& graph = graphs_[{kind, step, otherEnd}];
    if (!graph) graph = module_.AddGraph();
    return *graph;
  }

  // Moves the entry of the object `id` from one link to another.
  static void ChangeLink(dla::IOOpndMap& map, uint64_t from, uint64_t to, uint64_t id) {
    std::vector<dla::IOEntry>& oldEntries = map[from];
    const auto hasId = [id](const dla::IOEntry& entry) { return entry.mId == id; };
    const auto entry = std::find_if(oldEntries.begin(), oldEntries.end(), hasId);
    std::vector<dla::IOEntry>& newEntries = map[to];
    if (std::none_of(newEntries.begin(), newEntries.end(), hasId)) newEntries.push_back(*entry);
    oldEntries.erase(entry);
    if (oldEntries.empty()) map.erase(from);
  }

  qir::Module& module_;
  const std::vector<StepView> steps_;
  EndpointsByLink readers_;
  EndpointsByLink writers_;
  std::map<std::tuple<Bridge::Kind, uint32_t, uint64_t>, qir::Graph*> graphs_;  // see GetGraph
};

// See BuildBridges, which makes the builder for both kinds of steps.
std::optional<std::vector<Bridge>> Build(BridgeBuilder builder, bool bridgeInputs,
                                         bool bridgeOutputs) {
  if (!builder.CollectEndpoints()) return std::nullopt;
  if (!(bridgeInputs ? builder.BridgeInputs() : builder.CheckInputs())) return std::nullopt;
  if (bridgeOutputs && !builder.BridgeOutputs()) return std::nullopt;
  if (!builder.BridgeSteps()) return std::nullopt;
  return builder.TakeBridges();
}

template <typename T>
std::vector<StepView> MakeStepViews(std::span<const T> steps) {
  std::vector<StepView> views;
  for (const T& step : steps) views.push_back(MakeStepView(*step));
  return views;
}

}  // namespace

std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs) {
  return Build(BridgeBuilder(module, MakeStepViews(steps)), bridgeInputs, bridgeOutputs);
}

std::optional<std::vector<Bridge>> BuildBridges(
    qir::Module& module, std::span<const std::unique_ptr<dla::CompiledResult>> steps,
    bool bridgeInputs, bool bridgeOutputs) {
  return Build(BridgeBuilder(module, MakeStepViews(steps)), bridgeInputs, bridgeOutputs);
}

TargetId::Kind ChooseBridgeTarget(const CompilerOptions& options, const qir::Graph& bridge) {
  // Whether the tensor, with padding, has more than 2 GB.
  const auto isLarge = [](const qir::Tensor* tensor, const qir::Pitch& pitch) {
    const qir::Dimensions padded{tensor->shape[0], pitch.h, pitch.w, pitch.c};
    const auto size = qir::BasicShape(tensor->shape.type, padded).GetByteSize64();
    return size && *size > INT32_MAX;  // without a size, the batch is unknown and may be small
  };
  const bool hasLarge = llvm::any_of(bridge, [&](const qir::Layer& layer) {
    const auto* relayout = layer.As<qir::RelayoutLayer>();
    if (!relayout) return false;
    // A CastLayer before the RelayoutLayer reads a tensor with the same pitch.
    const qir::Layer* cast = relayout->GetInput(0)->GetProducer();
    return isLarge(cast ? cast->GetInput(0) : relayout->GetInput(0), relayout->inputPitch) ||
           isLarge(relayout->GetOutput(), relayout->outputPitch);
  });
  return hasLarge ? TargetId::QVM : options.GetBridgingDevice();
}

}  // namespace quiren::compiler
