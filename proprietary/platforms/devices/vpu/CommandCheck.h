#pragma once

#include <cstddef>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::vpu {

// Returns whether the DSP may run the code object `code` of `result`, and logs the reason if not.
// The file that it comes from could be damaged. So the code must consist of whole command records,
// which may only refer to buffers of the result. All buffers must have memory before this is
// called.
//
// For the handle of a buffer, `hostAddress` returns where the CPU finds the buffer, and
// `getBufferIndex` returns the number by which command records refer to the buffer.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, dla::DeviceAddressFunction getBufferIndex);

}  // namespace quiren::platforms::vpu
