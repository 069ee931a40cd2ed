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

// Whether the log says what each command is made of, and what parameters it gets later.
bool IsLoggingCommands();
void LogCommand(const std::string& line);

// The memory on the chip. It has one address, where each context finds contents of its own. From
// context 2 on they are gone after each run.
class Vlm {
 public:
  static constexpr uint64_t kContextOfSession = 1;  // what the session itself sees

  Vlm() = default;
  ~Vlm();
  Vlm(const Vlm&) = delete;
  Vlm& operator=(const Vlm&) = delete;

  host::soc::Block GetBlock();
  // Adds what a sub-command of the context sees. Nothing is there for one that uses nothing.
  void AddTo(host::soc::Memory& memory, uint64_t context, uint64_t usage);
  // To be called behind each run.
  void Forget();

 private:
  static constexpr uint64_t kSize = 16 << 20;
  struct Unmap {
    void operator()(uint8_t* memory) const;
  };

  std::mutex mutex_;
  host::soc::Block block_;
  std::map<uint64_t, std::unique_ptr<uint8_t, Unmap>> contents_;
};

// For a sub-command that belongs to no session: it can name the VLM of any.
host::soc::Memory GetMemoryOfAllSessions(uint64_t vlmContext, uint64_t vlmUsage);
void ForgetMemoryOfAllSessions();

struct SubCommand {
  explicit SubCommand(DeviceType deviceType) : type(deviceType) {}

  void SetParameter(SubCommandParameter id, uint64_t value) { parameters[id] = value; }
  uint64_t GetParameter(SubCommandParameter id) const {
    const auto found = parameters.find(id);
    return found == parameters.end() ? 0 : found->second;
  }

  const DeviceType type;
  std::map<SubCommandParameter, uint64_t> parameters;
  std::vector<uint8_t*> buffers;
  // Of the last run, in microseconds.
  std::atomic<uint32_t> ipTime = 0, driverTime = 0;

  host::soc::SubCommand work = {};  // as the engine gets it
};

// Sub-commands that run side by side, and can send each other signals.
using Pack = std::vector<SubCommand*>;

// One after the other, each with the `work` that its sub-commands have. After `abortTime`
// milliseconds no other one starts; 0 is no limit. The answer is 0, kTimedOut or -1.
int RunPacks(std::span<const Pack> packs, uint32_t abortTime);

// Sub-commands, and what they wait for.
class Command {
 public:
  // One command at a time holds the mutex while it runs.
  Command(std::shared_ptr<Vlm> vlm, std::shared_ptr<std::mutex> isRunning)
      : vlm_(std::move(vlm)), isRunning_(std::move(isRunning)) {}
  ~Command() { WaitForFencedRun(); }

  void Add(Handle handle, std::shared_ptr<SubCommand> subCommand) {
    subCommands_.emplace(handle, std::move(subCommand));
  }
  void AddEdge(Handle first, Handle second) { edges_.push_back({first, second}); }
  void AddPack(Handle first, Handle second) { pairs_.push_back({first, second}); }
  void SetParameter(CommandParameter id, uint64_t value) {
    if (id == CommandParameter::kAbortTime) abortTime_ = value;
  }

  // False when an edge or a pack names something else than a sub-command of this one, or when they
  // would wait for each other.
  bool Build();

  // 0, kTimedOut or -1.
  int Run();
  // The output fence, or -1.
  int RunFenced(int inputFence);
  RunStatus GetStatus() const { return status_; }

  const std::map<Handle, std::shared_ptr<SubCommand>>& GetSubCommands() const {
    return subCommands_;
  }

 private:
  using Pair = std::pair<Handle, Handle>;

  void Log() const;
  void WaitForFencedRun();
  int RunNow();
  int FindBuffers();

  std::shared_ptr<Vlm> vlm_;
  std::shared_ptr<std::mutex> isRunning_;
  std::map<Handle, std::shared_ptr<SubCommand>> subCommands_;
  std::vector<Pair> edges_, pairs_;
  std::vector<Pack> packs_;  // in the order in which they run; none before the command is built
  std::atomic<uint32_t> abortTime_ = 0;  // milliseconds, 0 for no limit
  std::atomic<RunStatus> status_ = RunStatus::kDone;
  std::thread fencedRun_;
};

}  // namespace quiren::kolvex
