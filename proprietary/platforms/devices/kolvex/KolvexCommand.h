#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/FileDescriptor.h"
#include "proprietary/platforms/devices/kolvex/SubCommandSource.h"

namespace quiren::platforms::kolvex::V2_0 {

// A command of Kolvex's kernel driver, which runs one or more compiled results in one go. Each of
// them is a member of the command, and has one or more sub-commands. An error is logged if the
// driver refuses to create, build or run a command.
class KolvexCommand {
 public:
  using Handle = quiren::kolvex::Handle;

  // Returns nullptr if the driver can't create a command.
  static std::unique_ptr<KolvexCommand> Create(std::shared_ptr<KolvexSession> session);
  ~KolvexCommand();
  KolvexCommand(const KolvexCommand&) = delete;
  KolvexCommand& operator=(const KolvexCommand&) = delete;

  // How a member of the command, that is, one compiled result, uses L1, the memory on the chip.
  struct L1Use {
    uint64_t size;     // bytes
    uint64_t context;  // see SubCommandParameter::kL1Context
  };
  // Adds a member and creates its sub-commands. If that fails, the command must be destroyed.
  bool AddMember(const SubCommands& work, const L1Use& l1);
  // Makes two sub-commands run at the same time. They can wait for each other's signals.
  bool AddPack(Handle first, Handle second);
  // Makes the second sub-command wait until the first one is done.
  bool AddEdge(Handle first, Handle second);
  // Completes the command. This must be called once, after all members, packs and edges have been
  // added, and before the first run.
  bool Build();

  // The sub-commands of each member, in the order in which members were added.
  const std::vector<std::vector<Handle>>& GetSubCommands() const { return subCommands_; }

  // Sets the parameters of the following runs. Does nothing if the driver already has them.
  //
  // `commandValues` has the priority, the abort time, the deadline, whether to save power (0 or 1),
  // the power policy, the delayed power-off time and the application type.
  // `subCommandValues` has six values for each sub-command: whether to run at top speed (0 or 1),
  // the boost value, its upper and lower limit, the execution time and the suggested time.
  void SetParameters(const std::vector<uint64_t>& commandValues,
                     const std::vector<uint64_t>& subCommandValues);

  // Runs the command, and returns when it is done. Returns 0 for success,
  // quiren::kolvex::kTimedOut, or any other number for a failure.
  int Run() const;
  // Starts the command when `inputFence` signals, or at once if that is negative. Returns a fence
  // that signals when the command is done, or an empty descriptor for a failure.
  util::FileDescriptor RunFenced(int inputFence) const;
  // Returns how the last run by RunFenced has ended.
  quiren::kolvex::RunStatus GetFencedStatus() const;
  // Returns what the driver has measured for a sub-command in the last run.
  uint64_t GetRunInfo(Handle subCommand, quiren::kolvex::SubCommandInfo item) const;

 private:
  KolvexCommand(std::shared_ptr<KolvexSession> session, Handle handle)
      : session_(std::move(session)), handle_(handle) {}
  const quiren::kolvex::KolvexLibrary& GetLibrary() const { return session_->GetLibrary(); }

  struct Setting {
    quiren::kolvex::SubCommandParameter parameter;
    uint64_t value;
    const char* nameInLog;
  };
  static std::vector<Setting> GetSettings(const SubCommands& work, const L1Use& l1);
  bool SendSettings(Handle subCommand, const std::vector<Setting>& settings) const;
  // Attaches `buffers` to a sub-command. Returns false if that fails, or if `buffers` is empty.
  bool AttachBuffers(Handle subCommand, const std::vector<SubCommands::Buffer>& buffers);

  const std::shared_ptr<KolvexSession> session_;
  const Handle handle_;
  std::vector<std::vector<Handle>> subCommands_;
  std::vector<DriverMemory> memory_;  // keeps buffers of sub-commands alive, except borrowed ones
  std::vector<uint64_t> sentCommandValues_, sentSubCommandValues_;  // by SetParameters
};

}  // namespace quiren::platforms::kolvex::V2_0
