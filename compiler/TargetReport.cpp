#include "compiler/TargetReport.h"

#include "common/Log.h"
#include "compiler/TargetRegistry.h"
#include "qir/Dump.h"

namespace quiren::compiler {

TargetReport ReportUnsupportedLayers(const qir::Module& module, const CompilerOptions& options) {
  // All graphs have to be valid, because targets also look into the graphs that an IfLayer runs.
  if (!llvm::all_of(module.graphs, [](const auto& graph) { return graph->Verify(); })) {
    LogError("Fail to verify the given graph");
    return {};
  }

  const qir::Graph& graph = *module.GetMainGraph();
  const TargetList targets = CreateTargets(options);
  const std::vector<bool> supported = QuerySupportedLayers(targets, graph);
  const std::vector<std::string> reasons = QueryUnsupportedReasons(targets, graph);

  // List the layers that no target can run, each with the reasons of all targets.
  TargetReport report;
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    if (!supported[i] && !reasons[i].empty()) {
      ++report.layerCount;
      report.text += fmt::format("QIR[{}]: {}\n{}", i, qir::GetLayerLabel(layer), reasons[i]);
    }
    ++i;
  }
  return report;
}

TargetReport ChooseShorterReport(TargetReport first, TargetReport second) {
  const bool isFirst = first.layerCount != 0 && first.layerCount <= second.layerCount;
  return isFirst ? std::move(first) : std::move(second);
}

}  // namespace quiren::compiler
