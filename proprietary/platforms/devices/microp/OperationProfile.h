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
// work together. For other accelerators, a piece is a whole member of the result.
//
// For each piece, this function changes the result's image and then calls `run`, which must run the
// changed image. Returns false if a run fails. At the end, the function undoes its changes. The
// headers in the image then tell how long each member took, and how the last run ended.
bool MeasureOperations(const MicroPResult& result, llvm::function_ref<bool()> run);

}  // namespace quiren::platforms::kolvex::V1_0
