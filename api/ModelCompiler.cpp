#include "api/ModelCompiler.h"

#include <fmt/ostream.h>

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

// Half precision is no more than a wish: where some layer has no target in it, or some tensor can't
// be converted, the whole network stays as the model has it. The passes have changed the graph by
// then, so all starts anew.
bool MayTryInFloat32(const CompilerOptions& options) { return options.RelaxFp32ViaBridging(); }
bool MayTryInFloat32(const CompilerOptions& options, CompileStatus status) {
  return MayTryInFloat32(options) &&
         (status == CompileStatus::kNoExecPlan || status == CompileStatus::kCreateAdapterGraphs);
}

CompilerOptions KeepFloat32(CompilerOptions options) {
  LogWarning("Not all of the network can be in half precision: the network stays in Float32");
  options.relaxFp32 = false;
  return options;
}

CompileStatus TryToCompile(const ModelBuilder& model, const CompilerOptions& options,
                           Runtime& runtime) {
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/false, module)) {
    return CompileStatus::kInvalidModule;
  }

  std::ostringstream plan;
  CompileStatus status;
  {
    const TraceSection section("CompilerBase::Compile");
    status = compiler::Compile(module, options, runtime, &plan);
  }
  if (const std::string text = plan.str(); !text.empty()) {
    LogInfo("Execution plan:");
    LogInfo("{}", text);
  }
  if (status == CompileStatus::kSuccess) return status;
  if (MayTryInFloat32(options, status)) return status;
  LogError("Compile error: {}", fmt::streamed(status));
  if (status == CompileStatus::kNoExecPlan) {
    ReportUnsupportedLayers(*module.GetMainGraph(), options);
  }
  return status;
}

}  // namespace

bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime) {
  const CompileStatus status = TryToCompile(model, options, runtime);
  if (MayTryInFloat32(options, status)) {
    return CompileModel(model, KeepFloat32(options), runtime);
  }
  return status == CompileStatus::kSuccess;
}

std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options) {
  const std::vector<bool> none(model.graph.operations.size());
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/true, module)) return none;

  const TraceSection section("CompilerBase::GetSupportTable");
  const qir::Graph& graph = *module.GetMainGraph();
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    ReportUnsupportedLayers(graph, options);
    return none;
  }
  const std::vector<bool> layers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  if (std::ranges::count(layers, false) && MayTryInFloat32(options)) {
    return QuerySupportedOperations(model, KeepFloat32(options));
  }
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
