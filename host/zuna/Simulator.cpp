// The simulator of ZUNA, which the simulated chip in host/soc starts for each sub-command.
// This file executes the commands of ZUNA 1.5 to 2.1 one by one. ZUNA 3.0 has commands of another
// kind, which host/zuna3 executes.

#include <algorithm>
#include <mutex>
#include <optional>

#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "host/zuna/Executor.h"
#include "host/zuna/Order.h"
#include "host/zuna/Schedule.h"
#include "host/zuna3/Job.h"
#include "quiren/proprietary/kolvex/Metadata.h"

namespace quiren::host::zuna {
namespace {

constexpr char kName[] = "zuna";  // in the log

// Executes a buffer of commands of ZUNA 1.5 to 2.1 on one core, one after the other.
class CommandJob : public soc::Job {
 public:
  // `order` is shared by the jobs of all cores of the pack.
  CommandJob(const soc::SubCommand& subCommand, std::span<const uint8_t> commands,
             std::shared_ptr<Order> order)
      : memory_(subCommand.memory),
        signals_(*subCommand.signals),
        core_(subCommand.core),
        commands_(commands),
        order_(std::move(order)) {
    for (size_t i = 0; i < Count();) {
      const zuna1::CommandRecord record = GetRecord(i);
      order_->CountSignals(core_, record);
      i += record.Get(Field::endsGroup) ? 1 : 2;
    }
  }

  // Executes commands until all are done, one fails, or one has to wait for a signal of another
  // core. If it has to wait, the next call goes on with it.
  State Run() override {
    try {
      while (next_ < Count()) {
        const zuna1::CommandRecord record = GetRecord(next_);
        order_->CheckSignals(core_, Command(record, memory_));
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

  // Runs the group that begins with `record`, the command at `next_`, and moves `next_` behind the
  // group. A group is one command, or two if the second one reads the result of the first one,
  // which isn't stored. Returns whether the accelerator stops after the group.
  bool RunGroup(const zuna1::CommandRecord& record) {
    const Command command(record, memory_);
    if (!command[Field::endsGroup]) return RunPair(command);
    if (soc::OnlyFollowsSchedules()) {
      CheckMemory(command, /*isSecond=*/false);
    } else {
      StoreResult(command, Execute(command, nullptr));
    }
    CheckScheduleOfCommand(command, nullptr);
    CheckScheduleOfGroup(command, nullptr);
    ++next_;
    return command[Field::stops];
  }

  // Does the same for a group of two commands.
  bool RunPair(const Command& first) {
    if (next_ + 1 == Count()) first.Refuse(Field::endsGroup, "no command follows");
    const zuna1::CommandRecord record = GetRecord(next_ + 1);
    const Command second(record, memory_);
    std::optional<Tensor> result;
    if (soc::OnlyFollowsSchedules()) {
      CheckMemory(first, /*isSecond=*/false);
    } else {
      result = Execute(first, nullptr);
    }
    CheckScheduleOfCommand(first, &second);
    ++next_;

    if (!second[Field::endsGroup]) second.Refuse(Field::endsGroup, "a group has two commands");
    if (result) {
      StoreResult(second, Execute(second, &*result));
    } else {
      CheckMemory(second, /*isSecond=*/true);
    }
    CheckScheduleOfCommand(second, nullptr);
    CheckScheduleOfGroup(first, &second);
    ++next_;
    return first[Field::stops] || second[Field::stops];
  }

  // Checks that the tensors of a command that isn't executed lie in memory.
  static void CheckMemory(const Command& command, bool isSecond) {
    for (const MemoryAccess& access : GetAccesses(command, isSecond)) {
      const MemoryRange range = GetSpannedRange(access.memory);
      command.GetBytes(access.address, range.begin - command[access.address],
                       range.end - range.begin);
    }
  }

  // Checks the tiles of a command, and whether they fit into the share buffer. If `command` is the
  // first of two commands in a group, `consumer` is the second one. Otherwise it is nullptr.
  static void CheckScheduleOfCommand(const Command& command, const Command* consumer) {
    CheckTiles(command, consumer);
    CheckRoomInShareBuffer(command);
  }

  // Checks that the commands of a group use different parts of the chip's buffers, and that the
  // group waits for other groups that use the same memory. `second` is nullptr if the group has a
  // single command.
  void CheckScheduleOfGroup(const Command& first, const Command* second) {
    CheckConvolutionBuffer(first, second);
    CheckBanksOfShareBuffer(first, second);
    order_->AddGroup(core_, first, second);
  }

  // Takes one signal from each core that a group waits for. `record` is the group's first command.
  // Returns false, and takes no signal, if a signal from one of these cores is missing.
  bool TakeSignals(const zuna1::CommandRecord& record) {
    bool haveAllSignals = true;
    ForEachCore(record.Get(Field::waits), [&](uint32_t core) {
      const auto signal = signals_.find({core, core_});
      haveAllSignals = haveAllSignals && signal != signals_.end() && signal->second > 0;
    });
    if (haveAllSignals) {
      ForEachCore(record.Get(Field::waits), [&](uint32_t core) { --signals_[{core, core_}]; });
    }
    return haveAllSignals;
  }

  // Sends a signal to the cores that wait until a group is done. `record` is the group's first
  // command.
  void SendSignals(const zuna1::CommandRecord& record) {
    ForEachCore(record.Get(Field::signals), [&](uint32_t core) { ++signals_[{core_, core}]; });
  }

  soc::Memory memory_;
  soc::Signals& signals_;
  uint32_t core_;  // the core that executes the commands
  std::span<const uint8_t> commands_;
  size_t next_ = 0;  // index of the next command to execute
  std::shared_ptr<Order> order_;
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
    return std::make_unique<CommandJob>(command, code.subspan(metadata.firstCommand, size),
                                        GetOrder(command.signals));
  }

 private:
  // Returns the object that checks whether the cores of a pack wait for each other. All jobs of a
  // pack have the same `signals`, and share this object.
  std::shared_ptr<Order> GetOrder(const soc::Signals* signals) {
    const std::lock_guard lock(mutex_);
    std::erase_if(orders_, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<Order>& entry = orders_[signals];
    std::shared_ptr<Order> order = entry.lock();
    if (!order) entry = order = std::make_shared<Order>();
    return order;
  }

  std::mutex mutex_;
  std::map<const soc::Signals*, std::weak_ptr<Order>> orders_;  // of the packs that are running
};

}  // namespace
}  // namespace quiren::host::zuna

quiren::host::soc::Simulator* quirenSimulator() {
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& simulator = *new quiren::host::zuna::ZunaSimulator;
  return &simulator;
}
