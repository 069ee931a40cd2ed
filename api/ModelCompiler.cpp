#include "api/ModelCompiler.h"

#include <fmt/ostream.h>

#include <algorithm>
#include <set>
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
using compiler::MayTryInFloat32;

// Which layers no target takes, and what each of them has against it.
struct TargetReport {
  size_t layerCount = 0;
  std::string text;
};

TargetReport ReportUnsupportedLayers(const qir::Module& module, const CompilerOptions& options) {
  // Targets look into the branches of an If, too.
  if (!llvm::all_of(module.graphs, [](const auto& graph) { return graph->Verify(); })) {
    LogError("Fail to verify the given graph");
    return {};
  }
  const qir::Graph& graph = *module.GetMainGraph();
  const compiler::TargetList targets = compiler::CreateTargets(options);
  const std::vector<bool> supported = compiler::QuerySupportedLayers(targets, graph);
  std::vector<std::string> reasons(graph.size());
  for (const auto& target : targets) {
    const std::vector<std::string> ofTarget = target->GetUnsupportedReasons(graph);
    for (size_t i = 0; i < std::min(reasons.size(), ofTarget.size()); ++i) {
      if (!supported[i]) reasons[i] += ofTarget[i];
    }
  }
  TargetReport report;
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    if (!reasons[i].empty()) {
      ++report.layerCount;
      report.text += fmt::format("QIR[{}]: {}\n{}", i, qir::GetLayerLabel(layer), reasons[i]);
    }
    ++i;
  }
  return report;
}

void Log(const TargetReport& report) {
  if (report.text.empty()) return;
  LogError("Target report:");
  LogError("{}", report.text);
}

// Half precision is no more than a wish: where some layer has no target in it, or some tensor can't
// be converted, the whole network stays as the model has it. The passes have changed the graph by
// then, so all starts anew. Where that fails, too, the attempt that came further tells more: many a
// target has nothing against a layer but its Float32.
CompilerOptions KeepFloat32(CompilerOptions options) {
  LogWarning("Not all of the network can be in half precision: the network stays in Float32");
  options.relaxFp32 = false;
  return options;
}

TargetReport TakeShorter(TargetReport first, TargetReport second) {
  const bool isFirst = first.layerCount != 0 && first.layerCount <= second.layerCount;
  return isFirst ? std::move(first) : std::move(second);
}

// `report` is that of an attempt before.
CompileStatus TryToCompile(const ModelBuilder& model, const CompilerOptions& options,
                           Runtime& runtime, TargetReport& report) {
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
  if (status == CompileStatus::kNoExecPlan) {
    report = TakeShorter(std::move(report), ReportUnsupportedLayers(module, options));
  }
  return status;
}

CompileStatus TryLevel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime,
                       TargetReport& report) {
  CompileStatus status = TryToCompile(model, options, runtime, report);
  if (!MayTryInFloat32(options, status)) return status;
  status = TryToCompile(model, KeepFloat32(options), runtime, report);
  if (status == CompileStatus::kSuccess && !report.text.empty()) {
    LogInfo("Against half precision:\n{}", report.text);
  }
  return status;
}

// For each operation whether the compilation can convert it. It refuses a model because of those
// that became placeholders, here or in a model that they run, even when nobody reads their results:
// passes have dropped those by the time targets are asked.
std::vector<bool> FindConvertibleOperations(const qir::Module& module, size_t count) {
  std::set<const qir::Graph*> incomplete;
  const auto isIncomplete = [&](const qir::Layer& layer) {
    const auto* control = layer.As<qir::ControlFlowBase>();
    return layer.Is<qir::UnknownLayer>() ||
           (control && (incomplete.contains(control->subgraphs.first.Get()) ||
                        incomplete.contains(control->subgraphs.second.Get())));
  };
  // Each graph stands behind those that it runs, but the main one.
  for (const auto& graph : llvm::drop_begin(module.graphs)) {
    if (llvm::any_of(*graph, isIncomplete)) incomplete.insert(graph.get());
  }
  std::vector<bool> operations(count, true);
  for (const qir::Layer& layer : *module.GetMainGraph()) {
    if (isIncomplete(layer)) operations[layer.origin->operation] = false;
  }
  return operations;
}

// For each operation whether it can run, and what speaks against the others.
struct SupportedOperations {
  std::vector<bool> operations;
  TargetReport report;
};

SupportedOperations FindSupportedOperations(const ModelBuilder& model,
                                            const CompilerOptions& options) {
  SupportedOperations result;
  result.operations.resize(model.graph.operations.size());
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/true, module)) return result;
  std::vector<bool> convertible = FindConvertibleOperations(module, result.operations.size());

  const TraceSection section("CompilerBase::GetSupportTable");
  const qir::Graph& graph = *module.GetMainGraph();
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    result.report = ReportUnsupportedLayers(module, options);
    return result;
  }
  const std::vector<bool> layers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  result.operations = std::move(convertible);
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    const bool isSupported = layers[i++];
    if (!isSupported && layer.origin && layer.origin->operation < result.operations.size()) {
      result.operations[layer.origin->operation] = false;
    }
  }
  if (std::ranges::count(layers, false)) result.report = ReportUnsupportedLayers(module, options);
  return result;
}

}  // namespace

bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime) {
  TargetReport report;
  CompileStatus status = TryLevel(model, options, runtime, report);
  // Layers that no target takes as they are may do without each other, or be computed beforehand.
  // The support query, which is asked before anyone chooses a level, counts on level 2 for it. But
  // where only some are computed, others are left to constants alone, which few targets take.
  for (const uint8_t level : {2, 1}) {
    if (status != CompileStatus::kNoExecPlan && status != CompileStatus::kTargetCodeGen) break;
    if (level == options.optimizationLevel) continue;
    LogWarning("The network doesn't compile: trying level {}", level);
    CompilerOptions other = options;
    other.optimizationLevel = level;
    status = TryLevel(model, other, runtime, report);
  }
  if (status == CompileStatus::kSuccess) return true;
  LogError("Compile error: {}", fmt::streamed(status));
  Log(report);
  return false;
}

std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options) {
  SupportedOperations result = FindSupportedOperations(model, options);
  if (result.report.layerCount != 0 && options.RelaxFp32ViaBridging()) {
    SupportedOperations inFloat32 = FindSupportedOperations(model, KeepFloat32(options));
    if (inFloat32.report.layerCount < result.report.layerCount) result = std::move(inFloat32);
  }
  if (std::ranges::count(result.operations, false)) Log(result.report);
  return result.operations;
}

}  // namespace quiren
