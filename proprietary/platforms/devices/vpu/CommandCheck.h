#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::vpu {

// Returns the number by which command records refer to the buffer with this handle.
using BufferNumberFunction = llvm::function_ref<uint64_t(uint64_t handle)>;

// Returns whether the DSP may run the code object `code` of `result`, and logs the reason if not.
// The file that it comes from could be damaged. So the code must consist of whole command records,
// which may only refer to buffers of the result. All buffers must have memory before this is
// called. `hostAddress` returns where the CPU finds the buffer with a handle.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, BufferNumberFunction getBufferNumber);

}  // namespace quiren::platforms::vpu
