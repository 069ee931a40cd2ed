#pragma once

#include "proprietary/backends/zuna/v1/ci/passes/CommandPasses.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"

// For version 2 of Kolvex, the driver system, the compiler splits the code for two cores if it can.
// For version 1, it only stores what the runtime needs to split the code when it loads the result.

namespace quiren::zuna::V1_X::multicore {

// Returns what the runtime needs to split the code. The compiler stores it with the code, as
// kMultiCoreScheduleSection, and the runtime passes it to Remap.
MultiCoreSchedule BuildMultiCoreSchedule(const CoreCode& code, const dla::MemoryMap& map,
                                         const ci::TensorTransferMap& transfers, uint32_t cores);

// Splits the code over two cores, and places all temporary tensors anew. Returns std::nullopt when
// that is impossible. Also logs an ERROR if the reason is that one core would have no work.
std::optional<TwoCoreCode> SplitCode(const CoreCode& code, const dla::MemoryMap& map,
                                     const ci::TensorTransferMap& transfers,
                                     const CompilerOptions& options);

}  // namespace quiren::zuna::V1_X::multicore
