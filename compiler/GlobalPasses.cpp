#include "compiler/GlobalPasses.h"

#include <llvm/ADT/STLExtras.h>

#include "common/HwConfig.h"
#include "compiler/Bridges.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using Jobs = std::vector<std::unique_ptr<CompileJob>>;

// Lets every backend publish its needs up to this state. Nothing when one goes on without waiting
// there.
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

  const auto unbridged = AdvanceTo(EmissionProgress::kObjectsReady, jobs);
  if (unbridged.empty()) return true;
  const auto bridges =
      BuildBridges(module, unbridged, !options.suppressInput, !options.suppressOutput);
  if (!bridges) return false;
  const StepContext forConverters{options, context.runtime, context.report};
  Jobs converters;
  for (const Bridge& bridge : *bridges) {
    converters.push_back(std::make_unique<CompileJob>(
        forConverters,
        ExecutionStep{0, bridge.graph, GetConverter(options, *bridge.graph), deviceGroup}));
  }
  InsertBridges(jobs, std::span(*bridges), std::move(converters));

  // In the first accelerator system each device has an engine of its own, which places L1 anew.
  if (options.parsed.Given("disable-gba") || HwConfig::IsKolvexV1()) return true;
  const auto unplaced = AdvanceTo(EmissionProgress::kScheduleReady, jobs);
  return unplaced.empty() || PlaceGlobally(options, unplaced);
}

}  // namespace quiren::compiler
