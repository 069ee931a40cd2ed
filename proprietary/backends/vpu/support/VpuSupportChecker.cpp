#include "proprietary/backends/vpu/support/VpuSupportChecker.h"

#include "compiler/LayerCopier.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/passes/Pipeline.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Returns why the DSP has no command for the layer, or an empty text if it has one.
Failure FindFailureOfCommand(const Layer& layer, const LocalMemory& memory) {
  CommandRecord record;
  return PlanCommand(layer, memory, record);
}

// Returns why the DSP has no command for the layer after the passes have changed it, or an empty
// text if it has one. Runs the passes on a copy of the layer. They can turn it into several layers,
// and each of them needs a command.
Failure FindFailureAfterPasses(const Layer& layer, const LocalMemory& memory) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();

  // Makes a graph that has only this layer. Operands that aren't constant become inputs of the
  // graph, as if they came from the caller.
  const auto addInput = [&](const Tensor& operand) {
    const auto position = static_cast<uint32_t>(graph.inputs.size());
    return graph.AddInput(operand.shape, IOLink(position, /*linkId=*/0, /*frontend=*/true));
  };
  if (!compiler::LayerCopier(context.GetModule()).Copy(layer, graph, addInput)) {
    return "unsupported operation";
  }

  qir::PassPipeline passes;
  AddLayerPasses(passes);
  for (const auto& pass : passes.passes) {
    if (!pass->Run(graph)) return std::string(pass->name) + " fails";
  }
  for (const Layer& result : graph) {
    Failure failure = FindFailureOfCommand(result, memory);
    if (!failure.empty()) return failure;
  }
  return {};
}

// Rejects a layer that only a DSP with an FPU supports. The message has the name of the layer
// without "Layer" at its end.
void RejectWithoutFpu(LayerReport& report) {
  constexpr std::string_view kSuffix = "Layer";
  const std::string_view name = report.layer.GetKindName();
  report.Reject("false VPU does not support {} on this platform",
                name.substr(0, name.size() - kSuffix.size()));
}

template <typename T>
constexpr bool kIsCustom = std::is_base_of_v<CustomBase, T>;

// Whether VisitLayer() checks the tensors of a layer before it calls Check(). The Check() functions
// of custom layers do that themselves. A CropAndResizeLayer is never supported, whatever its
// tensors are.
template <typename T>
constexpr bool kNeedsTensorChecks = !kIsCustom<T> && !std::is_same_v<T, CropAndResizeLayer>;

// Whether VisitLayer() finds out if there is a command for a layer that has passed Check(). For
// operations on images, the checks of Check() are enough.
template <typename T>
constexpr bool kNeedsCommandCheck = !std::is_same_v<T, CVCommonLayer>;

}  // namespace

VpuSupportChecker::VpuSupportChecker(compiler::TargetId::Kind target,
                                     const CompilerOptions& compilerOptions,
                                     const Graph& checkedGraph)
    : SupportChecker("VPU", compilerOptions, checkedGraph),
      hasFpu_(target == compiler::TargetId::VPU_FPU),
      memory_(GetLocalMemory(GetHardware(compilerOptions, target))) {}

// Finds out whether the DSP can run a layer. Three things decide about that: what most layers need,
// the rules for this kind of layer, which are functions Check(), and whether the engines can make a
// command.
void VpuSupportChecker::VisitLayer(const Layer& layer) {
  Dispatch(layer, [&]<typename T>(const T& concrete) {
    constexpr bool kHasRule = requires(LayerReport& report) { Check(concrete, report); };
    if constexpr (!kHasRule) {
      SupportChecker::VisitLayer(layer);  // marks the layer as unsupported
    } else {
      // What most layers need.
      LayerReport report(*this, layer, hasFpu_, memory_.GetSmallerBank().size);
      if (kNeedsFpu<T> && !hasFpu_) return RejectWithoutFpu(report);
      if (kNeedsTensorChecks<T> && !report.CheckTensors(kTakesAnyRank<T>)) return;

      // The rules for this kind of layer.
      Check(concrete, report);
      if (!report.IsSupported() || !kNeedsCommandCheck<T>) return;

      // Whether there is a command. The passes don't change custom layers.
      const Failure failure = kIsCustom<T> ? FindFailureOfCommand(layer, memory_)
                                           : FindFailureAfterPasses(layer, memory_);
      report.Need(failure.empty(), "{}", failure);
    }
  });
}

}  // namespace quiren::vpu
