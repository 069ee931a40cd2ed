#pragma once

#include <array>
#include <span>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {

struct CoreCode {
  std::span<const uint8_t> GetBytes() const {
    return {reinterpret_cast<const uint8_t*>(commands.data()),
            commands.size() * sizeof(zuna1::CommandRecord)};
  }

  std::vector<zuna1::CommandRecord> commands;
  dla::BindingList bindings;  // all of them, and all still to be applied
};

struct TwoCoreCode {
  std::array<CoreCode, 2> cores;
  // That of the result, but tensors that the cores would now overwrite for each other have moved.
  // Buffers that are new have no memory yet: AllocateFrom gives it to them, and MapBuffers then
  // writes the addresses into the code of each core.
  dla::MemoryMap memoryMap;
};

// Not where a batch is still open: it is written into the code of one core. And not where other
// results look for tensors in L1, as none may move then.
bool CanUseTwoCores(const dla::MemoryMap& map);

// The code that both cores run when tensors lie as the map says.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map);

}  // namespace quiren::zuna::V1_X::multicore
