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

// Returns whether command `i` of a core depends on the previous one.
bool MustWaitForPrevious(const CommandStream& stream, const Core& core, uint32_t i,
                         const dla::MemoryMap& map) {
  const uint32_t previous = core.commands[i - 1], command = core.commands[i];  // in the stream
  // Two commands are a group if the second one gets its input directly from the first one.
  const bool isSecondOfGroup = !stream.StartsGroup(command);
  if (isSecondOfGroup) return true;
  return DependOnEachOther(stream.GetGroupAccesses(previous), stream.GetGroupAccesses(command),
                           map);
}

// Writes into each command of a core whether it depends on the previous command. If not, both can
// run at the same time. There is no field for dependencies on other commands of the core.
void EncodeWaitsForPrevious(const CommandStream& stream, const Core& core,
                            const dla::MemoryMap& map, std::vector<CommandRecord>& commands) {
  commands.front().SetLowBits(Field::depends, 0);
  for (uint32_t i = 1; i < core.size(); ++i) {
    const bool mustWait = MustWaitForPrevious(stream, core, i, map);
    commands[i].SetLowBits(Field::depends, mustWait);
    commands[i - 1].SetLowBits(Field::nextDepends, mustWait);
  }
  commands.back().SetLowBits(Field::nextDepends, 0);
}

// Returns the position in the code of a core at which its last group begins. A group is one command
// that runs alone, or two that run together.
uint32_t FindLastGroup(const CommandStream& stream, const Core& core) {
  const uint32_t last = core.size() - 1;
  return stream.StartsGroup(core.commands[last]) ? last : last - 1;
}

// Returns the code of one core: copies of its commands, which now also say when to wait for the
// other core, and when to send it a signal.
std::vector<CommandRecord> MakeCommands(const CommandStream& stream, const Core& core,
                                        uint32_t otherCore, const dla::MemoryMap& map) {
  std::vector<CommandRecord> commands;
  commands.reserve(core.size());
  for (const uint32_t command : core.commands) commands.push_back(stream.commands[command]);

  // Let the core exchange signals with the other core. The fields for that have a bit for each
  // core.
  const uint32_t otherCoreBit = 1u << otherCore;
  for (uint32_t i = 0; i < core.size(); ++i) {
    commands[i].SetLowBits(Field::number, i + 1);
    commands[i].SetLowBits(Field::signals, core.signals.test(i) ? otherCoreBit : 0);
    commands[i].SetLowBits(Field::waits, core.waits.test(i) ? otherCoreBit : 0);
  }
  // Within this core, a command may also have to wait for the command before it.
  EncodeWaitsForPrevious(stream, core, map, commands);

  // Let the core stop at the end. If the last two commands run together, the field is set in the
  // first.
  commands[FindLastGroup(stream, core)].SetLowBits(Field::stops, 1);
  return commands;
}

// Where a command is after the commands have been distributed.
struct Place {
  uint32_t core;
  uint32_t position;  // in the code of this core
};
// Returns the place of each command of the stream.
std::vector<Place> FindPlaces(const Partition& partition, uint32_t streamSize) {
  std::vector<Place> places(streamSize);
  for (uint32_t core = 0; core < 2; ++core) {
    for (uint32_t i = 0; i < partition[core].size(); ++i) {
      places[partition[core].commands[i]] = {core, i};
    }
  }
  return places;
}

// Gives each core the bindings of its commands. A binding is a place in the code where the loader
// must write an address, and moves with its command. `newPlaces` says where each command is now.
void DistributeBindings(const dla::BindingList& bindings, const std::vector<Place>& newPlaces,
                        std::array<CoreCode, 2>& cores) {
  for (dla::Binding binding : bindings.mBindings) {
    const Place& newPlace = newPlaces[binding.mOffset / sizeof(CommandRecord)];
    const size_t offsetInCommand = binding.mOffset % sizeof(CommandRecord);
    binding.mOffset = newPlace.position * sizeof(CommandRecord) + offsetInCommand;
    cores[newPlace.core].bindings.mBindings.push_back(binding);
  }
  // Mark all bindings as pending, so that the loader writes their addresses into the new code.
  for (CoreCode& core : cores) core.bindings.MakeAllPending();
}

}  // namespace

// Returns false if the commands must stay on one core. This is the case in two situations:
//   - A tensor has a dynamic dimension, such as the batch. In each inference, the runtime writes
//     the actual batch into the code, but only into that of one core.
//   - `map` has a buffer in the L1 memory that all `CompiledResult`s of a network share. The
//     commands of another `CompiledResult` may expect tensors at their present places there.
bool CanUseTwoCores(const dla::MemoryMap& map) {
  return llvm::none_of(map.mBufferMap,
                       [](const auto& buffer) { return buffer.IsSharedOnChip(); }) &&
         llvm::none_of(map.mObjectMap,
                       [](const auto& object) { return object.objGraphDimensions.IsDynamic(); });
}

// Makes the code of both cores from `stream`, the commands that were compiled for a single core.
// `bindings` says where the loader must write the addresses of tensors into these commands.
TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map) {
  TwoCoreCode code;
  code.cores[0].commands = MakeCommands(stream, partition[0], /*otherCore=*/1, map);
  code.cores[1].commands = MakeCommands(stream, partition[1], /*otherCore=*/0, map);
  DistributeBindings(bindings, FindPlaces(partition, stream.size()), code.cores);
  code.memoryMap = std::move(map);
  return code;
}

}  // namespace quiren::zuna::V1_X::multicore
