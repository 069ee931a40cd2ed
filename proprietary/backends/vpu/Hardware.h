#pragma once

#include "common/TargetId.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::vpu {

// Returns the features and memory sizes of the DSP to compile for. The memory sizes come from the
// device configuration or, if that lacks one of them, depend on `options.platform`. The caller adds
// the flags that depend on the graph: kCvOnly and kHasCustomLayer.
VPUCompiledOptions GetHardware(const CompilerOptions& options, compiler::TargetId::Kind target);

// Returns the two banks of the DSP's memory, with the sizes in `hardware.bankFreeSpace`. That must
// have two entries.
LocalMemory GetLocalMemory(const VPUCompiledOptions& hardware);

}  // namespace quiren::vpu
