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

// A report on the layers that no compile target (an accelerator or the CPU) can run.
struct TargetReport {
  size_t layerCount = 0;
  std::string text;  // the layers, each with the reasons of all targets
};

// Asks all compile targets for the layers of the main graph that none of them can run, and why.
TargetReport ReportUnsupportedLayers(const qir::Module& module, const CompilerOptions& options) {
  // All graphs have to be valid, because targets also look into the graphs that an IfLayer runs.
  if (!llvm::all_of(module.graphs, [](const auto& graph) { return graph->Verify(); })) {
    LogError("Fail to verify the given graph");
    return {};
  }

  // For each layer that no target can run, collect the reasons of all targets.
  const qir::Graph& graph = *module.GetMainGraph();
  const compiler::TargetList targets = compiler::CreateTargets(options);
  const std::vector<bool> supported = compiler::QuerySupportedLayers(targets, graph);
  std::vector<std::string> reasons(graph.size());  // empty for the other layers
  for (const auto& target : targets) {
    const std::vector<std::string> targetReasons = target->GetUnsupportedReasons(graph);
    for (size_t i = 0; i < std::min(reasons.size(), targetReasons.size()); ++i) {
      if (!supported[i]) reasons[i] += targetReasons[i];
    }
  }

  // List these layers with the reasons.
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

// Returns the options to compile the whole network in Float32, although the model allows half
// precision. This is needed, for instance, if no target can run some layer in half precision.
CompilerOptions KeepFloat32(CompilerOptions options) {
  LogWarning("Not all of the network can be in half precision: the network stays in Float32");
  options.relaxFp32 = false;
  return options;
}

// Returns the report with fewer layers, or `second` if `first` is empty. The reports are on two
// attempts to compile the same model, and the shorter one tells better what is missing. In Float32,
// for instance, many layers can fail that a target would run in half precision.
TargetReport ChooseShorterReport(TargetReport first, TargetReport second) {
  const bool isFirst = first.layerCount != 0 && first.layerCount <= second.layerCount;
  return isFirst ? std::move(first) : std::move(second);
}

// Compiles the model once. Converts it into a new graph first, since the compiler changes the graph
// that it gets.
//
// If there are layers that no target can run, lists them in `report`. But if `report` already has
// the list of an earlier attempt, only the shorter of the two lists stays there.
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
// and in Float32 otherwise, or if some layer can't be in half precision.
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

// Returns for each of the model's `count` operations whether it could be converted into layers.
// `module` has an UnknownLayer in place of an operation that couldn't. An operation that runs other
// graphs, such as a loop, counts as converted only if all of their operations are.
//
// Call this before the compiler's passes run. They remove an unknown layer whose results aren't
// used, but a compilation refuses the model because of it all the same.
std::vector<bool> FindConvertedOperations(const qir::Module& module, size_t count) {
  std::set<const qir::Graph*> incomplete;  // graphs with an unknown layer
  const auto isIncomplete = [&](const qir::Layer& layer) {
    const auto* control = layer.As<qir::ControlFlowBase>();
    return layer.Is<qir::UnknownLayer>() ||
           (control && (incomplete.contains(control->subgraphs.first.Get()) ||
                        incomplete.contains(control->subgraphs.second.Get())));
  };

  // Find the incomplete graphs. The main graph is the first one in the module. Each other graph
  // comes after the graphs that it runs, so these have been checked before it.
  for (const auto& graph : llvm::drop_begin(module.graphs)) {
    if (llvm::any_of(*graph, isIncomplete)) incomplete.insert(graph.get());
  }

  // An operation of the main graph has failed if one of its layers is incomplete.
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

// Finds out which operations of the model can run, without compiling it: runs the first passes of a
// compilation, which prepare the graph, and asks the targets which of the layers they support.
SupportedOperations FindSupportedOperations(const ModelBuilder& model,
                                            const CompilerOptions& options) {
  SupportedOperations result;
  result.operations.resize(model.graph.operations.size());
  qir::Context context;
  qir::Module& module = context.GetModule();
  if (!ConvertModel(model, /*allowUnknown=*/true, module)) return result;
  std::vector<bool> canRun = FindConvertedOperations(module, result.operations.size());

  const TraceSection section("CompilerBase::GetSupportTable");
  const qir::Graph& graph = *module.GetMainGraph();
  const auto passes = compiler::RunQirPasses(compiler::BuildQirPipeline(options), module);
  if (passes.status != CompileStatus::kSuccess) {
    result.report = ReportUnsupportedLayers(module, options);
    return result;
  }

  // So far, `canRun` is true for each operation that could be converted into layers. Set it to
  // false if no target supports one of these layers. A layer's origin names its operation.
  const std::vector<bool> supportedLayers =
      compiler::QuerySupportedLayers(compiler::CreateTargets(options), graph);
  size_t i = 0;
  for (const qir::Layer& layer : graph) {
    const bool isSupported = supportedLayers[i++];
    if (!isSupported && layer.origin && layer.origin->operation < canRun.size()) {
      canRun[layer.origin->operation] = false;
    }
  }
  result.operations = std::move(canRun);
  if (std::ranges::count(supportedLayers, false)) {
    result.report = ReportUnsupportedLayers(module, options);
  }
  return result;
}

}  // namespace

// Compiles a model, and hands the network to `runtime`. If that fails, tries again in ways that may
// avoid the layers that no target can run.
bool CompileModel(const ModelBuilder& model, const CompilerOptions& options, Runtime& runtime) {
  TargetReport report;
  CompileStatus status = TryLevel(model, options, runtime, report);

  // If some layer can't be compiled, try other optimisation levels, which may remove it. Level 2
  // removes more layers than level 1. But it also replaces layers by constants, and fewer targets
  // can run some of the other layers if an input is a constant.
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

// Returns for each operation of the model whether a target can run it. None can if the model can't
// be converted to layers. If there are layers that no target can run, logs a report on them.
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
