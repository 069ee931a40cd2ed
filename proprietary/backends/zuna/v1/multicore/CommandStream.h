#pragma once

#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qir/serialization/MemoryMap.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X::multicore {

// Objects by their position in the memory map, each once.
struct Accesses {
  llvm::SmallVector<uint32_t, 4> reads;
  llvm::SmallVector<uint32_t, 1> writes;
};

// Code for one core. A command works alone, or together with the one behind it, as a group.
struct CommandStream {
  uint32_t size() const { return static_cast<uint32_t>(commands.size()); }
  bool StartsGroup(uint32_t i) const {
    return i == 0 || commands[i - 1].Get(zuna1::Field::endsGroup);
  }
  uint32_t GroupSize(uint32_t first) const {
    return commands[first].Get(zuna1::Field::endsGroup) ? 1 : 2;
  }

  std::vector<zuna1::CommandRecord> commands;
  std::vector<Accesses> accesses;  // of a whole group, under its first command
};

// Nothing for code that isn't whole groups, or takes an address that isn't there.
std::optional<CommandStream> ReadCommandStream(std::span<const uint8_t> code,
                                               const dla::BindingList& bindings,
                                               const dla::MemoryMap& map);

}  // namespace quiren::zuna::V1_X::multicore
