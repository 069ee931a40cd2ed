#pragma once

#include <array>
#include <span>
#include <vector>

#include "proprietary/backends/zuna/v1/multicore/Partition.h"

namespace quiren::zuna::V1_X::multicore {

// What one core runs.
struct CoreCode {
  std::span<const uint8_t> GetBytes() const {
    return {reinterpret_cast<const uint8_t*>(commands.data()),
            commands.size() * sizeof(zuna1::CommandRecord)};
  }

  std::vector<zuna1::CommandRecord> commands;
  dla::BindingList bindings;  // where the loader must write addresses into the commands
};

struct TwoCoreCode {
  std::array<CoreCode, 2> cores;
  // Where the tensors lie for two cores, so that no core overwrites what the other one still needs.
  // New buffers have no memory yet. The runtime's AllocateFrom gives them some, and
  // MemoryMap::MapBuffers then writes the addresses into the code of each core.
  dla::MemoryMap memoryMap;
};

// Returns false if a tensor has a dynamic dimension, such as the batch, which the runtime writes
// into the code of one core. Also returns false if there is a buffer in the L1 memory that all
// compiled results of a network share, since the tensors there must not move.
bool CanUseTwoCores(const dla::MemoryMap& map);

// Makes the code of both cores for tensors that lie where `map` says. `bindings` says where the
// code for one core needs the addresses of tensors. Each core must have commands in `partition`.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map);

}  // namespace quiren::zuna::V1_X::multicore
