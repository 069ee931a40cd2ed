#include "compiler/GlobalPasses.h"

#include <llvm/ADT/STLExtras.h>

#include "common/HwConfig.h"
#include "compiler/Bridges.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using Jobs = std::vector<std::unique_ptr<CompileJob>>;

// Resumes every backend until it has reached `state`. Returns what the backends have published, or
// an empty list if one of them doesn't stop in this state.
std::vector<EmissionProgress*> AdvanceTo(EmissionProgress::State state, const Jobs& jobs) {
  std::vector<EmissionProgress*> steps;
  for (const auto& job : jobs) {
    while (job->GetProgress() && job->GetProgress()->state < state) job->Resume();
    steps.push_back(job->GetProgress());
  }
  const auto waits = [state](const EmissionProgress* step) { return step && step->state == state; };
  return llvm::all_of(steps, waits) ? steps : std::vector<EmissionProgress*>();
}

}  // namespace

bool RunGlobalPasses(const StepContext& context, qir::Module& module, Jobs& jobs) {
  const CompilerOptions& options = context.options;
  const uint8_t deviceGroup = jobs.front()->GetStep().deviceGroup;
  const bool isOneGroup = llvm::all_of(
      jobs, [&](const auto& job) { return job->GetStep().deviceGroup == deviceGroup; });
  if (!options.graphBridging || !isOneGroup) return true;

  // Add jobs that convert tensors.
  const auto unbridged = AdvanceTo(EmissionProgress::kObjectsReady, jobs);
  if (unbridged.empty()) return true;
  const auto bridges =
      BuildBridges(module, unbridged, !options.suppressInput, !options.suppressOutput);
  if (!bridges) return false;
  const StepContext converterContext{options, context.runtime, context.report};
  Jobs converters;
  for (const Bridge& bridge : *bridges) {
    converters.push_back(std::make_unique<CompileJob>(
        converterContext, ExecutionStep{.stepId = 0,
                                        .subgraph = bridge.graph,
                                        .target = ChooseBridgeTarget(options, *bridge.graph),
                                        .deviceGroup = deviceGroup}));
  }
  InsertBridges(jobs, std::span(*bridges), std::move(converters));

  // Place the objects of all steps. With the first version of Kolvex, the driver system of the
  // accelerators, each device has an engine of its own, which chooses the places in L1 itself.
  if (options.parsed.Given("disable-gba") || HwConfig::IsKolvexV1()) return true;
  const auto unplaced = AdvanceTo(EmissionProgress::kScheduleReady, jobs);
  return unplaced.empty() || PlaceGlobally(options, unplaced);
}

}  // namespace quiren::compiler
