#include "proprietary/backends/vpu/support/VpuSupportChecker.h"

#include "compiler/LayerCopier.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/passes/Pipeline.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Returns why there is no command for the layer as it is.
Failure FindFailureOfCommand(const Layer& layer, const LocalMemory& memory) {
  CommandRecord record;
  return PlanCommand(layer, memory, record);
}

// Runs the passes on a copy of the layer, which can turn it into several layers. Returns why there
// is no command for one of them.
Failure FindFailureAfterPasses(const Layer& layer, const LocalMemory& memory) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  const auto addInput = [&](const Tensor& operand) {
    return graph.AddInput(operand.shape, {static_cast<uint32_t>(graph.inputs.size()), 0, true});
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

}  // namespace

VpuSupportChecker::VpuSupportChecker(compiler::TargetId::Kind target,
                                     const CompilerOptions& compilerOptions,
                                     const Graph& checkedGraph)
    : SupportChecker("VPU", compilerOptions, checkedGraph),
      hasFpu_(target == compiler::TargetId::VPU_FPU),
      memory_(GetLocalMemory(GetHardware(compilerOptions, target))) {}

void VpuSupportChecker::VisitLayer(const Layer& layer) {
  Dispatch(layer, [&]<typename T>(const T& concrete) {
    constexpr bool kHasRule = requires(LayerReport & report) { Check(concrete, report); };
    if constexpr (!kHasRule) {
      SupportChecker::VisitLayer(layer);
    } else {
      LayerReport report(*this, layer, hasFpu_, memory_.GetSmaller().size);
      if (kNeedsFpu<T> && !hasFpu_) {
        constexpr std::string_view kSuffix = "Layer";
        const std::string_view name = layer.GetKindName();
        return report.Reject("false VPU does not support {} on this platform",
                             name.substr(0, name.size() - kSuffix.size()));
      }

      // Custom layers check their tensors themselves. A CropAndResizeLayer is never supported.
      constexpr bool kIsCustom = std::is_base_of_v<CustomBase, T>;
      constexpr bool kIsRefused = std::is_same_v<T, CropAndResizeLayer>;
      if (!kIsCustom && !kIsRefused && !report.CheckTensors(kTakesAnyRank<T>)) return;
      Check(concrete, report);

      // Whether there is a command. For operations on images, Check has found that out already.
      if (!report.IsSupported() || std::is_same_v<T, CVCommonLayer>) return;
      const Failure failure =
          kIsCustom ? FindFailureOfCommand(layer, memory_) : FindFailureAfterPasses(layer, memory_);
      report.Need(failure.empty(), "{}", failure);
    }
  });
}

}  // namespace quiren::vpu
