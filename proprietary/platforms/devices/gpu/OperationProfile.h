#pragma once

#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::gpu {

// Tells the profiler how long each operation of the model took in the last run. A result without
// debug information can't be reported, which is logged.
void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program);

}  // namespace quiren::platforms::gpu
