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

// Puts conversions between the results of the graph. Logs and profiles call that a pass.
bool RunCoordinatingPass(qir::Module& module, dla::CompiledGraph& graph,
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

// Lists the graph's last inputs, too, if no result reads them: the caller may bind all of them.
void AddUnreadInputs(dla::CompiledGraph& compiled, const qir::Graph& graph) {
  std::vector<std::vector<dla::IOEntry>>& inputs = compiled.mIOMap.mInputMap.mData;
  for (const qir::Input* input : graph.inputs) {
    if (input->link.index < inputs.size()) continue;
    inputs.resize(input->link.index + size_t{1});
    inputs.back().push_back({input->link.GetKey(), dla::IOEntry::kNoResult, dla::IOEntry::kUnread});
  }
}

// Compiles all steps of a graph and adds the results to `compiled`.
CompileStatus CompileSteps(const StepContext& context, qir::Module& module,
                           std::span<const ExecutionStep> steps, dla::CompiledGraph& compiled) {
  std::vector<std::unique_ptr<CompileJob>> jobs;
  for (const ExecutionStep& step : steps) {
    jobs.push_back(std::make_unique<CompileJob>(context, step));
  }
  if (!RunGlobalPasses(context, module, jobs)) return CompileStatus::kTargetCodeGen;
  for (const auto& job : jobs) {
    const CompileStatus status = job->Finish();
    if (status != CompileStatus::kSuccess) return status;
    std::unique_ptr<dla::CompiledResult> result = job->TakeResult();
    dla::SetIOMapResultIndex(*result, compiled.mCompiledResults.size());
    compiled.AddCompiledResult(std::move(result));
  }
  return CompileStatus::kSuccess;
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

CompileStatus Compile(qir::PassPipeline pipeline, qir::Module& module,
                      const CompilerOptions& options, Runtime& runtime, std::ostream& report) {
  runtime.Reset();
  const QirPassResult passes = RunQirPasses(std::move(pipeline), module);
  if (passes.status != CompileStatus::kSuccess) return passes.status;

  const ExecutionPlan plan = MakeExecutionPlan(module, options, passes.completed);
  if (plan.steps.empty()) return CompileStatus::kNoExecPlan;
  if (options.showExecPlan) report << plan << "\n";

  const auto* relaxation =
      qir::FindCompletedPass<qir::ConvertFloat32ToFloat16Pass>(passes.completed);
  auto network = std::make_unique<dla::CompiledNetwork>();
  network->mHeader.SetFlags({.suppressInputConversion = options.suppressInput,
                             .suppressOutputConversion = options.suppressOutput,
                             .scratchKilobytes = options.l1Size / 1024});
  CompilerOptions graphOptions = options;
  for (size_t i = 0; i < plan.steps.size(); ++i) {
    // The other graphs are branches and loops. The QVM calls them, and always passes tensors in the
    // ordinary layout.
    const bool isMainGraph = i == 0;
    if (!isMainGraph) graphOptions.suppressInput = graphOptions.suppressOutput = false;

    network->mGraphs.push_back(std::make_unique<dla::CompiledGraph>());
    dla::CompiledGraph& graph = *network->mGraphs.back();
    const bool restoreFloat32IO = isMainGraph && relaxation && relaxation->ioRelaxed;
    const StepContext context{graphOptions, runtime, report, restoreFloat32IO};
    const CompileStatus status = CompileSteps(context, module, plan.steps[i], graph);
    if (status != CompileStatus::kSuccess) return status;
    AddUnreadInputs(graph, *module.graphs[i]);

    const bool isConnected = options.graphBridging
                                 ? RunCoordinatingPass(module, graph, graphOptions, runtime)
                                 : NeedsNoBridges(module, graph, graphOptions);
    if (!isConnected) return CompileStatus::kCreateAdapterGraphs;
  }
  if (options.showExecPlan) PrintTargetExecutionOrder(*network, report);
  return runtime.SetCompiledNetwork(std::move(network)) ? CompileStatus::kSuccess
                                                        : CompileStatus::kInternal;
}

}  // namespace quiren::compiler
