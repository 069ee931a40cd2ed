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

// Checks what most kinds of layers need. `T` is the class of the layer. Returns false if the layer
// needs no further checks, because it is unsupported in any case.
template <typename T>
bool PassesCommonChecks(LayerReport& report) {
  if (kNeedsFpu<T> && !report.hasFpu) {
    RejectWithoutFpu(report);
    return false;
  }

  // Some layers don't need CheckTensors(): for custom layers, Check() checks the tensors itself,
  // and it rejects each CropAndResizeLayer, whatever its tensors are.
  if (kIsCustom<T> || std::is_same_v<T, CropAndResizeLayer>) return true;
  return report.CheckTensors(/*takesAnyRank=*/kTakesAnyRank<T>);
}

// Rejects the layer if the engines can't make a command for it. `T` is the class of the layer.
template <typename T>
void CheckCommand(const LocalMemory& memory, LayerReport& report) {
  // For operations on images, the checks of Check() are enough.
  if (std::is_same_v<T, CVCommonLayer>) return;

  // Custom layers are checked as they are, other layers after the passes have changed them.
  const Failure failure = kIsCustom<T> ? FindFailureOfCommand(report.layer, memory)
                                       : FindFailureAfterPasses(report.layer, memory);
  report.Need(failure.empty(), "{}", failure);
}

// Whether Rules.h has a function Check() for layers of the class `T`.
template <typename T>
concept HasRules = requires(const T& layer, LayerReport& report) { Check(layer, report); };

// Adds to `report` why the DSP can't run the layer, if it can't. `T` is the class of the layer.
template <typename T>
void CheckLayer(const T& layer, const LocalMemory& memory, LayerReport& report) {
  if (!PassesCommonChecks<T>(report)) return;
  Check(layer, report);  // the rules for this kind of layer
  if (report.IsSupported()) CheckCommand<T>(memory, report);
}

}  // namespace

VpuSupportChecker::VpuSupportChecker(compiler::TargetId::Kind target,
                                     const CompilerOptions& compilerOptions,
                                     const Graph& checkedGraph)
    : SupportChecker("VPU", compilerOptions, checkedGraph),
      hasFpu_(target == compiler::TargetId::VPU_FPU),
      memory_(GetLocalMemory(GetHardware(compilerOptions, target))) {}

// Finds out whether the DSP can run a layer. Rules.h has rules for each kind of layer that the DSP
// can run.
void VpuSupportChecker::VisitLayer(const Layer& layer) {
  // Dispatch() converts the layer to its own class `T`, such as Conv2DLayer.
  Dispatch(layer, [&]<typename T>(const T& concreteLayer) {
    if constexpr (HasRules<T>) {
      LayerReport report(*this, layer, hasFpu_, memory_.GetSmallerBank().size);
      CheckLayer(concreteLayer, memory_, report);
    } else {
      SupportChecker::VisitLayer(layer);  // marks the layer as unsupported
    }
  });
}

}  // namespace quiren::vpu
