#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include "proprietary/platforms/devices/microp/MicroPResult.h"

// These functions tell the profiler how long the parts of a folded result took to run.

namespace quiren::platforms::kolvex::V1_0 {

// Reports how long each member of the folded result took in the last run, as measured by the
// MicroP.
void ReportSubCommands(const MicroPResult& result);

// Runs a folded result in small pieces, and reports how long each piece took and which operations
// of the model it has computed. For ZUNA, a piece is a single command, or two commands that only
// work together. For other accelerators, it is a whole member of the result.
//
// `run` has to run the result's image as it is at that moment. Returns false if a run fails.
// Afterwards the image is as before, but with the new times, and with the flags of the last run.
bool MeasureOperations(const MicroPResult& result, llvm::function_ref<bool()> run);

}  // namespace quiren::platforms::kolvex::V1_0
