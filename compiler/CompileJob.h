#pragma once

#include <memory>
#include <ostream>

#include "common/Profiler.h"
#include "compiler/CompileStatus.h"
#include "compiler/ExecutionPlan.h"
#include "compiler/TargetRegistry.h"

namespace quiren {
class Runtime;
}

namespace quiren::compiler {

// What all steps of one graph are compiled with.
struct StepContext {
  const CompilerOptions& options;
  Runtime& runtime;      // has the devices
  std::ostream& report;  // where options such as `showMemorySummary` print their tables
  // Whether inputs or outputs of the graph have become 16-bit floats, while they stay 32-bit floats
  // for the caller.
  bool restoreFloat32IO = false;
};

// Compiles one step of an execution plan.
class CompileJob {
 public:
  // Starts the backend, which runs until it yields (see Task) or ends. What `context` and `step`
  // refer to must outlive the job.
  CompileJob(const StepContext& context, const ExecutionStep& step);

  const ExecutionStep& GetStep() const { return step_; }

  // While the backend waits for Resume(), returns what the backend has published about its step,
  // such as the memory objects. Otherwise returns nullptr.
  EmissionProgress* GetProgress() const { return task_.GetProgress(); }
  // Lets a waiting backend go on until it yields again or ends.
  void Resume();

  // Resumes the backend until it ends, and allocates the memory of its result, except for inputs
  // and outputs. TakeResult returns nullptr unless Finish has returned kSuccess.
  CompileStatus Finish();
  std::unique_ptr<dla::CompiledResult> TakeResult() { return std::move(result_); }

 private:
  const StepContext context_;
  const ExecutionStep step_;
  util::ScopedTimer timer_;
  Device* device_;                  // nullptr if it couldn't be made
  std::unique_ptr<Target> target_;  // nullptr if the target or its device couldn't be made
  Task task_ = nullptr;
  std::unique_ptr<dla::CompiledResult> result_;
};

}  // namespace quiren::compiler
