#pragma once

#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"

// What the compiler does for more than one core: it splits the code, or leaves that to whoever
// loads it.

namespace quiren::zuna::V1_X::multicore {

// Section 2001, for Remap.
MultiCoreSchedule BuildMultiCoreSchedule(const CoreCode& code, const dla::MemoryMap& map,
                                         const ci::TensorTransferMap& transfers, uint32_t cores);

// As Remap does, but with all tensors placed anew. An ERROR line when only one core would get work.
std::optional<TwoCoreCode> SplitCode(const CoreCode& code, const dla::MemoryMap& map,
                                     const ci::TensorTransferMap& transfers,
                                     const CompilerOptions& options);

}  // namespace quiren::zuna::V1_X::multicore
