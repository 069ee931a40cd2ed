#include "compiler/Compiler.h"

#include "common/Log.h"
#include "common/Profiler.h"
#include "compiler/GlobalPasses.h"
#include "compiler/GraphsCoordinator.h"
#include "compiler/planner/ExecutionPlanner.h"
#include "qir/passes/Passes.h"
#include "runtime/Runtime.h"

namespace quiren::compiler {
namespace {

util::ScopedTimer StartTimer(std::string_view function, std::string_view label) {
  return util::Profiler::StartTimer({function, label, "Compiler Status"});
}

// Inserts conversions where two compiled steps of a graph, or a step and the caller, store a tensor
// in different layouts.
bool RunConversionPass(qir::Module& module, dla::CompiledGraph& graph,
                       const CompilerOptions& options, Runtime& runtime) {
  constexpr const char* kName = "GraphCoordinatingPass";
  const auto timer = util::Profiler::StartTimer({kName, kName, "Compiler CompiledNetwork Passes"});
  if (InsertConversions(module, graph, options, runtime)) return true;
  LogError("Fail to run {}", kName);
  return false;
}

ExecutionPlan MakeExecutionPlan(qir::Module& module, const CompilerOptions& options,
                                const qir::PassList& passes) {
  const TargetList targets = CreateTargets(options);
  const auto* hints = qir::FindCompletedPass<qir::ExtractPlanInfoPass>(passes);
  const auto timer = StartTimer("ExecutionPlanner", "Find Execution Plan");
  return FindExecutionPlan(module, targets, hints ? hints->planInfo : qir::ExecutionHintMap());
}

// Adds entries for inputs at the end of `graph.inputs` that have none, since no compiled step reads
// them. E.g. if the steps only read inputs 0 and 1 of 4, adds entries for inputs 2 and 3. The
// caller may still give memory for these inputs, which must not be an error.
void AddUnreadInputs(dla::CompiledGraph& compiled, const qir::Graph& graph) {
  std::vector<std::vector<dla::IOEntry>>& inputs = compiled.mIOMap.mInputMap.mData;
  for (const qir::Input* input : graph.inputs) {
    if (input->link.index < inputs.size()) continue;
    inputs.resize(input->link.index + size_t{1});
    inputs.back().push_back({input->link.GetKey(), dla::IOEntry::kNoResult, dla::IOEntry::kUnread});
  }
}

// Compiles all steps of a graph and adds the results to `compiled`. A step has layers that one
// target runs, and the target's backend compiles it.
CompileStatus CompileSteps(const StepContext& context, qir::Module& module,
                           std::span<const ExecutionStep> steps, dla::CompiledGraph& compiled) {
  // Start the backends of all steps: the constructor of CompileJob does that. Some backends pause
  // in the middle, so that RunGlobalPasses can look at the needs of all steps together.
  std::vector<std::unique_ptr<CompileJob>> jobs;
  for (const ExecutionStep& step : steps) {
    jobs.push_back(std::make_unique<CompileJob>(context, step));
  }
  if (!RunGlobalPasses(context, module, jobs)) return CompileStatus::kTargetCodeGen;

  // Let the backends finish, one after the other, and collect their results.
  for (const auto& job : jobs) {
    const CompileStatus status = job->Finish();
    if (status != CompileStatus::kSuccess) return status;

    // Append the result to `compiled`. Before that, store the position that the result will have
    // there in the entries for its inputs and outputs.
    std::unique_ptr<dla::CompiledResult> result = job->TakeResult();
    dla::SetIOMapResultIndex(*result, compiled.mCompiledResults.size());
    compiled.AddCompiledResult(std::move(result));
  }
  return CompileStatus::kSuccess;
}

// Compiles the steps of a graph, and makes sure that each tensor which passes between them, or from
// or to the caller, is stored on both sides in the same way.
CompileStatus CompileGraph(const StepContext& context, qir::Module& module, const qir::Graph& graph,
                           std::span<const ExecutionStep> steps, dla::CompiledGraph& compiled) {
  const CompileStatus status = CompileSteps(context, module, steps, compiled);
  if (status != CompileStatus::kSuccess) return status;

  // The caller may also give memory for inputs that no step reads, so `compiled` must list them.
  AddUnreadInputs(compiled, graph);

  // Where two steps, or a step and the caller, store a tensor differently, insert a conversion.
  // Without the option `graphBridging` that isn't allowed, so only check that none is needed.
  const CompilerOptions& options = context.options;
  const bool isConsistent = options.graphBridging
                                ? RunConversionPass(module, compiled, options, context.runtime)
                                : NeedsNoConversions(module, compiled, options);
  if (isConsistent) return CompileStatus::kSuccess;
  return CompileStatus::kCreateAdapterGraphs;  // the error if a conversion fails or isn't allowed
}

// Compiles all graphs of a network: first the main graph, with `mainContext`, then the graphs that
// its If and While layers run.
CompileStatus CompileGraphs(const StepContext& mainContext, qir::Module& module,
                            const ExecutionPlan& plan, dla::CompiledNetwork& network) {
  // The options can suppress the conversion of inputs and outputs, but only for the main graph. The
  // inner graphs belong to If and While layers. The QVM runs these layers, and always passes
  // tensors to the inner graphs in the ordinary layout.
  CompilerOptions innerOptions = mainContext.options;
  innerOptions.suppressInput = false;
  innerOptions.suppressOutput = false;
  const StepContext innerContext{innerOptions, mainContext.runtime, mainContext.report,
                                 /*restoreFloat32IO=*/false};

  for (size_t i = 0; i < plan.steps.size(); ++i) {
    const bool isMainGraph = i == 0;
    const StepContext& context = isMainGraph ? mainContext : innerContext;
    network.mGraphs.push_back(std::make_unique<dla::CompiledGraph>());
    const CompileStatus status =
        CompileGraph(context, module, *module.graphs[i], plan.steps[i], *network.mGraphs.back());
    if (status != CompileStatus::kSuccess) return status;
  }
  return CompileStatus::kSuccess;
}

// Returns whether a pass has turned inputs or outputs of the network from 32-bit floats into 16-bit
// floats.
bool HasChangedIOToFloat16(const qir::PassList& passes) {
  const auto* pass = qir::FindCompletedPass<qir::ConvertFloat32ToFloat16Pass>(passes);
  return pass && pass->ioRelaxed;
}

void PrintTargetExecutionOrder(const dla::CompiledNetwork& network, std::ostream& report) {
  for (const auto& graph : network.mGraphs) {
    report << "TargetExecutionOrder: \n";
    for (const auto& result : graph->mCompiledResults) {
      report << (result == graph->mCompiledResults.back() ? " └ " : " ├ ")
             << TargetId::KindName(result->GetTargetKind()) << "\n";
    }
    report << "\n";
  }
}

}  // namespace

QirPassResult RunQirPasses(qir::PassPipeline pipeline, qir::Module& module) {
  for (const auto& graph : module.graphs) {
    if (!graph->Verify()) return {CompileStatus::kInvalidModule, {}};
  }
  const auto timer = StartTimer("CompilerPass", "Compiler QIR Passes");
  qir::PassRunResult result = qir::PassManager::Run(pipeline, module);
  if (!result.ok) return {CompileStatus::kCommonPipeline, {}};
  return {CompileStatus::kSuccess, std::move(result.completed)};
}

CompileStatus Compile(qir::Module& module, const CompilerOptions& options, Runtime& runtime,
                      std::ostream* report) {
  NullStream nowhere;
  return Compile(BuildQirPipeline(options), module, options, runtime, report ? *report : nowhere);
}

Compiled Compile(qir::Module& module, const CompilerOptions& options) {
  auto runtime = Runtime::CreateDefault();
  const CompileStatus status = Compile(module, options, *runtime);
  return {status, status == CompileStatus::kSuccess ? std::move(runtime) : nullptr};
}

// Takes a network through all stages of the compiler, and gives the result to the runtime.
CompileStatus Compile(qir::PassPipeline pipeline, qir::Module& module,
                      const CompilerOptions& options, Runtime& runtime, std::ostream& report) {
  runtime.Reset();

  // Prepare the network, and decide which target runs which layers.
  const QirPassResult passes = RunQirPasses(std::move(pipeline), module);
  if (passes.status != CompileStatus::kSuccess) return passes.status;
  const ExecutionPlan plan = MakeExecutionPlan(module, options, passes.completed);
  if (plan.steps.empty()) return CompileStatus::kNoExecPlan;
  if (options.showExecPlan) report << plan << "\n";

  // Store the settings that the runtime needs in the compiled network.
  auto network = std::make_unique<dla::CompiledNetwork>();
  network->mHeader.SetFlags({.suppressInputConversion = options.suppressInput,
                             .suppressOutputConversion = options.suppressOutput,
                             .scratchKilobytes = options.l1Size / 1024});

  // Compile all graphs. If the passes have changed the network's inputs and outputs to 16-bit
  // floats, the caller still has 32-bit floats.
  const bool restoreFloat32IO = HasChangedIOToFloat16(passes.completed);
  const StepContext context{options, runtime, report, restoreFloat32IO};
  const CompileStatus status = CompileGraphs(context, module, plan, *network);
  if (status != CompileStatus::kSuccess) return status;

  if (options.showExecPlan) PrintTargetExecutionOrder(*network, report);
  return runtime.SetCompiledNetwork(std::move(network)) ? CompileStatus::kSuccess
                                                        : CompileStatus::kInternal;
}

}  // namespace quiren::compiler
