#pragma once

#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::gpu {

// Tells the profiler how long each operation of the model took in the last run. If that isn't
// known, for example because the result was compiled without debug information, this only logs a
// warning.
void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program);

}  // namespace quiren::platforms::gpu
