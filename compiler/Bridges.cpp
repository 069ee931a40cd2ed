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
  // How the caller stores the tensor. Only has a meaning for inputs and outputs of the network.
  TensorLayout callerLayout;
  TensorLayout storedLayout;  // how the step stores it
};

// The inputs and outputs of a step. MakeStepView gets them from an EmissionProgress while the
// step's backend pauses in the middle of its work, or from a dla::CompiledResult when it has
// finished.
struct StepView {
  dla::IOOpndToTensorMap& links;  // which objects are its inputs and outputs
  std::function<std::optional<PassedObject>(uint64_t id)> findObject;  // by object id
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

// A step that reads or writes the tensor of a link, and the object in which this step stores the
// tensor.
struct Endpoint {
  uint32_t step;
  uint64_t id;  // of the object
  PassedObject object;
};
using EndpointsByLink = std::map<uint64_t, std::vector<Endpoint>>;

class BridgeBuilder {
 public:
  BridgeBuilder(qir::Module& module, std::vector<StepView> steps)
      : module_(module), steps_(std::move(steps)) {}

  // Finds out which steps read and write each tensor that steps exchange with each other or with
  // the caller. `readers_` and `writers_` list them by link, a number by which steps name a tensor.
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
  // `readers_` has the steps that read each tensor.
  bool BridgeInputs() {
    for (const auto& [link, readers] : readers_) {
      // Skip tensors that one step passes to another: these are no inputs of the network.
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& reader : readers) {
        const auto& [dims, from, to] = reader.object;
        if (from == to) continue;

        // Add the conversion to a graph, and let the step read its result.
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

  // Converts an output of the network if the step that writes it uses another layout than the
  // caller.
  bool BridgeOutputs() {
    for (const auto& [link, writers] : writers_) {
      // Skip tensors that one step passes to another: these are no outputs of the network.
      if (dla::IsTransitLink(link)) continue;
      for (const Endpoint& writer : writers) {
        const auto& [dims, to, from] = writer.object;
        if (from == to) continue;

        // Add the conversion to a graph. The step now passes its result there, and the converted
        // tensor is the output of the network.
        dla::IOOpndMap& outputs = steps_[writer.step].links.mOutputMap;
        const uint64_t transitLink = ChooseTransitLink(outputs, writer.id);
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

        // Add the conversion to a graph, and let the later step read its result.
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

  // Returns a link by which a step can pass the object `id` to a bridge. `outputs` are the outputs
  // of the step. Normally, the link is MakeTransitLink(id). If a different object in `outputs`
  // already uses MakeTransitLink(id), returns a new link.
  static uint64_t ChooseTransitLink(const dla::IOOpndMap& outputs, uint64_t id) {
    const uint64_t ownLink = MakeTransitLink(id);
    const auto existing = outputs.find(ownLink);
    const bool isTaken = existing != outputs.end() && existing->second.front().mId != id;
    return isTaken ? MakeTransitLink(qir::TakeTensorId()) : ownLink;
  }

  // Returns the graph for all conversions between `step` and `otherEnd`: another step, or the link
  // of an input or output of the network. Adds the graph if there is none yet.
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

// Builds a bridge, a graph that converts tensors, wherever a step writes a tensor in another layout
// than a later step needs. If `bridgeInputs` is true, also builds bridges for inputs of the network
// that a step needs in another layout than the caller's. If `bridgeOutputs` is true, does the same
// for outputs. Returns std::nullopt after an error, for instance if a tensor can't be converted.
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

// Returns whether a tensor takes 2 GiB or more, which EDMA can't convert. `pitch` has the extents
// of the tensor in memory, with padding.
bool IsTooLargeForEdma(const qir::Tensor& tensor, const qir::Pitch& pitch) {
  const qir::Dimensions padded{tensor.shape[0], pitch.h, pitch.w, pitch.c};
  const auto size = qir::BasicShape(tensor.shape.type, padded).GetByteSize64();
  return size && *size > INT32_MAX;  // without a size, the batch is dynamic and may be small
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

// Returns the target that runs a bridge, a graph that converts tensors. Normally this is EDMA, the
// copy engine. The bridge runs on the QVM, the interpreter that every machine has, if the
// compilation may not use EDMA, or if a tensor is known to take 2 GiB or more, which is too large
// for EDMA.
//
// A bridge has a RelayoutLayer for each tensor, which changes its layout. If the element type
// changes as well, a CastLayer before it does that.
TargetId::Kind ChooseBridgeTarget(const CompilerOptions& options, const qir::Graph& bridge) {
  for (const qir::Layer& layer : bridge) {
    const auto* relayout = layer.As<qir::RelayoutLayer>();
    if (!relayout) continue;

    // Find the tensor that the bridge converts. The RelayoutLayer reads this tensor itself, or the
    // result of a CastLayer that reads it.
    const qir::Tensor* input = relayout->GetInput(0);
    if (const qir::Layer* cast = input->GetProducer()) input = cast->GetInput(0);

    if (IsTooLargeForEdma(*input, relayout->inputPitch) ||
        IsTooLargeForEdma(*relayout->GetOutput(), relayout->outputPitch)) {
      return TargetId::QVM;
    }
  }
  return options.GetBridgingDevice();
}

}  // namespace quiren::compiler
