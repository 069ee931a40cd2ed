#include "api/ModelCompiler.h"

#include <fmt/ostream.h>

#include <algorithm>
#include <set>
#include <sstream>

#include "api/InterfaceFrame.h"
#include "api/mapping/ModelConverter.h"
#include "compiler/Compiler.h"
#include "compiler/TargetRegistry.h"
#include "compiler/TargetReport.h"
#include "qir/Context.h"

namespace quiren {
namespace {

using compiler::CompileStatus;
using compiler::MayTryInFloat32;
using compiler::ReportUnsupportedLayers;
using compiler::TargetReport;

void LogReport(const TargetReport& report) {
  if (report.text.empty()) return;
  LogError("Target report:");
  LogError("{}", report.text);
}

// Logs a warning, and returns the options to compile the whole network in Float32, although the
// model allows half precision. This is needed, for instance, if no target can run some layer in
// half precision.
CompilerOptions KeepFloat32(CompilerOptions options) {
  LogWarning("Not all of the network can be in half precision: the network stays in Float32");
  options.relaxFp32 = false;
  return options;
}

// Compiles the model once. Converts it into a new graph first, since the compiler changes the graph
// that it gets.
//
// If there are layers that no target can run, lists them in `report`. If an earlier attempt has
// left its list there, the shorter list stays, since it tells better what is missing.
CompileStatus TryToCompile(const ModelBuilder& model, const CompilerOptions& options,
                           Runtime& runtime, TargetReport& report) {
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/false, module)) {
    return CompileStatus::kInvalidModule;
  }

  // Compile the graph. `plan` gets the texts that the options ask for, such as a list of which
  // target runs which layers.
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
// and in Float32 otherwise. If half precision fails, normally tries Float32, too, and changes
// `options` to that.
CompileStatus TryLevel(const ModelBuilder& model, CompilerOptions& options, Runtime& runtime,
                       TargetReport& report) {
  CompileStatus status = TryToCompile(model, options, runtime, report);
  if (!MayTryInFloat32(options, status)) return status;
  options = KeepFloat32(std::move(options));
  status = TryToCompile(model, options, runtime, report);
  if (status == CompileStatus::kSuccess && !report.text.empty()) {
    LogInfo("Against half precision:\n{}", report.text);
  }
  return status;
}

// Returns whether a layer stands for an operation that couldn't be converted, or runs a graph that
// has such a layer. `incompleteGraphs` are the graphs that are known to have one.
bool IsIncomplete(const qir::Layer& layer, const std::set<const qir::Graph*>& incompleteGraphs) {
  if (layer.Is<qir::UnknownLayer>()) return true;
  const auto* control = layer.As<qir::ControlFlowBase>();  // an If or While layer
  if (!control) return false;
  const auto& [firstGraph, secondGraph] = control->subgraphs;
  return incompleteGraphs.contains(firstGraph.Get()) ||
         incompleteGraphs.contains(secondGraph.Get());
}

// Returns for each of the model's `count` operations whether it could be converted into layers.
// `module` has an UnknownLayer in place of an operation that couldn't. An operation that runs other
// graphs, such as a loop, counts as converted only if all of their operations are.
//
// An operand can also refer to a model that no operation runs. If that model has an UnknownLayer,
// no operation counts as converted: a compilation converts this model, too, and fails.
//
// Call this before the compiler's passes run. They remove unknown layers whose results aren't used,
// and the operations of these layers would then wrongly count as converted.
std::vector<bool> FindConvertedOperations(const qir::Module& module, size_t count) {
  // Find the incomplete graphs: those with an UnknownLayer, and those with an If or While layer
  // that runs an incomplete graph. `module.graphs` begins with the main graph, which is checked
  // last. Among the others, a graph that a layer runs comes before the graph with this layer.
  std::set<const qir::Graph*> incompleteGraphs;
  const auto graphsWithoutMain = llvm::drop_begin(module.graphs);  // the main graph is the first
  for (const auto& graph : graphsWithoutMain) {
    const auto isIncomplete = [&](const qir::Layer& layer) {
      return IsIncomplete(layer, incompleteGraphs);
    };
    if (llvm::any_of(*graph, isIncomplete)) incompleteGraphs.insert(graph.get());
  }

  const auto isUnused = [](const qir::Graph* graph) { return graph->uses.empty(); };
  if (llvm::any_of(incompleteGraphs, isUnused)) return std::vector<bool>(count, false);

  // The layers of the main graph come from the model's operations. A layer's origin tells which.
  std::vector<bool> isConverted(count, true);
  for (const qir::Layer& layer : *module.GetMainGraph()) {
    if (IsIncomplete(layer, incompleteGraphs)) isConverted[layer.origin->operation] = false;
  }
  return isConverted;
}

// Sets `canRun` to false for each operation that has an unsupported layer. `supportedLayers` has an
// entry for each layer of `graph`, and `canRun` one for each operation of the model.
void ExcludeUnsupportedOperations(const qir::Graph& graph, const std::vector<bool>& supportedLayers,
                                  std::vector<bool>& canRun) {
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    const bool isSupported = supportedLayers[i++];
    // A layer's origin is the operation that it was made for, if that is known.
    const bool hasOperation = layer.origin && layer.origin->operation < canRun.size();
    if (!isSupported && hasOperation) canRun[layer.origin->operation] = false;
  }
}

