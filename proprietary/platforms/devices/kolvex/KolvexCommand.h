#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/FileDescriptor.h"
#include "proprietary/platforms/devices/kolvex/SubCommandSource.h"

namespace quiren::platforms::kolvex::V2_0 {

// A command of the kernel driver. It has a member for each compiled result that it runs, and each
// member has one or more sub-commands. All functions log an error when they fail.
class KolvexCommand {
 public:
  using Handle = quiren::kolvex::Handle;

  // Returns nullptr if the driver can't create a command.
  static std::unique_ptr<KolvexCommand> Create(std::shared_ptr<KolvexSession> session);
  ~KolvexCommand();
  KolvexCommand(const KolvexCommand&) = delete;
  KolvexCommand& operator=(const KolvexCommand&) = delete;

  // What a member uses of the memory on the chip (VLM).
  struct VlmUse {
    uint64_t size;     // bytes
    uint64_t context;  // see SubCommandParameter::kVlmContext
  };
  // Adds a member and creates its sub-commands.
  bool AddMember(const SubCommands& work, const VlmUse& vlm);
  // Makes two sub-commands run at the same time. They can wait for each other's signals.
  bool AddPack(Handle first, Handle second);
  // Makes the second sub-command start when the first one is done.
  bool AddEdge(Handle first, Handle second);
  // To be called once, before the first run and after all functions above.
  bool Build();

  // The sub-commands of each member, in the order in which members were added.
  const std::vector<std::vector<Handle>>& GetSubCommands() const { return subCommands_; }

  // Sends parameters to the driver, unless they are the same as in the last call.
  //
  // `commandValues`: priority, abort time, deadline, single answer, power policy, delayed power-off
  // time, application type.
  // `subCommandValues`: six values for each sub-command: sustained speed, boost value, highest and
  // lowest boost value, execution time, suggested time.
  void SetParameters(const std::vector<uint64_t>& commandValues,
                     const std::vector<uint64_t>& subCommandValues);

  // Returns when the command is done: 0 for success, quiren::kolvex::kTimedOut, or any other number
  // for a failure.
  int Run() const;
  // Starts the command when `inputFence` signals, or at once if that is negative. Returns a fence
  // that signals when the command is done, or an empty descriptor for a failure.
  util::FileDescriptor RunFenced(int inputFence) const;
  quiren::kolvex::RunStatus GetFencedStatus() const;
  uint64_t GetRunInfo(Handle subCommand, quiren::kolvex::SubCommandInfo item) const;

 private:
  KolvexCommand(std::shared_ptr<KolvexSession> session, Handle handle)
      : session_(std::move(session)), handle_(handle) {}
  const quiren::kolvex::KolvexLibrary& GetLibrary() const { return session_->GetLibrary(); }

  const std::shared_ptr<KolvexSession> session_;
  const Handle handle_;
  std::vector<std::vector<Handle>> subCommands_;
  std::vector<DriverMemory> memory_;  // keeps the buffers of all sub-commands alive
  std::vector<uint64_t> sentCommandValues_, sentSubCommandValues_;  // by SetParameters
};

}  // namespace quiren::platforms::kolvex::V2_0
