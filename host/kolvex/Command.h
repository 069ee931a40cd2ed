#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

#include "host/soc/Soc.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

inline constexpr char kLibrary[] = "kolvex";

// Whether the log should say what each command is made of, and what parameters it gets later. The
// environment variable QUIREN_HOST_COMMANDS asks for it.
bool IsLoggingCommands();
void LogCommand(const std::string& line);

// The VLM is the memory on the chip, of which each session has one. Sub-commands choose a context.
// All contexts find the VLM at the same device address, but each has contents of its own there.
// From context 2 on, the contents are lost after each run.
class Vlm {
 public:
  // The context whose contents are the block that the session itself sees.
  static constexpr uint64_t kContextOfSession = 1;

  Vlm() = default;
  ~Vlm();
  Vlm(const Vlm&) = delete;
  Vlm& operator=(const Vlm&) = delete;

  // Returns the block that the session sees, and allocates it on the first call.
  host::soc::Block GetBlock();
  // Adds the VLM, as a sub-command of `context` sees it, to the memory of this sub-command. `usage`
  // is the number of bytes that it needs. If that is 0, it can't access the VLM, except in
  // kContextOfSession.
  void AddTo(host::soc::Memory& memory, uint64_t context, uint64_t usage);
  // Clears the contexts whose contents don't outlive a run. To be called after each run.
  void ClearContexts();

 private:
  static constexpr uint64_t kSize = 16 << 20;
  struct Unmap {
    void operator()(uint8_t* memory) const;
  };

  std::mutex mutex_;
  host::soc::Block block_;
  std::map<uint64_t, std::unique_ptr<uint8_t, Unmap>> contents_;  // by context
};

// The same for a sub-command that belongs to no session, as those of the MicroP. It may use the VLM
// of any session.
host::soc::Memory GetMemoryOfAllSessions(uint64_t vlmContext, uint64_t vlmUsage);
void ClearContextsOfAllSessions();

// A piece of work that one accelerator does in one go, as the driver's caller describes it.
struct SubCommand {
  explicit SubCommand(DeviceType deviceType) : type(deviceType) {}

  void SetParameter(SubCommandParameter id, uint64_t value) { parameters[id] = value; }
  uint64_t GetParameter(SubCommandParameter id) const {
    const auto found = parameters.find(id);
    return found == parameters.end() ? 0 : found->second;
  }

  const DeviceType type;
  std::map<SubCommandParameter, uint64_t> parameters;
  std::vector<uint8_t*> buffers;  // host addresses
  // How long the last run took, in microseconds: the accelerator's work, and together with its
  // start.
  std::atomic<uint32_t> ipTime = 0, driverTime = 0;

  host::soc::SubCommand work = {};  // the same sub-command, as its engine gets it
};

// Sub-commands that run side by side, and can send each other signals.
using Pack = std::vector<SubCommand*>;

// Runs packs one after the other. The `work` of their sub-commands has to be complete. Once
// `abortTime` milliseconds have passed, no further pack starts; 0 means no limit. Returns 0,
// kTimedOut, or -1 for a failure.
int RunPacks(std::span<const Pack> packs, uint32_t abortTime);

// Sub-commands, and the order in which they run. Two sub-commands can be connected by an edge,
// which lets the second one wait until the first one is done, or belong to the same pack. Commands
// are built once, and then run any number of times.
class Command {
 public:
  // `isRunning` is shared by the commands of a session. A command locks it while it runs, so that
  // they run one at a time.
  Command(std::shared_ptr<Vlm> vlm, std::shared_ptr<std::mutex> isRunning)
      : vlm_(std::move(vlm)), isRunning_(std::move(isRunning)) {}
  ~Command() { WaitForFencedRun(); }

  void Add(Handle handle, std::shared_ptr<SubCommand> subCommand) {
    subCommands_.emplace(handle, std::move(subCommand));
  }
  void AddEdge(Handle first, Handle second) { edges_.push_back({first, second}); }
  // Puts two sub-commands, and those that share a pack with them, into the same pack.
  void AddPack(Handle first, Handle second) { packedPairs_.push_back({first, second}); }
  void SetParameter(CommandParameter id, uint64_t value) {
    if (id == CommandParameter::kAbortTime) abortTime_ = value;
  }

  // Returns false if an edge or a pack names a sub-command of another command, or if sub-commands
  // would wait for each other.
  bool Build();

  // Returns 0, kTimedOut, or -1 for a failure.
  int Run();
  // Runs the command in a thread of its own, as soon as `inputFence` signals; -1 lets it run at
  // once. Doesn't wait for the end of the run, but for that of an earlier fenced run of this
  // command. Returns a fence that signals at the end, or -1 if there can't be one.
  int RunFenced(int inputFence);
  // Returns how the last run ended.
  RunStatus GetStatus() const { return status_; }

  const std::map<Handle, std::shared_ptr<SubCommand>>& GetSubCommands() const {
    return subCommands_;
  }

 private:
  using Pair = std::pair<Handle, Handle>;

  void Log() const;
  void WaitForFencedRun();
  int RunNow();
  // Gives the engines the buffers of all sub-commands. Returns -1 if one was released, or is
  // missing.
  int FindBuffers();

  std::shared_ptr<Vlm> vlm_;
  std::shared_ptr<std::mutex> isRunning_;
  std::map<Handle, std::shared_ptr<SubCommand>> subCommands_;
  std::vector<Pair> edges_, packedPairs_;
  std::vector<Pack> packs_;  // in the order in which they run; empty until the command is built
  std::atomic<uint32_t> abortTime_ = 0;  // milliseconds, 0 for no limit
  std::atomic<RunStatus> status_ = RunStatus::kDone;
  std::thread fencedRun_;
};

}  // namespace quiren::kolvex
