#include "proprietary/platforms/devices/vpu/DynamicShapes.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <sstream>

#include "common/Log.h"
#include "qir/Layers.h"
#include "qir/serialization/CompiledResult.h"
#include "qir/serialization/LoadedSections.h"

namespace quiren::platforms::vpu {

using namespace quiren::vpu;

namespace {

using Commands = std::span<CommandRecord>;

const qir::Graph& GetQirGraph(const dla::CompiledResult& result) {
  return result.mTargetData->mGraph->graph;
}

// Returns whether the layer decides by its data how many boxes it returns.
bool IsMutable(const qir::Layer& layer) {
  return layer.Is<qir::BoxNmsLimitLayer, qir::GenerateProposalsLayer>();
}

bool IsDynamic(const qir::Layer& layer) {
  const auto isDynamic = [](const qir::Tensor* tensor) {
    return tensor && tensor->shape.IsDynamic();
  };
  return std::ranges::any_of(layer.GetInputTensors(), isDynamic) ||
         std::ranges::any_of(layer.GetOutputs(),
                             [&](const qir::OpResult& output) { return isDynamic(&output); });
}

// Calls `function`(layer, command) for each layer of the result's graph that has a command. Stops
// and returns false if `function` returns false, or if there aren't enough commands. `name` is the
// name of the caller in the log.
template <class Function>
bool ForEachCommand(const dla::CompiledResult& result, Commands commands, std::string_view name,
                    Function&& function) {
  auto command = commands.begin();
  for (const qir::Layer& layer : GetQirGraph(result)) {
    if (layer.Is<qir::OutputLayer>()) continue;
    if (command == commands.end()) {
      LogError("{}: there are fewer commands than layers", name);
      return false;
    }
    if (!function(layer, *command++)) return false;
  }
  return true;
}

void LogSecondMutableLayer(const dla::CompiledResult& result, std::string_view caller) {
  std::ostringstream summary;
  GetQirGraph(result).PrintSummary(summary);
  LogError("Could not estimate qir graph: {}", summary.str());
  LogError("{}: mutable layer should have a dedicated qir subgraph", caller);
}

// Calls `function`(layer, command) for the mutable layer of the result's graph, which decides by
// its data how many boxes it returns. There may only be one. `name` is the name of the caller in
// the log, and `action` what it wants to do.
template <class Function>
bool VisitMutableLayer(const dla::CompiledResult& result, Commands commands, std::string_view name,
                       std::string_view action, Function&& function) {
  bool hasMutableLayer = false;
  return ForEachCommand(result, commands, name, [&](const qir::Layer& layer, auto& command) {
    if (!IsMutable(layer)) {
      LogInfo("{}: Skip non-mutable layer", name);
      return true;
    }
    if (std::exchange(hasMutableLayer, true)) {
      LogSecondMutableLayer(result, name);
      return false;
    }
    if (function(layer, command)) return true;
    LogError("Failed to {} output shape for mutable layer {}", action, layer.GetKindName());
    return false;
  });
}

// Sets the dimensions of the outputs of `layer`, which returns `count` boxes. Output 1 has the
// boxes, with four coordinates each. All other outputs have one number for each box, such as its
// score.
bool SetResultCount(dla::CompiledResult& result, const qir::Layer& layer, uint64_t count) {
  if (count >= qir::kDynamic) return false;
  constexpr uint32_t kBoxes = 1, kCoordinates = 4;
  const auto boxCount = static_cast<uint32_t>(count);
  for (uint32_t i = 0; i < layer.GetNumOutputs(); ++i) {
    dla::MemoryObject* object = result.mMemoryMap.FindObject(layer.GetOutput(i)->GetId());
    if (!object) return false;
    object->objRuntimeDimensions =
        i == kBoxes ? qir::Dimensions{boxCount, kCoordinates} : qir::Dimensions{boxCount};
  }
  return true;
}

// Returns the dimensions of a tensor in the current inference, or std::nullopt if `tensor` is
// nullptr or its dimensions aren't known.
std::optional<qir::Dimensions> GetRuntimeDims(const dla::CompiledResult& result,
                                              const qir::Tensor* tensor) {
  if (!tensor) return std::nullopt;
  if (!tensor->shape.IsDynamic()) return tensor->shape.dims();
  const dla::MemoryObject* object = result.mMemoryMap.FindObject(tensor->GetId());
  if (!object || object->objRuntimeDimensions.IsDynamic()) return std::nullopt;
  return object->objRuntimeDimensions;
}

// Returns how many boxes a mutable layer can find at most, or std::nullopt if that isn't known. Its
// outputs need room for so many, because their real number is known only after the run.
std::optional<uint64_t> EstimateResultCount(const dla::CompiledResult& result,
                                            const qir::Layer& layer) {
  const std::optional<qir::Dimensions> scores = GetRuntimeDims(result, layer.GetInput(0));
  if (layer.Is<qir::BoxNmsLimitLayer>()) {
    // The first input has a score for each box and each class.
    if (!scores || scores->size() < 2) return std::nullopt;
    return uint64_t{(*scores)[0]} * (*scores)[1];
  }

  const int32_t limit = layer.As<qir::GenerateProposalsLayer>()->postNMSTopN;
  if (limit >= 1) return limit;

  // Without a limit, the compiler sets one for the DSP: the number of an image's scores, minus 1.
  const auto dims = scores ? qir::TryNormalizeTo4D(*scores) : std::nullopt;
  if (!dims) return std::nullopt;
  const auto count = qir::Dimensions{(*dims)[1], (*dims)[2], (*dims)[3]}.GetNumElements64();
  return count && *count > 0 ? std::optional(*count - 1) : std::nullopt;
}

// Returns how many boxes the DSP has found in the last run. The DSP has written this number into
// the parameters of the layer's command.
uint32_t ReadResultCount(const qir::Layer& layer, const CommandRecord& command) {
  if (layer.Is<qir::BoxNmsLimitLayer>()) return command.Get<BoxNmsParams>().outNumRois;
  uint32_t count;
  const auto params = command.Get<ProposalParams>();
  static_assert(sizeof(params.reserved) == sizeof(count));
  std::memcpy(&count, params.reserved, sizeof(count));
  return count;
}

}  // namespace

bool HasMutableLayer(const dla::CompiledResult& result) {
  if (!result.mTargetData || !result.mTargetData->mGraph) return false;
  const qir::Graph& graph = GetQirGraph(result);
  return std::any_of(graph.begin(), graph.end(), IsMutable);
}

bool ShapeEstimator(dla::CompiledResult& result, Commands commands) {
  if (commands.empty()) {
    LogError("ShapeEstimator: Estimating null command buffer");
    return false;
  }
  return VisitMutableLayer(result, commands, "ShapeEstimator", "estimate",
                           [&result](const qir::Layer& layer, const CommandRecord&) {
                             const auto count = EstimateResultCount(result, layer);
                             return count && SetResultCount(result, layer, *count);
                           });
}

// Adapts the commands of all layers with dynamic shapes to the shapes of this inference. `patcher`
// changes a single command. Returns false and logs an error if it can't change one of them.
bool CodePatcher(dla::CompiledResult& result, Commands commands, const VPUCompiledOptions& options,
                 const LayerPatcher& patcher) {
  if (commands.empty()) {
    LogError("CodePatcher: Patching null command buffer");
    return false;
  }
  const bool isPatched = ForEachCommand(
      result, commands, "CodePatcher", [&](const qir::Layer& layer, CommandRecord& command) {
        // Layers with known shapes keep their commands.
        if (!IsDynamic(layer)) return true;
        if (patcher && patcher(layer, command, result.mMemoryMap, options)) return true;
        LogError("Failed to patch command for dynamic layer {}", layer.GetKindName());
        return false;
      });
  if (!isPatched) LogError("CodePatcher: Patch command fail");
  return isPatched;
}

bool ShapeObtainer(dla::CompiledResult& result, Commands commands) {
  if (commands.empty()) {
    LogError("ShapeObtainer: querying null command buffer");
    return false;
  }
  return VisitMutableLayer(result, commands, "ShapeObtainer", "obtain",
                           [&result](const qir::Layer& layer, const CommandRecord& command) {
                             return SetResultCount(result, layer, ReadResultCount(layer, command));
                           });
}

}  // namespace quiren::platforms::vpu
