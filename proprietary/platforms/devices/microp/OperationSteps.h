#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include "proprietary/platforms/devices/microp/MicroPResult.h"

// Tells the profiler how long the parts of an image took to run.

namespace quiren::platforms::kolvex::V1_0 {

// Reports the time of each member in the last run, as the MicroP has measured it.
void ReportSubCommands(const MicroPResult& result);

// Runs the image in steps, to find out how long each operation of the model takes. A step is one
// member or, for ZUNA, one command or two that only work together. Each is reported with the names
// of the operations that it carries out. `run` runs the image as it is at that moment.
//
// Afterwards the image is as it was before, except that it has the new times, and the flags that
// tell how the last step ended. Returns false if a step failed.
bool RunStepByStep(const MicroPResult& result, llvm::function_ref<bool()> run);

}  // namespace quiren::platforms::kolvex::V1_0
