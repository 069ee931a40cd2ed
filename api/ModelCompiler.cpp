#include "api/ModelCompiler.h"

#include <algorithm>
#include <sstream>

#include "api/InterfaceFrame.h"
#include "api/mapping/ModelConverter.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "qir/Context.h"
#include "qir/Dump.h"

namespace quiren {
namespace {

using compiler::CompileStatus;

// Says of every layer that no target takes what each of them has against it.
void ReportUnsupportedLayers(const qir::Graph& graph, const CompilerOptions& options) {
  if (!graph.Verify()) return LogError("Fail to verify the given graph");
  const compiler::TargetList targets = compiler::CreateTargets(options);
  const std::vector<bool> supported = compiler::QuerySupportedLayers(targets, graph);
  std::vector<std::string> reasons(graph.size());
  for (const auto& target : targets) {
    const std::vector<std::string> ofTarget = target->GetUnsupportedReasons(graph);
    for (size_t i = 0; i < std::min(reasons.size(), ofTarget.size()); ++i) {
      if (!supported[i]) reasons[i] += ofTarget[i];
    }
  }
  std::string report;
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    if (!reasons[i].empty()) {
      report += fmt::format("QIR[{}]: {}\n{}", i, qir::GetLayerLabel(layer), reasons[i]);
    }
    ++i;
  }
  if (report.empty()) return;
  LogError("Target report:");
  LogError("{}", report);
}

}  // namespace

bool CompileModel(const ModelBuilder& model,
                  const std::vector<std::vector<OperandRecord>>& subgraphOperands,
                  const CompilerOptions& options, Runtime& runtime) {
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, subgraphOperands, /*allowUnknown=*/false, module)) return false;

  std::ostringstream plan;
  CompileStatus status;
  {
    const TraceSection section("CompilerBase::Compile");
    status = compiler::Compile(compiler::BuildQirPipeline(options), module, options, runtime, plan);
  }
  if (const std::string text = plan.str(); !text.empty()) {
    LogInfo("Execution plan:");
    LogInfo("{}", text);
  }
  if (status == CompileStatus::kSuccess) return true;
  LogMessage(Severity::kError).stream() << "Compile error: " << status;
  if (status == CompileStatus::kNoExecPlan) {
    ReportUnsupportedLayers(*module.GetMainGraph(), options);
  }
  return false;
}

std::vector<bool> QuerySupportedOperations(
    const ModelBuilder& model, const std::vector<std::vector<OperandRecord>>& subgraphOperands,
    const CompilerOptions& options) {
  const std::vector<bool> none(model.graph.operations.size());
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, subgraphOperands, /*allowUnknown=*/true, module)) return none;

  const TraceSection section("CompilerBase::GetSupportTable");
  const qir::Graph& graph = *module.GetMainGraph();
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    ReportUnsupportedLayers(graph, options);
    return none;
  }
  const std::vector<bool> layers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  std::vector<bool> operations(model.graph.operations.size(), true);
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    const bool isSupported = layers[i++];
    if (!isSupported && layer.origin && layer.origin->operation < operations.size()) {
      operations[layer.origin->operation] = false;
    }
  }
  if (std::ranges::count(operations, false)) ReportUnsupportedLayers(graph, options);
  return operations;
}

}  // namespace quiren
