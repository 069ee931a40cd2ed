#include <algorithm>
#include <optional>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "host/zuna/Executor.h"
#include "host/zuna3/Job.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::zuna {
namespace {

constexpr char kName[] = "zuna";

// Executes a buffer of commands, one after the other.
class CommandJob : public soc::Job {
 public:
  CommandJob(const soc::SubCommand& subCommand, std::span<const uint8_t> commands)
      : memory_(subCommand.memory),
        signals_(*subCommand.signals),
        core_(subCommand.core),
        commands_(commands) {}

  State Run() override {
    try {
      while (next_ < Count()) {
        const zuna1::CommandRecord record = GetRecord(next_);
        if (!TakeSignals(record)) return State::kWaiting;
        const bool stops = RunGroup(record);
        SendSignals(record);
        if (next_ == Count() && !stops) {
          Command(record, memory_)
              .Refuse(Field::stops, "the processor runs on behind the last command");
        }
      }
      return State::kDone;
    } catch (const std::exception& error) {
      LogError(kName, "command {} of {}: {}", next_ + 1, Count(), error.what());
      return State::kFailed;
    }
  }

 private:
  size_t Count() const { return commands_.size() / sizeof(zuna1::CommandRecord); }

  zuna1::CommandRecord GetRecord(size_t i) const {
    zuna1::CommandRecord record;
    std::memcpy(&record, &commands_[i * sizeof record], sizeof record);
    return record;
  }

  // Executes the group that begins with `first`, the command at `next_`: one command, or two of
  // which the second reads the result of the first. Returns whether the accelerator stops after it.
  bool RunGroup(const zuna1::CommandRecord& first) {
    const Command command(first, memory_);
    const Tensor result = Execute(command, nullptr);
    if (command[Field::endsGroup]) {
      StoreResult(command, result);
      ++next_;
      return command[Field::stops];
    }
    if (next_ + 1 == Count()) command.Refuse(Field::endsGroup, "no command follows");
    ++next_;
    const zuna1::CommandRecord record = GetRecord(next_);
    const Command second(record, memory_);
    if (!second[Field::endsGroup]) second.Refuse(Field::endsGroup, "a group has two commands");
    StoreResult(second, Execute(second, &result));
    ++next_;
    return command[Field::stops] || second[Field::stops];
  }

  // Calls f(core) for each core whose bit is set in the field `mask`.
  template <class F>
  static void ForEachCore(const zuna1::CommandRecord& record, Field mask, F f) {
    for (uint32_t core = 0; core < 32; ++core) {
      if (record.Get(mask) >> core & 1) f(core);
    }
  }

  // Takes one signal from each core that the group waits for, where `record` is its first command.
  // Returns false, and takes no signal, if one of them is missing.
  bool TakeSignals(const zuna1::CommandRecord& record) {
    bool haveAllSignals = true;
    ForEachCore(record, Field::waits, [&](uint32_t core) {
      const auto signal = signals_.find({core, core_});
      haveAllSignals = haveAllSignals && signal != signals_.end() && signal->second > 0;
    });
    if (haveAllSignals) {
      ForEachCore(record, Field::waits, [&](uint32_t core) { --signals_[{core, core_}]; });
    }
    return haveAllSignals;
  }

  // Tells the cores that wait for the group that it is done. `record` is its first command.
  void SendSignals(const zuna1::CommandRecord& record) {
    ForEachCore(record, Field::signals, [&](uint32_t core) { ++signals_[{core_, core}]; });
  }

  soc::Memory memory_;
  soc::Signals& signals_;
  uint32_t core_;  // the core that executes the commands
  std::span<const uint8_t> commands_;
  size_t next_ = 0;  // index of the next command to execute
};

class ZunaEngine : public soc::Engine {
 public:
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    if (zuna3::IsForZuna3(command)) return zuna3::StartJob(command);

    // The first buffer holds the metadata, the second one the code, which contains the commands.
    using Metadata = kolvex::Zuna1Metadata;
    if (command.buffers.size() < 2 || command.buffers[0].size() != sizeof(Metadata)) {
      LogError(kName, "these aren't commands of ZUNA");
      return nullptr;
    }
    Metadata metadata;
    std::memcpy(&metadata, command.buffers[0].data(), sizeof metadata);

    const std::span<const uint8_t> code = command.buffers[1];
    const uint64_t size = uint64_t{metadata.commandCount} * sizeof(zuna1::CommandRecord);
    if (metadata.codeSize > code.size() || size + metadata.firstCommand > metadata.codeSize) {
      LogError(kName, "{} commands at {} don't lie in {} bytes of code", metadata.commandCount,
               metadata.firstCommand, std::min<uint64_t>(metadata.codeSize, code.size()));
      return nullptr;
    }
    return std::make_unique<CommandJob>(command, code.subspan(metadata.firstCommand, size));
  }
};

}  // namespace
}  // namespace quiren::host::zuna

quiren::host::soc::Engine* quirenEngine() {
  static quiren::host::zuna::ZunaEngine engine;
  return &engine;
}
