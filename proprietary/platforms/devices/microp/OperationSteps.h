#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include "proprietary/platforms/devices/microp/MicroPResult.h"

// What the profiler learns of a run.

namespace quiren::platforms::kolvex::V1_0 {

// The time of each member, as the MicroP has measured it in one run of them all.
void ReportSubCommands(const MicroPResult& result);

// Runs one member after the other, and ZUNA's commands one by one, or two where these work
// together. Each step is reported under the operations of the model that it carries out. The image
// is as before then, but for the times. False when a step has failed.
bool RunStepByStep(const MicroPResult& result, llvm::function_ref<bool()> run);

}  // namespace quiren::platforms::kolvex::V1_0
