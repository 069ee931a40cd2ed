#pragma once

#include <llvm/ADT/STLFunctionalExtras.h>

#include <cstdint>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::dla {

// Where a handle of the memory manager of a target's device leads to on the host.
using TargetHostAddressFunction =
    llvm::function_ref<uint8_t*(compiler::TargetId::Kind targetKind, uint64_t handle)>;

// Appends the network to the buffer in the form that CompiledNetworkLoader reads. Constants and
// code that a result doesn't hold in mStaticData yet are looked up in the buffers of its device,
// and stay there. False, with nothing appended and the reason in the log, when such a buffer has no
// memory or the network is one that the loader would refuse.
[[nodiscard]] bool WriteCompiledNetwork(CompiledNetwork& network,
                                        TargetHostAddressFunction hostAddress,
                                        std::vector<uint8_t>& out);

}  // namespace quiren::dla
