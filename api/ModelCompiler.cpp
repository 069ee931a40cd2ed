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

// A report on the layers that no target can run.
struct TargetReport {
  size_t layerCount = 0;
  std::string text;  // the layers, each with the reasons of all targets
};

TargetReport ReportUnsupportedLayers(const qir::Module& module, const CompilerOptions& options) {
  // All graphs have to be valid, because targets also look into the graphs that an IfLayer runs.
  if (!llvm::all_of(module.graphs, [](const auto& graph) { return graph->Verify(); })) {
    LogError("Fail to verify the given graph");
    return {};
  }

  const qir::Graph& graph = *module.GetMainGraph();
  const compiler::TargetList targets = compiler::CreateTargets(options);
  const std::vector<bool> supported = compiler::QuerySupportedLayers(targets, graph);
  std::vector<std::string> reasons(graph.size());  // one for each layer, as are the lists below
  for (const auto& target : targets) {
    const std::vector<std::string> targetReasons = target->GetUnsupportedReasons(graph);
    for (size_t i = 0; i < std::min(reasons.size(), targetReasons.size()); ++i) {
      if (!supported[i]) reasons[i] += targetReasons[i];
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

void LogReport(const TargetReport& report) {
  if (report.text.empty()) return;
  LogError("Target report:");
  LogError("{}", report.text);
}

// A model can allow half precision instead of Float32, but doesn't demand it. If no target can run
// some layer in half precision, or if some tensor can't be converted, the whole network is computed
// in Float32. Returns the options for that.
CompilerOptions KeepFloat32(CompilerOptions options) {
  LogWarning("Not all of the network can be in half precision: the network stays in Float32");
  options.relaxFp32 = false;
  return options;
}

// Returns the report with fewer layers, or `second` if `first` is empty. The shorter one says more
// about what is really missing: the attempt in Float32, for instance, can fail for many layers just
// because a target has only half precision.
TargetReport ChooseShorterReport(TargetReport first, TargetReport second) {
  const bool isFirst = first.layerCount != 0 && first.layerCount <= second.layerCount;
  return isFirst ? std::move(first) : std::move(second);
}

// Converts the model into a new graph, since the compiler changes the one that it gets, and
// compiles it. `report` has the layers that made an earlier attempt fail, or is empty. If it is
// empty, or if this attempt fails for fewer layers, `report` is replaced.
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
    report = ChooseShorterReport(std::move(report), ReportUnsupportedLayers(module, options));
  }
  return status;
}

// Compiles the model at the optimisation level of `options`: in half precision if that is allowed,
// and otherwise, or if that fails, in Float32.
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

// Returns for each of the `count` operations whether it was converted into layers. `module` has an
// UnknownLayer for an operation that wasn't. An operation that runs other graphs is converted only
// if all of their operations are.
//
// This has to be asked before the compiler's passes run. They remove unknown layers whose results
// aren't used, but a compilation refuses the model because of them all the same.
std::vector<bool> FindConvertedOperations(const qir::Module& module, size_t count) {
  std::set<const qir::Graph*> incomplete;  // graphs with an unknown layer
  const auto isIncomplete = [&](const qir::Layer& layer) {
    const auto* control = layer.As<qir::ControlFlowBase>();
    return layer.Is<qir::UnknownLayer>() ||
           (control && (incomplete.contains(control->subgraphs.first.Get()) ||
                        incomplete.contains(control->subgraphs.second.Get())));
  };
  // The main graph comes first in the module. Each other graph comes after those that it runs.
  for (const auto& graph : llvm::drop_begin(module.graphs)) {
    if (llvm::any_of(*graph, isIncomplete)) incomplete.insert(graph.get());
  }
  std::vector<bool> operations(count, true);
  for (const qir::Layer& layer : *module.GetMainGraph()) {
    if (isIncomplete(layer)) operations[layer.origin->operation] = false;
  }
  return operations;
}

struct SupportedOperations {
  std::vector<bool> operations;  // for each operation whether it can run
  TargetReport report;
};

// Runs the first passes of a compilation, which prepare the graph, and asks the targets which of
// the layers they support.
SupportedOperations FindSupportedOperations(const ModelBuilder& model,
                                            const CompilerOptions& options) {
  SupportedOperations result;
  result.operations.resize(model.graph.operations.size());
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/true, module)) return result;
  std::vector<bool> converted = FindConvertedOperations(module, result.operations.size());

  const TraceSection section("CompilerBase::GetSupportTable");
  const qir::Graph& graph = *module.GetMainGraph();
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    result.report = ReportUnsupportedLayers(module, options);
    return result;
  }

  // An operation can run if targets support all the layers that the passes have left of it.
  const std::vector<bool> supportedLayers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  result.operations = std::move(converted);
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    const bool isSupported = supportedLayers[i++];
    if (!isSupported && layer.origin && layer.origin->operation < result.operations.size()) {
      result.operations[layer.origin->operation] = false;
    }
  }
  if (std::ranges::count(supportedLayers, false)) {
    result.report = ReportUnsupportedLayers(module, options);
  }
  return result;
}

}  // namespace

bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime) {
  TargetReport report;
  CompileStatus status = TryLevel(model, options, runtime, report);

  // If some layer can't be compiled, another optimisation level may help. Level 1 simplifies the
  // graph. Level 2 also computes layers whose inputs are constants. Both can remove the layer, and
  // QuerySupportedOperations has assumed level 2, whatever the caller has chosen since then. But if
  // level 2 can compute only some of these layers, it leaves others with constant inputs, which few
  // targets support. Level 1 avoids that.
  constexpr int kSimplify = 1, kSimplifyAndFold = 2;
  for (const uint8_t level : {kSimplifyAndFold, kSimplify}) {
    if (status != CompileStatus::kNoExecPlan && status != CompileStatus::kTargetCodeGen) break;
    if (level == options.optimizationLevel) continue;
    LogWarning("The network doesn't compile: trying level {}", level);
    CompilerOptions other = options;
    other.optimizationLevel = level;
    status = TryLevel(model, other, runtime, report);
  }
  if (status == CompileStatus::kSuccess) return true;
  LogError("Compile error: {}", fmt::streamed(status));
  LogReport(report);
  return false;
}

std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options) {
  SupportedOperations result = FindSupportedOperations(model, options);
  // CompileModel tries Float32, too, if half precision fails.
  if (result.report.layerCount != 0 && options.RelaxFp32ViaBridging()) {
    SupportedOperations inFloat32 = FindSupportedOperations(model, KeepFloat32(options));
    if (inFloat32.report.layerCount < result.report.layerCount) result = std::move(inFloat32);
  }
  if (std::ranges::count(result.operations, false)) LogReport(result.report);
  return result.operations;
}

}  // namespace quiren
