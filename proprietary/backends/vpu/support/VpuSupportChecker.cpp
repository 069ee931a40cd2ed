#include "proprietary/backends/vpu/support/VpuSupportChecker.h"

#include "compiler/LayerCopier.h"
#include "proprietary/backends/vpu/Hardware.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/passes/Pipeline.h"
#include "proprietary/backends/vpu/support/Rules.h"

namespace quiren::vpu {
namespace {

using namespace qir;

Failure FindFailureOfCommand(const Layer& layer, const LocalMemory& memory) {
  CommandRecord record;
  return PlanCommand(layer, memory, record);
}

// What is against the commands for what the passes make of the layer. They get a copy.
Failure FindFailure(const Layer& layer, const LocalMemory& memory) {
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
  for (const Layer& command : graph) {
    Failure failure = FindFailureOfCommand(command, memory);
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
        constexpr std::string_view kName = "Layer";
        const std::string_view name = layer.GetKindName();
        return report.Reject("false VPU does not support {} on this platform",
                             name.substr(0, name.size() - kName.size()));
      }
      constexpr bool kIsCustom = std::is_base_of_v<CustomBase, T>;
      constexpr bool kIsRefused = std::is_same_v<T, CropAndResizeLayer>;  // whatever it reads
      if (!kIsCustom && !kIsRefused && !report.CheckTensors(kTakesAnyRank<T>)) return;
      Check(concrete, report);
      // What speaks against the records of operations on pictures is part of their rule.
      if (!report.IsSupported() || std::is_same_v<T, CVCommonLayer>) return;
      const Failure failure =
          kIsCustom ? FindFailureOfCommand(layer, memory_) : FindFailure(layer, memory_);
      report.Need(failure.empty(), "{}", failure);
    }
  });
}

}  // namespace quiren::vpu