struct SupportedOperations {
  std::vector<bool> operations;  // for each operation whether it can run
  TargetReport report;
};

// Finds out which operations of the model can run, without compiling it: runs the first passes of a
// compilation, which prepare the graph, and asks the targets which of the layers they support.
SupportedOperations FindSupportedOperations(const ModelBuilder& model,
                                            const CompilerOptions& options) {
  // If the model can't be converted or prepared, no operation can run.
  const size_t operationCount = model.graph.operations.size();
  SupportedOperations result{.operations = std::vector<bool>(operationCount, false), .report = {}};

  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/true, module)) return result;
  std::vector<bool> canRun = FindConvertedOperations(module, operationCount);

  const TraceSection section("CompilerBase::GetSupportTable");
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    result.report = ReportUnsupportedLayers(module, options);
    return result;
  }

  // An operation can run if it could be converted into layers, and targets support all of these.
  const qir::Graph& graph = *module.GetMainGraph();
  const std::vector<bool> supportedLayers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  ExcludeUnsupportedOperations(graph, supportedLayers, canRun);
  result.operations = std::move(canRun);

  const bool areAllSupported = std::ranges::count(supportedLayers, false) == 0;
  if (!areAllSupported) result.report = ReportUnsupportedLayers(module, options);
  return result;
}

// Returns whether another optimisation level may help after a compilation that ended with `status`:
// if there is a layer that no target can run, or if generating code for the chosen targets failed.
// Another level can lead to other layers.
bool MayTryOtherLevel(CompileStatus status) {
  return status == CompileStatus::kNoExecPlan || status == CompileStatus::kTargetCodeGen;
}

}  // namespace

// Compiles a model, and hands the network to `runtime`. If that fails, tries again in ways that may
// avoid the layers that no target can run.
bool CompileModel(const ModelBuilder& model, CompilerOptions& options, Runtime& runtime) {
  const CompilerOptions wanted = options;
  TargetReport report;
  CompileStatus status = TryLevel(model, options, runtime, report);

  // If layers couldn't be compiled, try other optimisation levels, which may remove them. Level 2
  // removes more layers than level 1. But it also replaces layers by constants, and some targets
  // can't run certain layers that read a constant. In that case, level 1 may succeed.
  constexpr int kSimplify = 1, kSimplifyAndFold = 2;
  for (const uint8_t level : {kSimplifyAndFold, kSimplify}) {
    if (!MayTryOtherLevel(status)) break;
    if (level == wanted.optimizationLevel) continue;
    LogWarning("The network doesn't compile: trying level {}", level);
    options = wanted;
    options.optimizationLevel = level;
    status = TryLevel(model, options, runtime, report);
  }
  if (status == CompileStatus::kSuccess) return true;
  LogError("Compile error: {}", fmt::streamed(status));
  LogReport(report);
  return false;
}

// Returns for each operation of the model whether a target can run it. If the model can't be
// converted or prepared, returns false for every operation. If some operations can't run, logs
// which layers no target supports, and why.
std::vector<bool> QuerySupportedOperations(const ModelBuilder& model,
                                           const CompilerOptions& options) {
  SupportedOperations result = FindSupportedOperations(model, options);
  // Ask again for Float32, since CompileModel tries that, too, if half precision fails.
  if (result.report.layerCount != 0 && options.RelaxFp32ViaBridging()) {
    SupportedOperations inFloat32 = FindSupportedOperations(model, KeepFloat32(options));
    if (inFloat32.report.layerCount < result.report.layerCount) result = std::move(inFloat32);
  }
  if (std::ranges::count(result.operations, false)) LogReport(result.report);
  return result.operations;
}

}  // namespace quiren
