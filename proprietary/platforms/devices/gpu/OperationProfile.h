#pragma once

#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren::platforms::gpu {

// Hands the times of the last run to the profiler, by the operations of the caller's model. Without
// the result's debug information there is only a line in the log.
void ReportOperationTimes(const dla::CompiledResult& result, quiren::gpu::VexlProgram* program);

}  // namespace quiren::platforms::gpu
