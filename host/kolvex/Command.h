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

// Returns whether each command should be logged, with its sub-commands and parameters. That is so
// if the environment variable QUIREN_HOST_COMMANDS is set.
bool IsLoggingCommands();
void LogCommand(const std::string& line);

// L1, the fast memory on the chip, as one session with the driver sees it. Each sub-command belongs
// to a context, which has a number. All find L1 at the same device address, but sub-commands of
// different contexts find different contents there. The contents for context 2 and all higher ones
// are lost after each run.
class L1 {
 public:
  // The context whose sub-commands use the memory that GetBlock returns. Sub-commands of other
  // contexts don't see what is in it.
  static constexpr uint64_t kContextOfSession = 1;

  L1() = default;
  ~L1();
  L1(const L1&) = delete;
  L1& operator=(const L1&) = delete;

  // Returns L1 as the session itself sees it. The first call allocates it.
  host::soc::Block GetBlock();
  // Adds L1 to `memory`, which is the memory that a sub-command sees. The sub-command belongs to
  // `context`, and finds the contents of this context in L1. `usage` is how many bytes of L1 the
  // sub-command needs. If `usage` is 0, the added block has no memory, so that any access to L1
  // fails.
  //
  // Adds nothing if `context` is kContextOfSession: its sub-commands use the block that GetBlock
  // returns, which every sub-command can access unless `memory` hides it. Adds nothing before the
  // first call of GetBlock, either.
  void AddTo(host::soc::Memory& memory, uint64_t context, uint64_t usage);
  // Fills L1 with zeros for all contexts above kContextOfSession. This must be called after each
  // run, so that the next run doesn't find the contents of the last one.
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

// These functions are for the MicroP, whose sub-commands belong to no session.
// GetMemoryOfAllSessions makes the memory that such a sub-command sees, by calling L1::AddTo for
// every session. ClearContextsOfAllSessions calls L1::ClearContexts for every session.
host::soc::Memory GetMemoryOfAllSessions(uint64_t l1Context, uint64_t l1Usage);
void ClearContextsOfAllSessions();

// A piece of work for one accelerator or one of its cores, as the driver's caller describes it.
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
  // How long the last successful run took, in microseconds. `ipTime` is how long the accelerator
  // worked. `driverTime` also includes the time for starting the accelerator.
  std::atomic<uint32_t> ipTime = 0, driverTime = 0;

  host::soc::SubCommand work = {};  // the same sub-command, as the accelerator's simulator gets it
};

// Sub-commands that run at the same time, and can send each other signals.
using Pack = std::vector<SubCommand*>;

// Runs packs one after the other. The caller must have set all members of each SubCommand::work
// except `signals`, which this function sets. After `abortTime` milliseconds, no further pack is
// started; 0 means no limit. Returns 0 for success, or -1 for a failure. Returns kTimedOut if there
// was no time to start all packs, or if sub-commands would wait for signals forever.
int RunPacks(std::span<const Pack> packs, uint32_t abortTime);

// A command of the kernel driver: sub-commands, and the order in which they run. An edge between
// two of them makes the second one wait until the first one is done. Those in the same pack run at
// the same time. A command is built once, and can then run any number of times.
class Command {
 public:
  // All commands of a session share `isRunning`. A command locks it while it runs, so that only one
  // of them runs at a time.
  Command(std::shared_ptr<L1> l1, std::shared_ptr<std::mutex> isRunning)
      : l1_(std::move(l1)), isRunning_(std::move(isRunning)) {}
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

  // Returns false if an edge or a pack names a sub-command that this command doesn't have, or if
  // sub-commands would wait for each other.
  bool Build();

  // Returns 0, kTimedOut, or -1 for a failure.
  int Run();
  // Starts the command in a thread, as soon as `inputFence` signals, or at once if that is -1.
  // First waits for the end of an earlier fenced run of this command. Returns a fence that signals
  // at the end of the run, and that the caller has to close, or -1 for a failure.
  int RunFenced(int inputFence);
  // Returns how the last run ended. This is only valid when no run is going on.
  RunStatus GetStatus() const { return status_; }

  const std::map<Handle, std::shared_ptr<SubCommand>>& GetSubCommands() const {
    return subCommands_;
  }

 private:
  using Pair = std::pair<Handle, Handle>;

  void Log() const;
  void WaitForFencedRun();
  int RunNow();
  // Tells the simulators where the buffers of each sub-command are, and how large. Returns 0, or -1
  // if a buffer was released, or if a sub-command has no buffers.
  int SetSimulatorBuffers();

  std::shared_ptr<L1> l1_;
  std::shared_ptr<std::mutex> isRunning_;
  std::map<Handle, std::shared_ptr<SubCommand>> subCommands_;
  std::vector<Pair> edges_, packedPairs_;
  std::vector<Pack> packs_;  // in the order in which they run; empty until the command is built
  std::atomic<uint32_t> abortTime_ = 0;  // milliseconds, 0 for no limit
  std::atomic<RunStatus> status_ = RunStatus::kDone;
  std::thread fencedRun_;
};

}  // namespace quiren::kolvex
