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

// Returns false if the commands must stay on one core. This is the case in two situations:
//   - A tensor has a dynamic dimension, such as the batch. In each inference, the runtime writes
//     the actual batch into the code, but only into that of one core.
//   - `map` has a buffer in the L1 memory that all `CompiledResult`s of a network share. The
//     commands of another `CompiledResult` may expect tensors at their present places there.
bool CanUseTwoCores(const dla::MemoryMap& map);

// Makes the code of both cores from `stream`, the commands that were compiled for a single core.
// `bindings` says where the addresses of tensors must be written into these commands, and `map`
// says where the tensors lie. `partition` must have commands for each core.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map);

}  // namespace quiren::zuna::V1_X::multicore
