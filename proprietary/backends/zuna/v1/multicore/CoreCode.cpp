#include "proprietary/backends/zuna/v1/multicore/CoreCode.h"

#include <llvm/ADT/STLExtras.h>

#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

using zuna1::CommandRecord;
using zuna1::Field;

// Returns whether one of two groups writes memory that the other one reads or writes.
bool DependOnEachOther(const Accesses& a, const Accesses& b, const dla::MemoryMap& map) {
  // Returns whether a tensor of one list shares memory with a tensor of the other.
  const auto overlap = [&map](const auto& tensors, const auto& others) {
    return llvm::any_of(tensors, [&](uint32_t tensor) {
      return llvm::any_of(others, [&](uint32_t other) {
        return ShareMemory(map.mObjectMap[tensor], map.mObjectMap[other]);
      });
    });
  };
  return overlap(a.writes, b.writes) || overlap(a.writes, b.reads) || overlap(b.writes, a.reads);
}

// Returns the code of one core: its commands of the stream, with new fields that say what each
// command waits for. A command can wait for the one before it, or for a signal of the other core.
std::vector<CommandRecord> MakeCommands(const CommandStream& stream, const Core& core,
                                        uint32_t otherCore, const dla::MemoryMap& map) {
  std::vector<CommandRecord> commands;
  commands.reserve(core.size());
  uint32_t groupBegin = 0;  // the first command of the current group, which has one or two
  for (uint32_t i = 0; i < core.size(); ++i) {
    const uint32_t source = core.commands[i];
    const bool startsGroup = stream.StartsGroup(source);

    // The second command of a group needs the first one. The first command only waits for the group
    // before it if one of the two groups writes memory that the other one uses. The field
    // `nextDepends` of the command before says the same.
    bool depends = !startsGroup;
    if (i > 0 && startsGroup) {
      const uint32_t previousGroup = core.commands[groupBegin];
      depends = DependOnEachOther(stream.accesses[previousGroup], stream.accesses[source], map);
      commands.back().SetLowBits(Field::nextDepends, depends);
    }
    if (startsGroup) groupBegin = i;

    // Copy the command. `signals` and `waits` have a bit for each core: only that of the other core
    // may be 1.
    CommandRecord& command = commands.emplace_back(stream.commands[source]);
    command.SetLowBits(Field::number, i + 1);
    command.SetLowBits(Field::signals, uint32_t{core.signals.test(i)} << otherCore);
    command.SetLowBits(Field::waits, uint32_t{core.waits.test(i)} << otherCore);
    command.SetLowBits(Field::depends, depends);
    command.SetLowBits(Field::nextDepends, !command.Get(Field::endsGroup));
  }

  // The core stops behind its last group.
  commands[groupBegin].SetLowBits(Field::stops, 1);
  return commands;
}

}  // namespace

// Returns false for code with a dynamic batch, since the runtime writes the batch into the code of
// one core. Also returns false where other results share tensors in L1 with this one, since these
// tensors must not move.
bool CanUseTwoCores(const dla::MemoryMap& map) {
  return llvm::none_of(map.mBufferMap,
                       [](const auto& buffer) { return buffer.IsSharedOnChip(); }) &&
         llvm::none_of(map.mObjectMap,
                       [](const auto& object) { return object.objGraphDimensions.IsDynamic(); });
}

// Makes the code of both cores from `stream`, the commands that were compiled for one core.
// `partition` says which core runs which of them. `bindings` says where the loader must write
// addresses into the code for one core, and is translated to the new positions.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map) {
  TwoCoreCode code;
  // For each command of the stream: the core that runs it, and its position in that core's code.
  std::vector<std::pair<uint32_t, uint32_t>> places(stream.size());
  for (uint32_t core = 0; core < 2; ++core) {
    code.cores[core].commands = MakeCommands(stream, partition[core], 1 - core, map);
    for (uint32_t i = 0; i < partition[core].size(); ++i) {
      places[partition[core].commands[i]] = {core, i};
    }
  }

  // Find the new position of each address: the same field of the same command, in the code of its
  // core.
  for (dla::Binding binding : bindings.mBindings) {
    const auto [core, command] = places[binding.mOffset / sizeof(CommandRecord)];
    binding.mOffset = command * sizeof(CommandRecord) + binding.mOffset % sizeof(CommandRecord);
    code.cores[core].bindings.mBindings.push_back(binding);
  }

  for (CoreCode& core : code.cores) core.bindings.MakeAllPending();
  code.memoryMap = std::move(map);
  return code;
}

}  // namespace quiren::zuna::V1_X::multicore
