#include "compiler/GlobalPasses.h"

#include <llvm/ADT/STLExtras.h>

#include "common/HwConfig.h"
#include "compiler/Bridges.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using Jobs = std::vector<std::unique_ptr<CompileJob>>;

// Resumes every backend until it has reached `state` or ended. Returns what the backends have
// published, or an empty list if one of them doesn't stop in this state.
std::vector<EmissionProgress*> AdvanceTo(EmissionProgress::State state, const Jobs& jobs) {
  std::vector<EmissionProgress*> steps;
  for (const auto& job : jobs) {
    while (job->GetProgress() && job->GetProgress()->state < state) job->Resume();
    steps.push_back(job->GetProgress());
  }
  const auto waits = [state](const EmissionProgress* step) { return step && step->state == state; };
  return llvm::all_of(steps, waits) ? steps : std::vector<EmissionProgress*>();
}

// Returns whether all steps belong to the same group of devices.
bool AreInOneGroup(const Jobs& jobs) {
  const uint8_t deviceGroup = jobs.front()->GetStep().deviceGroup;
  return llvm::all_of(jobs,
                      [&](const auto& job) { return job->GetStep().deviceGroup == deviceGroup; });
}

// Returns a job for each bridge, a small graph that converts tensors.
Jobs StartBridges(const StepContext& context, std::span<const Bridge> bridges,
                  uint8_t deviceGroup) {
  // `restoreFloat32IO` stays false: the 16-bit floats of a bridge are declared as such.
  const StepContext bridgeContext{context.options, context.runtime, context.report};
  Jobs jobs;
  for (const Bridge& bridge : bridges) {
    const TargetId::Kind target = ChooseBridgeTarget(context.options, *bridge.graph);
    jobs.push_back(std::make_unique<CompileJob>(
        bridgeContext,
        ExecutionStep{
            .stepId = 0, .subgraph = bridge.graph, .target = target, .deviceGroup = deviceGroup}));
  }
  return jobs;
}

}  // namespace

// Works on all steps of a graph together: inserts conversions between steps that store a tensor
// differently, and then places the memory objects of all steps. Returns false if that fails.
//
// Backends can pause for these decisions. AdvanceTo lets each one run until it pauses in the given
// state. If a backend doesn't pause there, the rest of the work is left out, which is no failure.
bool RunGlobalPasses(const StepContext& context, qir::Module& module, Jobs& jobs) {
  const CompilerOptions& options = context.options;
  if (!options.graphBridging || !AreInOneGroup(jobs)) return true;

  // Add jobs that convert tensors where two steps, or a step and the caller, store them
  // differently.
  const auto unbridged = AdvanceTo(EmissionProgress::kObjectsReady, jobs);
  if (unbridged.empty()) return true;  // a backend didn't pause
  const auto bridges =
      BuildBridges(module, unbridged, !options.suppressInput, !options.suppressOutput);
  if (!bridges) return false;
  const uint8_t deviceGroup = jobs.front()->GetStep().deviceGroup;
  InsertBridges(jobs, std::span(*bridges), StartBridges(context, *bridges, deviceGroup));

  // Place the objects of all steps, those of the new jobs included. This isn't possible with the
  // first version of Kolvex, the driver system of the accelerators: there, the runtime chooses
  // places in L1 for each device by itself.
  if (options.parsed.Given("disable-gba") || HwConfig::IsKolvexV1()) return true;
  const auto unplaced = AdvanceTo(EmissionProgress::kScheduleReady, jobs);
  if (unplaced.empty()) return true;  // a backend didn't pause
  return PlaceGlobally(options, unplaced);
}

}  // namespace quiren::compiler
