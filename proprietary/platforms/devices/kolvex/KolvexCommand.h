#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/FileDescriptor.h"
#include "proprietary/platforms/devices/kolvex/SubCommandSource.h"

namespace quiren::platforms::kolvex::V2_0 {

// A command of the kernel driver: the work of several accelerators, and what it waits for.
// Failures leave a line in the log.
class KolvexCommand {
 public:
  using Handle = quiren::kolvex::Handle;

  // Null when there can't be one.
  static std::unique_ptr<KolvexCommand> Create(std::shared_ptr<KolvexSession> session);
  ~KolvexCommand();
  KolvexCommand(const KolvexCommand&) = delete;
  KolvexCommand& operator=(const KolvexCommand&) = delete;

  struct VlmUse {
    uint64_t size;
    uint64_t context;
  };
  // The sub-commands of the next member.
  bool AddMember(const SubCommands& work, const VlmUse& vlm);
  bool RunBesideEachOther(Handle first, Handle second);
  bool RunInOrder(Handle first, Handle second);
  bool Build();

  // For each member, in the order in which they were added.
  const std::vector<std::vector<Handle>>& GetSubCommands() const { return subCommands_; }

  // Of the command: priority, abort time, deadline, single answer, power policy, delayed power-off
  // time, application type. Of each sub-command: sustained speed, boost value, its most and its
  // least, execution time, suggested time. What the driver knows already isn't sent again.
  void SetParameters(const std::vector<uint64_t>& ofCommand,
                     const std::vector<uint64_t>& ofSubCommands);

  // 0, quiren::kolvex::kTimedOut, or any other number for a failure.
  int Run() const;
  // Signals when the work is done. Nothing for a failure.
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
  std::vector<DriverMemory> memory_;  // that sub-commands refer to
  std::vector<uint64_t> sentOfCommand_, sentOfSubCommands_;
};

}  // namespace quiren::platforms::kolvex::V2_0
