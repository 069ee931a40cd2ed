#pragma once

#include "common/TargetId.h"
#include "proprietary/backends/vpu/LocalMemory.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren {
struct CompilerOptions;
}

namespace quiren::vpu {

// Returns the features and memory sizes of the DSP to compile for. They come from the device
// configuration; if that lacks the memory sizes, these depend on `options.platform`. The caller
// adds the flags that depend on the graph: kCvOnly and kHasCustomLayer.
VPUCompiledOptions GetHardware(const CompilerOptions& options, compiler::TargetId::Kind target);

// `hardware.bankFreeSpace` must have two entries.
LocalMemory GetLocalMemory(const VPUCompiledOptions& hardware);

}  // namespace quiren::vpu
