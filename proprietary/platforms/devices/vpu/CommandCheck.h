#pragma once

#include <cstddef>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::vpu {

// Returns whether the DSP may run a code object, which can come from a damaged file: it must
// consist of whole command records, and these must only refer to buffers of the result. Logs the
// reason if not. All buffers must have memory by then.
//
// `hostAddress` returns where the CPU finds a buffer, `reference` the number by which the records
// refer to it.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, dla::DeviceAddressFunction reference);

}  // namespace quiren::platforms::vpu
