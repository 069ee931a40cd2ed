#pragma once

#include <cstddef>

#include "qir/serialization/CompiledResult.h"

namespace quiren::platforms::vpu {

// Whether a code object may go to the DSP: whole records, which name buffers of the result and
// nothing else. All buffers have their memory. Leaves a line in the log otherwise.
bool CheckCommands(const dla::CompiledResult& result, const dla::CodeInfo& code,
                   dla::HostAddressFunction hostAddress, dla::DeviceAddressFunction reference);

}  // namespace quiren::platforms::vpu
