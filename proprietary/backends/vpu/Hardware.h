#pragma once

#include "common/TargetId.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::vpu {

// What is known of the DSP that commands are made for, from the device configuration or else from
// the platform's name among the options. Flags that depend on the graph are up to the caller.
VPUCompiledOptions GetHardware(const CompilerOptions& options, compiler::TargetId::Kind target);

// Both banks must be among the options.
LocalMemory GetLocalMemory(const VPUCompiledOptions& hardware);

}  // namespace quiren::vpu
