#include "proprietary/backends/zuna/v1/multicore/CoreCode.h"

#include <llvm/ADT/STLExtras.h>

#include "proprietary/backends/zuna/v1/multicore/Remappers.h"

namespace quiren::zuna::V1_X::multicore {
namespace {

using zuna1::CommandRecord;
using zuna1::Field;

// Whether one of two neighbours writes memory that the other one uses.
bool DependOnEachOther(const Accesses& a, const Accesses& b, const dla::MemoryMap& map) {
  const auto meet = [&map](const auto& writes, const auto& others) {
    return llvm::any_of(writes, [&](uint32_t write) {
      return llvm::any_of(others, [&](uint32_t other) {
        return ShareMemory(map.mObjectMap[write], map.mObjectMap[other]);
      });
    });
  };
  return meet(a.writes, b.writes) || meet(a.writes, b.reads) || meet(b.writes, a.reads);
}

std::vector<CommandRecord> MakeCommands(const CommandStream& stream, const Core& core,
                                        uint32_t otherCore, const dla::MemoryMap& map) {
  std::vector<CommandRecord> commands;
  commands.reserve(core.size());
  uint32_t group = 0;  // where the latest one begins
  for (uint32_t i = 0; i < core.size(); ++i) {
    const uint32_t source = core.commands[i];
    const bool startsGroup = stream.StartsGroup(source);
    bool depends = !startsGroup;
    if (i > 0 && startsGroup) {
      depends =
          DependOnEachOther(stream.accesses[core.commands[group]], stream.accesses[source], map);
      commands.back().SetLowBits(Field::nextDepends, depends);
    }
    if (startsGroup) group = i;
    CommandRecord& command = commands.emplace_back(stream.commands[source]);
    command.SetLowBits(Field::number, i + 1);
    command.SetLowBits(Field::signals, uint32_t{core.signals.test(i)} << otherCore);
    command.SetLowBits(Field::waits, uint32_t{core.waits.test(i)} << otherCore);
    command.SetLowBits(Field::depends, depends);
    command.SetLowBits(Field::nextDepends, !command.Get(Field::endsGroup));
  }
  commands[group].SetLowBits(Field::stops, 1);
  return commands;
}

}  // namespace

bool CanUseTwoCores(const dla::MemoryMap& map) {
  return llvm::none_of(map.mBufferMap,
                       [](const auto& buffer) { return buffer.IsSharedOnChip(); }) &&
         llvm::none_of(map.mObjectMap,
                       [](const auto& object) { return object.objGraphDimensions.IsDynamic(); });
}

TwoCoreCode MakeCode(const CommandStream& stream, const Partition& partition,
                     const dla::BindingList& bindings, dla::MemoryMap map) {
  TwoCoreCode code;
  std::vector<std::pair<uint32_t, uint32_t>> places(stream.size());  // core and command there
  for (uint32_t core = 0; core < 2; ++core) {
    code.cores[core].commands = MakeCommands(stream, partition[core], 1 - core, map);
    for (uint32_t i = 0; i < partition[core].size(); ++i) {
      places[partition[core].commands[i]] = {core, i};
    }
  }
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
