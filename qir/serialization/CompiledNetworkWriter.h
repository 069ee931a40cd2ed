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

// Appends the network to `out`, in the form that CompiledNetworkLoader reads. The constants and
// code of a compiled result are taken from its `mStaticData`. If that is empty, this function first
// changes `network`: it lets `mStaticData` refer to the device's buffers in which the constants and
// code lie.
//
// Returns false, appends nothing and logs the reason if the host can't reach one of these buffers,
// or if CheckLoadedNetwork refuses the network.
[[nodiscard]] bool WriteCompiledNetwork(CompiledNetwork& network,
                                        TargetHostAddressFunction hostAddress,
                                        std::vector<uint8_t>& out);

}  // namespace quiren::dla
