#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Returns where the host finds a buffer of the target's device, or nullptr if it can't reach the
// buffer. The memory manager of the device knows the buffer by its handle.
using TargetHostAddressFunction =
    llvm::function_ref<uint8_t*(compiler::TargetId::Kind targetKind, uint64_t handle)>;

// Appends the network to `out`, in the form that CompiledNetworkLoader reads. If the `mStaticData`
// of a compiled result is empty, lets it refer to the buffers of the device.
//
// Returns false, appends nothing and logs the reason if the host can't reach such a buffer, or if
// CheckLoadedNetwork refuses the network.
[[nodiscard]] bool WriteCompiledNetwork(CompiledNetwork& network,
                                        TargetHostAddressFunction hostAddress,
                                        std::vector<uint8_t>& out);

}  // namespace quiren::dla
