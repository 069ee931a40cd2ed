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

// Removes the first command from `commands`, and returns it. Returns nullptr and logs an error if
// there is none. The error begins with `nameInLog`.
CommandRecord* RemoveFirstCommand(Commands& commands, std::string_view nameInLog) {
  if (commands.empty()) {
    LogError("{}: there are fewer commands than layers", nameInLog);
    return nullptr;
  }
  CommandRecord* command = &commands.front();
  commands = commands.subspan(1);
  return command;
}

void LogSecondMutableLayer(const dla::CompiledResult& result, std::string_view caller) {
  std::ostringstream summary;
  GetQirGraph(result).PrintSummary(summary);
  LogError("Could not estimate qir graph: {}", summary.str());
  LogError("{}: mutable layer should have a dedicated qir subgraph", caller);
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

// Returns how many boxes a GenerateProposalsLayer without a limit of its own can return. The
// compiler's limit is the number of scores for one image, minus 1. For example, `scores`
// {1, 10, 10, 9} gives 10 * 10 * 9 - 1 = 899.
std::optional<uint64_t> GetMaxProposals(const qir::Dimensions& scores) {
  using qir::Dimensions;
  const std::optional<Dimensions> dims = qir::TryNormalizeTo4D(scores);
  if (!dims) return std::nullopt;
  const Dimensions imageScores = {(*dims)[Dimensions::H], (*dims)[Dimensions::W],
                                  (*dims)[Dimensions::C]};
  const std::optional<uint64_t> count = imageScores.GetNumElements64();
  if (!count || *count == 0) return std::nullopt;
  return *count - 1;
}

// Returns how many boxes a BoxNmsLimitLayer can return: one for each score. `scores` is {boxes,
// classes}, since each box has a score for each class.
std::optional<uint64_t> GetMaxNmsBoxes(const qir::Dimensions& scores) {
  if (scores.size() < 2) return std::nullopt;
  const uint64_t boxes = scores[0], classes = scores[1];
  return boxes * classes;
}

// Returns how many boxes `layer`, a BoxNmsLimitLayer or a GenerateProposalsLayer, can return at
// most. Returns std::nullopt if that depends on scores whose dimensions are unknown or wrong.
std::optional<uint64_t> EstimateResultCount(const dla::CompiledResult& result,
                                            const qir::Layer& layer) {
  constexpr uint32_t kScores = 0;  // input 0 has the scores, in both kinds of layers
  const std::optional<qir::Dimensions> scores = GetRuntimeDims(result, layer.GetInput(kScores));
  if (layer.Is<qir::BoxNmsLimitLayer>()) {
    return scores ? GetMaxNmsBoxes(*scores) : std::nullopt;
  }

  // A GenerateProposalsLayer can have a limit of its own. Otherwise, the limit depends on how many
  // scores an image has.
  const int32_t ownLimit = layer.As<qir::GenerateProposalsLayer>()->postNMSTopN;
  if (ownLimit >= 1) return ownLimit;
  return scores ? GetMaxProposals(*scores) : std::nullopt;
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

// Sets the dimensions of the outputs of `layer`, whose data decides how many boxes it returns.
// Before a run, this assumes as many as there can be. After a run, it reads their number from the
// layer's command. Returns false and logs an error if that fails.
bool SetOutputShapes(dla::CompiledResult& result, const qir::Layer& layer,
                     const CommandRecord& command, bool isAfterRun) {
  const std::optional<uint64_t> count =
      isAfterRun ? ReadResultCount(layer, command) : EstimateResultCount(result, layer);
  if (count && SetResultCount(result, layer, *count)) return true;
  LogError("Failed to {} output shape for mutable layer {}", isAfterRun ? "obtain" : "estimate",
           layer.GetKindName());
  return false;
}

// Finds the result's mutable layer, that is, a layer whose data decides how many boxes it returns.
// Sets the dimensions of its outputs: before a run the largest possible ones, and after a run the
// actual ones. Returns false and logs an error if that fails.
bool SetMutableShapes(dla::CompiledResult& result, Commands commands, bool isAfterRun) {
  const std::string_view caller = isAfterRun ? "ShapeObtainer" : "ShapeEstimator";  // for the log
  bool wasFound = false;
  for (const qir::Layer& layer : GetQirGraph(result)) {
    // Each layer has one command, in the same order, except output layers, which have none.
    if (layer.Is<qir::OutputLayer>()) continue;
    const CommandRecord* command = RemoveFirstCommand(commands, caller);
    if (!command) return false;

    if (!IsMutable(layer)) {
      LogInfo("{}: Skip non-mutable layer", caller);
      continue;
    }
    if (wasFound) {  // a result can only have one mutable layer
      LogSecondMutableLayer(result, caller);
      return false;
    }
    wasFound = true;
    if (!SetOutputShapes(result, layer, *command, isAfterRun)) return false;
  }
  return true;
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
  return SetMutableShapes(result, commands, /*isAfterRun=*/false);
}

// Calls `patcher` for the command of each layer with dynamic shapes. `commands` are in the order of
// the layers. Returns false and logs an error if one of them can't be changed.
static bool PatchDynamicLayers(const dla::CompiledResult& result, Commands commands,
                               const VPUCompiledOptions& options, const LayerPatcher& patcher) {
  for (const qir::Layer& layer : GetQirGraph(result)) {
    if (layer.Is<qir::OutputLayer>()) continue;  // it has no command
    CommandRecord* command = RemoveFirstCommand(commands, /*nameInLog=*/"CodePatcher");
    if (!command) return false;
    if (!IsDynamic(layer)) continue;
    if (!patcher || !patcher(layer, *command, result.mMemoryMap, options)) {
      LogError("Failed to patch command for dynamic layer {}", layer.GetKindName());
      return false;
    }
  }
  return true;
}

// Adapts the commands of all layers with dynamic shapes to the shapes of this inference. `patcher`
// changes a single command. Returns false and logs an error if it can't change one of them.
bool CodePatcher(dla::CompiledResult& result, Commands commands, const VPUCompiledOptions& options,
                 const LayerPatcher& patcher) {
  if (commands.empty()) {
    LogError("CodePatcher: Patching null command buffer");
    return false;
  }
  const bool isPatched = PatchDynamicLayers(result, commands, options, patcher);
  if (!isPatched) LogError("CodePatcher: Patch command fail");
  return isPatched;
}

bool ShapeObtainer(dla::CompiledResult& result, Commands commands) {
  if (commands.empty()) {
    LogError("ShapeObtainer: querying null command buffer");
    return false;
  }
  return SetMutableShapes(result, commands, /*isAfterRun=*/true);
}

}  // namespace quiren::platforms::vpu
