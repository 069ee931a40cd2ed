#pragma once

#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X::multicore {

// The tensors that a group of commands reads and writes, each listed once. `reads` leaves out
// biases and some other constants, which no command writes. A tensor is given by its index in the
// memory map's list of objects.
struct Accesses {
  llvm::SmallVector<uint32_t, 4> reads;
  llvm::SmallVector<uint32_t, 1> writes;
};

// Code for one core, as a list of commands. A command runs alone, or together with the next one.
// Either is called a group.
struct CommandStream {
  uint32_t size() const { return static_cast<uint32_t>(commands.size()); }
  bool StartsGroup(uint32_t i) const {
    return i == 0 || commands[i - 1].Get(zuna1::Field::endsGroup);
  }
  uint32_t GroupSize(uint32_t first) const {
    return commands[first].Get(zuna1::Field::endsGroup) ? 1 : 2;
  }

  // Returns what the group of command `i` reads and writes.
  const Accesses& GetGroupAccesses(uint32_t i) const {
    return accesses[StartsGroup(i) ? i : i - 1];
  }

  std::vector<zuna1::CommandRecord> commands;
  std::vector<Accesses> accesses;  // by command; the first one of a group has those of the group
  size_t tensorCount = 0;          // all objects of the memory map, used or not
};

// Reads the commands from `code`, and finds out which tensors they read and write. `bindings` says
// which fields of the commands hold the addresses of which tensors. Returns std::nullopt if `code`,
// a binding or the map is invalid, for example if `code` is empty, or if `map` doesn't have the
// tensor of a binding.
std::optional<CommandStream> ReadCommandStream(std::span<const uint8_t> code,
                                               const dla::BindingList& bindings,
                                               const dla::MemoryMap& map);

}  // namespace quiren::zuna::V1_X::multicore
