// The simulator of ZUNA, which the simulated chip in host/soc starts for each sub-command.
// This file executes the commands of ZUNA 1.5 to 2.1 one by one. ZUNA 3.0 has commands of another
// kind, which host/zuna3 executes.

#include <algorithm>
#include <optional>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "host/zuna/Executor.h"
#include "host/zuna3/Job.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::zuna {
namespace {

constexpr char kName[] = "zuna";  // in the log

// Executes a buffer of commands of ZUNA 1.5 to 2.1 on one core, one after the other.
class CommandJob : public soc::Job {
 public:
  CommandJob(const soc::SubCommand& subCommand, std::span<const uint8_t> commands)
      : memory_(subCommand.memory),
        signals_(*subCommand.signals),
        core_(subCommand.core),
        commands_(commands) {}

  // Executes commands until all are done, one fails, or one has to wait for a signal of another
  // core. If it has to wait, the next call goes on with it.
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

  // Executes the group that begins with `first`, the command at `next_`, and moves `next_` behind
  // the group. A group is one command, or two if the second one reads the result of the first one,
  // which isn't stored. Returns whether the accelerator stops after the group.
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

  // Takes one signal from each core that a group waits for. `record` is the group's first command.
  // Returns false, and takes no signal, if a signal from one of these cores is missing.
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

  // Sends a signal to the cores that wait until a group is done. `record` is the group's first
  // command.
  void SendSignals(const zuna1::CommandRecord& record) {
    ForEachCore(record, Field::signals, [&](uint32_t core) { ++signals_[{core_, core}]; });
  }

  soc::Memory memory_;
  soc::Signals& signals_;
  uint32_t core_;  // the core that executes the commands
  std::span<const uint8_t> commands_;
  size_t next_ = 0;  // index of the next command to execute
};

// Starts the right simulator for a buffer of commands.
class ZunaSimulator : public soc::Simulator {
 public:
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    if (zuna3::IsForZuna3(command)) return zuna3::CreateJob(command);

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

quiren::host::soc::Simulator* quirenSimulator() {
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& simulator = *new quiren::host::zuna::ZunaSimulator;
  return &simulator;
}
