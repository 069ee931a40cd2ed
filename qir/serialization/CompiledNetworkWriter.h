#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Returns where the host finds a buffer of the target's device. The handle is that of the device's
// memory manager.
using TargetHostAddressFunction =
    llvm::function_ref<uint8_t*(compiler::TargetId::Kind targetKind, uint64_t handle)>;

// Appends the network to `out`, in the form that CompiledNetworkLoader reads. Fills mStaticData of
// compiled results that have none yet with references to the buffers of their device.
//
// Returns false, appends nothing and logs the reason if such a buffer has no memory, or if the
// loader would refuse the network.
[[nodiscard]] bool WriteCompiledNetwork(CompiledNetwork& network,
                                        TargetHostAddressFunction hostAddress,
                                        std::vector<uint8_t>& out);

}  // namespace quiren::dla
