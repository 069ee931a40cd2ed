#pragma once

#include "proprietary/backends/zuna/multicore/Partition.h"
#include "proprietary/backends/zuna/multicore/Remap.h"

namespace quiren::zuna::V1_X::multicore {

// Not where a batch is still open: it is written into the code of one core. And not where other
// results look for tensors in L1, as none may move then.
bool CanUseTwoCores(const dla::MemoryMap& map);

// The code that both cores run when tensors lie as the map says.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map);

}  // namespace quiren::zuna::V1_X::multicore
