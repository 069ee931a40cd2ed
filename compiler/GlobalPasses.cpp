#include "compiler/GlobalPasses.h"

#include <llvm/ADT/STLExtras.h>

#include <optional>

#include "common/HwConfig.h"
#include "compiler/Bridges.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/GlobalPlacement.h"

namespace quiren::compiler {
namespace {

using Jobs = std::vector<std::unique_ptr<CompileJob>>;

// Resumes every backend until it has reached `state` or ended. Returns whether all backends now
// pause in this state.
bool ResumeAllUntil(EmissionProgress::State state, const Jobs& jobs) {
  bool allPause = true;
  for (const auto& job : jobs) {
    while (job->GetProgress() && job->GetProgress()->state < state) job->Resume();
    const EmissionProgress* progress = job->GetProgress();  // nullptr if the backend has ended
    if (!progress || progress->state != state) allPause = false;
  }
  return allPause;
}

// Returns the EmissionProgress of each job: what its backend has published about the step that it
// compiles, such as the memory objects. Only call this while all backends wait for the others.
std::vector<EmissionProgress*> GetProgressOfAll(const Jobs& jobs) {
  std::vector<EmissionProgress*> progress;
  for (const auto& job : jobs) progress.push_back(job->GetProgress());
  return progress;
}

// Returns whether all steps belong to the same group of devices.
bool AreInOneGroup(const Jobs& jobs) {
  const uint8_t deviceGroup = jobs.front()->GetStep().deviceGroup;
  return llvm::all_of(jobs,
                      [&](const auto& job) { return job->GetStep().deviceGroup == deviceGroup; });
}

// Starts to compile each bridge, a small graph that converts tensors. Returns the jobs.
Jobs StartBridgeJobs(const StepContext& context, std::span<const Bridge> bridges,
                     uint8_t deviceGroup) {
  // With `restoreFloat32IO`, 16-bit inputs and outputs of a step are declared as 32-bit floats.
  // Turn that off for bridges, whose 16-bit inputs and outputs are declared as 16-bit floats.
  const StepContext bridgeContext{context.options, context.runtime, context.report,
                                  /*restoreFloat32IO=*/false};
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

// Adds jobs for the conversions that are needed because two steps, or a step and the caller, store
// a tensor differently. All backends must have published their objects. Returns false after an
// error, for instance if a tensor can't be converted.
bool AddConversionJobs(const StepContext& context, qir::Module& module, Jobs& jobs) {
  // Build the bridges: graphs that convert tensors.
  const std::optional<std::vector<Bridge>> bridges =
      BuildBridges(module, GetProgressOfAll(jobs), !context.options.suppressInput,
                   !context.options.suppressOutput);
  if (!bridges) return false;

  // Start to compile the bridges. Insert their jobs among the jobs of the steps, in the order in
  // which everything has to run.
  const uint8_t deviceGroup = jobs.front()->GetStep().deviceGroup;
  Jobs bridgeJobs = StartBridgeJobs(context, *bridges, deviceGroup);
  InsertBridges(jobs, std::span(*bridges), std::move(bridgeJobs));
  return true;
}

// Places the memory objects of all steps together. This needs backends that pause until their
// objects have been placed. If a backend doesn't pause, or if objects may not be placed together,
// each backend will place its own objects. Returns false after an error.
bool PlaceObjectsTogether(const CompilerOptions& options, const Jobs& jobs) {
  // The option "disable-gba" forbids placing the objects of all steps together. The first version
  // of Kolvex, the driver system of the accelerators, doesn't allow it either: there, the runtime
  // chooses the places in L1, separately for each device.
  const bool isAllowed = !options.parsed.Given("disable-gba") && !HwConfig::IsKolvexV1();
  if (!isAllowed) return true;

  const bool doAllWait = ResumeAllUntil(EmissionProgress::kScheduleReady, jobs);
  return !doAllWait || PlaceGlobally(options, GetProgressOfAll(jobs));
}

}  // namespace

// Decides two things for all steps of a graph together: where to convert tensors that two steps
// store differently, and where the memory objects of all steps lie. Each job compiles one step, and
// its backend can wait for these decisions.
//
// Returns false only after an error. If a decision can't be made here, that is no error: later, the
// compiler looks for missing conversions again, and each backend places its own objects.
bool RunGlobalPasses(const StepContext& context, qir::Module& module, Jobs& jobs) {
  const CompilerOptions& options = context.options;
  if (!options.graphBridging || !AreInOneGroup(jobs)) return true;

  // Let each backend run until it pauses to tell how it stores tensors. Some backends never pause.
  // If `jobs` has such a backend, do nothing here: the compiler adds conversions later, when all
  // backends have finished.
  const bool doAllWait = ResumeAllUntil(EmissionProgress::kObjectsReady, jobs);
  if (!doAllWait) return true;
  if (!AddConversionJobs(context, module, jobs)) return false;

  return PlaceObjectsTogether(options, jobs);
}

}  // namespace quiren::compiler
