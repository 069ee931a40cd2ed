#include "host/kolvex/Command.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/mman.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <optional>

#include "common/FileDescriptor.h"
#include "host/platform/StandInLog.h"

namespace quiren::kolvex {
namespace {

namespace soc = host::soc;
using Clock = std::chrono::steady_clock;

template <class... Args>
int Fail(fmt::format_string<Args...> format, Args&&... args) {
  host::LogError(kLibrary, format, std::forward<Args>(args)...);
  return -1;
}

uint32_t ToMicroseconds(Clock::duration time) {
  return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

// Runs the sub-commands of a pack, which accelerators would execute at the same time. Returns 0,
// kTimedOut if they would wait for signals forever, or -1 for a failure.
int RunPack(const Pack& pack) {
  soc::Signals signals;
  std::vector<std::unique_ptr<soc::Job>> jobs;
  struct Times {
    Clock::duration ip, driver;
  };
  std::vector<Times> times;  // by sub-command
  jobs.reserve(pack.size());
  times.reserve(pack.size());

  for (SubCommand* subCommand : pack) {
    const Clock::time_point start = Clock::now();
    soc::SubCommand& work = subCommand->work;
    soc::Simulator* simulator = soc::FindSimulator(work.type);
    if (!simulator) return -1;  // FindSimulator has logged why
    work.signals = &signals;
    jobs.push_back(simulator->Start(work));
    if (!jobs.back()) return Fail("an accelerator has refused its sub-command");
    times.push_back({{}, Clock::now() - start});
  }

  // Let the jobs run in turns until all are done. Each runs until it has to wait for a signal of
  // another one. If all unfinished jobs wait, and none has sent a signal in the meantime, they
  // would wait forever.
  size_t unfinished = jobs.size(), waitedInARow = 0;
  for (size_t i = 0; unfinished > 0; i = (i + 1) % jobs.size()) {
    if (!jobs[i]) continue;
    const soc::Signals before = signals;
    const Clock::time_point start = Clock::now();
    const soc::Job::State state = jobs[i]->Run();
    const Clock::duration time = Clock::now() - start;
    times[i].ip += time;
    times[i].driver += time;
    switch (state) {
      case soc::Job::State::kDone:
        jobs[i].reset();
        --unfinished;
        waitedInARow = 0;
        break;
      case soc::Job::State::kWaiting:
        waitedInARow = signals == before ? waitedInARow + 1 : 1;
        if (waitedInARow == unfinished) return kTimedOut;
        break;
      case soc::Job::State::kFailed:
        return Fail("sub-command {} of {} has failed", i, pack.size());
    }
  }

  for (size_t i = 0; i < pack.size(); ++i) {
    pack[i]->ipTime = ToMicroseconds(times[i].ip);
    pack[i]->driverTime = ToMicroseconds(times[i].driver);
  }
  return 0;
}

// Allocates zeroed memory, of which the system provides each page only when it is used.
uint8_t* MapZeros(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  return static_cast<uint8_t*>(memory);
}

}  // namespace

bool IsLoggingCommands() { return std::getenv("QUIREN_HOST_COMMANDS") != nullptr; }

// Returns whether sub-commands run in the reverse order of their creation, as far as edges allow
// that. A missing edge then shows in the results.
static bool RunsLastFirst() { return std::getenv("QUIREN_HOST_LAST_FIRST") != nullptr; }

void LogCommand(const std::string& line) {
  constexpr int kInfoPriority = 4;
  __android_log_write(kInfoPriority, kLibrary, line.c_str());
}

L1::~L1() {
  if (block_.host) soc::Release(block_.host);
}

void L1::Unmap::operator()(uint8_t* memory) const { munmap(memory, kSize); }

soc::Block L1::GetBlock() {
  const std::lock_guard lock(mutex_);
  if (!block_.host) block_ = soc::Allocate(kSize);
  return block_;
}

// Adds L1, the fast memory on the chip, to `memory`, which is the memory that a sub-command sees.
// Each context has its own contents of L1, and the sub-command sees those of `context`. `usage` is
// how many bytes of L1 the sub-command needs.
void L1::AddTo(soc::Memory& memory, uint64_t context, uint64_t usage) {
  const std::lock_guard lock(mutex_);
  if (!block_.host) return;  // the session hasn't allocated L1

  // Sub-commands of kContextOfSession use `block_`, the session's block of L1. Accelerators can
  // access this block without an entry in `memory`.
  if (context == kContextOfSession) return;

  // Sub-commands of any context but kContextOfSession use `ownBlock` instead of `block_`. Both have
  // the same device address. When `ownBlock` is added to `memory`, it hides `block_` from the
  // sub-command.
  soc::Block ownBlock = {.host = nullptr, .address = block_.address, .size = block_.size};

  // If the sub-command needs no L1, `ownBlock` stays without memory, and any access to it fails.
  if (usage > 0) {
    auto& contents = contents_[context];
    if (!contents) contents.reset(MapZeros(kSize));
    ownBlock.host = contents.get();
  }
  memory.Add(ownBlock);
}

void L1::ClearContexts() {
  const std::lock_guard lock(mutex_);
  for (const auto& [context, contents] : contents_) {
    // Let the system take back the pages of this memory. All of its bytes are then 0 again.
    if (context > kContextOfSession) madvise(contents.get(), kSize, MADV_DONTNEED);
  }
}

int RunPacks(std::span<const Pack> packs, uint32_t abortTime) {
  const Clock::time_point end = Clock::now() + std::chrono::milliseconds(abortTime);
  for (const Pack& pack : packs) {
    if (abortTime > 0 && Clock::now() >= end) return kTimedOut;
    if (const int result = RunPack(pack); result != 0) return result;
  }
  return 0;
}

// Decides in which order the sub-commands run, and which of them run at the same time. The caller
// has given pairs that belong to the same pack, and edges, which make a sub-command wait for
// another one.
bool Command::Build() {
  packs_.clear();

  // At first, each sub-command is a pack of its own.
  std::map<Handle, size_t> packOf;  // indices in `packs`
  std::vector<Pack> packs;
  for (const auto& [handle, subCommand] : subCommands_) {
    packOf.emplace(handle, packs.size());
    packs.push_back({subCommand.get()});
  }
  const auto isOurs = [&](const Pair& pair) {
    return packOf.contains(pair.first) && packOf.contains(pair.second);
  };
  if (!std::ranges::all_of(packedPairs_, isOurs) || !std::ranges::all_of(edges_, isOurs)) {
    Fail("a command can't order what it doesn't have");
    return false;
  }

  // Merge the packs of sub-commands that belong together. One of the two gets all sub-commands, and
  // the other one stays in the list, but is empty.
  for (const auto& [first, second] : packedPairs_) {
    const auto [kept, merged] = std::minmax({packOf[first], packOf[second]});  // copies
    if (kept == merged) continue;
    std::ranges::move(packs[merged], std::back_inserter(packs[kept]));
    packs[merged].clear();
    for (auto& [handle, pack] : packOf) {
      if (pack == merged) pack = kept;
    }
  }

  // Order the packs. The next one is always the first in `packs` whose predecessors are all
  // ordered. So packs run in the order in which their first sub-commands were created, unless an
  // edge demands another order. If RunsLastFirst() returns true, the next one is the last such
  // pack.
  constexpr size_t kIsOrdered = ~size_t{0};
  // For each pack: how many edges make it wait for packs that aren't ordered yet, or kIsOrdered if
  // the pack itself is ordered.
  std::vector<size_t> waitsFor(packs.size());
  for (const auto& [first, second] : edges_) ++waitsFor[packOf[second]];
  for (size_t ordered = 0; ordered < packs.size(); ++ordered) {
    const auto first = std::ranges::find(waitsFor, 0u);
    if (first == waitsFor.end()) {
      packs_.clear();
      Fail("sub-commands of a command wait for each other");
      return false;
    }
    const auto last = std::find(waitsFor.rbegin(), waitsFor.rend(), 0u);
    const size_t next = RunsLastFirst() ? waitsFor.rend() - last - 1 : first - waitsFor.begin();
    waitsFor[next] = kIsOrdered;
    for (const auto& [first, second] : edges_) {
      if (packOf[first] == next) --waitsFor[packOf[second]];
    }
    if (!packs[next].empty()) packs_.push_back(std::move(packs[next]));
  }

  // Fill in SubCommand::work, the description of a sub-command for the accelerator's simulator. Its
  // members `buffers` and `signals` are set later, each time the command runs.
  for (const Pack& pack : packs_) {
    std::map<DeviceType, uint32_t> cores;  // by accelerator: how many cores the pack already uses
    for (SubCommand* subCommand : pack) {
      subCommand->work.type = static_cast<soc::AcceleratorType>(subCommand->type);
      subCommand->work.core = cores[subCommand->type]++;
      subCommand->work.memory = {};
      l1_->AddTo(subCommand->work.memory, subCommand->GetParameter(SubCommandParameter::kL1Context),
                 subCommand->GetParameter(SubCommandParameter::kL1Usage));
    }
  }
  if (IsLoggingCommands()) Log();
  return true;
}

// Returns a text such as "type 2, parameters 1=5, buffers 4096 64". It has the ids and values of
// the parameters, and a number of bytes for each buffer: from its address to the end of the memory
// block in which it lies, or 0 if that block was released.
static std::string Describe(const SubCommand& subCommand) {
  std::string text = fmt::format("type {}", static_cast<uint32_t>(subCommand.type));
  text += ", parameters";
  for (const auto& [id, value] : subCommand.parameters) {
    text += fmt::format(" {}={}", static_cast<uint32_t>(id), value);
  }
  text += ", buffers";
  for (const uint8_t* buffer : subCommand.buffers) {
    const soc::Block block = soc::Find(buffer);
    text += fmt::format(" {}", block.host ? block.size - (buffer - block.host) : 0);
  }
  return text;
}

// Logs the sub-commands, numbered in the order of their creation, and then how they depend on each
// other. For instance, "packs 0+1 2, edges 0>2" means that sub-commands 0 and 1 run at the same
// time, and that sub-command 2 waits for sub-command 0.
void Command::Log() const {
  std::map<const SubCommand*, size_t> numbers;
  for (const auto& [handle, subCommand] : subCommands_) {
    const size_t number = numbers.size();
    numbers[subCommand.get()] = number;
    LogCommand(fmt::format("sub-command {}: {}", number, Describe(*subCommand)));
  }

  std::string line = "packs";
  for (const Pack& pack : packs_) {
    char separator = ' ';
    for (const SubCommand* subCommand : pack) {
      line += fmt::format("{}{}", separator, numbers[subCommand]);
      separator = '+';
    }
  }
  line += ", edges";
  for (const auto& [first, second] : edges_) {
    line += fmt::format(" {}>{}", numbers[subCommands_.at(first).get()],
                        numbers[subCommands_.at(second).get()]);
  }
  LogCommand(line);
}

int Command::Run() {
  WaitForFencedRun();
  return RunNow();
}

// Waits until a fence signals. A fence is a file descriptor that becomes readable when it signals.
static void WaitForFence(int fence) {
  constexpr int kNoTimeout = -1;
  pollfd request = {fence, POLLIN, 0};
  int result;
  do {
    result = poll(&request, 1, kNoTimeout);
  } while (result < 0 && (errno == EINTR || errno == EAGAIN));  // poll may work next time
}

static void SignalFence(int fence) { eventfd_write(fence, 1); }

// Runs the command in a thread, as soon as `inputFence` signals, or at once if that is -1. Returns
// an output fence, which signals at the end of the run, or -1 if a descriptor can't be made.
int Command::RunFenced(int inputFence) {
  WaitForFencedRun();  // an earlier one

  // The caller may close its descriptor of a fence while the command runs. So the thread gets its
  // own descriptor of each fence.
  util::FileDescriptor input = util::DuplicateDescriptor(inputFence);
  if (inputFence >= 0 && !input) return Fail("a fenced run has no descriptors");
  util::FileDescriptor output(eventfd(0, EFD_CLOEXEC));  // a new fence
  util::FileDescriptor callersOutput = util::DuplicateDescriptor(output.Get());
  if (!callersOutput) return Fail("a fenced run has no descriptors");

  fencedRun_ = std::thread([this, input = std::move(input), output = std::move(output)] {
    if (input) WaitForFence(input.Get());
    status_ = RunStatus::kFailed;  // stays like this if RunNow throws
    // Guard logs an exception. Its result isn't needed, because RunNow sets the status.
    host::Guard(kLibrary, /*failure=*/-1, [this] { return RunNow(); });
    SignalFence(output.Get());
  });
  return callersOutput.Release();  // the caller has to close it
}

void Command::WaitForFencedRun() {
  if (fencedRun_.joinable()) fencedRun_.join();
}

int Command::RunNow() {
  const std::lock_guard lock(*isRunning_);
  int result = packs_.empty() ? Fail("a command runs that isn't built") : SetSimulatorBuffers();
  if (result == 0) result = RunPacks(packs_, abortTime_);
  l1_->ClearContexts();
  status_ = result == 0           ? RunStatus::kDone
            : result == kTimedOut ? RunStatus::kTimedOut
                                  : RunStatus::kFailed;
  return result;
}

// Tells the simulators where the buffers of each sub-command are, and how large: sets `buffers` in
// SubCommand::work. Returns 0, or -1 if a buffer was released, or if a sub-command has no buffers.
int Command::SetSimulatorBuffers() {
  for (const auto& [handle, subCommand] : subCommands_) {
    soc::SubCommand& work = subCommand->work;
    work.buffers.clear();
    for (uint8_t* buffer : subCommand->buffers) {
      const soc::Block block = soc::Find(buffer);  // the buffer can begin in the middle of it
      if (!block.host) return Fail("a buffer of a sub-command is gone");
      const uint64_t size = block.size - (buffer - block.host);
      work.buffers.emplace_back(buffer, size);
    }
    if (work.buffers.empty()) return Fail("a sub-command has no buffers");
  }
  return 0;
}

}  // namespace quiren::kolvex
