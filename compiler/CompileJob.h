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

// What the steps of one graph are compiled with.
struct StepContext {
  const CompilerOptions& options;
  Runtime& runtime;      // lends the devices
  std::ostream& report;  // for the caller to read
  // The graph was relaxed to half precision, but the caller goes on with 32-bit floats.
  bool restoreFloat32IO = false;
};

// One step of a plan on its way to a compiled result, on a target of its own.
class CompileJob {
 public:
  // Starts the backend, which runs until it waits or ends. What the context refers to must outlive
  // the job.
  CompileJob(const StepContext& context, const ExecutionStep& step);

  const ExecutionStep& GetStep() const { return step_; }

  // What the backend waits with, null when it doesn't.
  EmissionProgress* GetProgress() const { return task_.GetProgress(); }
  // Lets a waiting backend go on.
  void Resume();

  // Runs to the end and gives the result its memory. Anything but kSuccess leaves no result.
  CompileStatus Finish();
  std::unique_ptr<dla::CompiledResult> TakeResult() { return std::move(result_); }

 private:
  const StepContext context_;
  const ExecutionStep step_;
  util::ScopedTimer timer_;
  Device* device_;                  // null when there is none
  std::unique_ptr<Target> target_;  // null when it or its device can't be had
  Task task_ = nullptr;
  std::unique_ptr<dla::CompiledResult> result_;
};

}  // namespace quiren::compiler
