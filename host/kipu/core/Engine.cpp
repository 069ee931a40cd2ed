// The simulated KIPU. The first buffer of its sub-command holds a pattern, with the device
// addresses of all memory that the commands use. If there is a second buffer, it gets a
// CounterSummary.

#include <algorithm>
#include <chrono>
#include <cstring>
#include <optional>
#include <set>

#include "host/kipu/Pattern.h"
#include "host/platform/StandInLog.h"
#include "host/soc/Soc.h"
#include "quiren/proprietary/kipu/Player.h"

namespace quiren::host::kipu {
namespace {

using quiren::kipu::CounterRecord;
using quiren::kipu::CounterSummary;
using Clock = std::chrono::steady_clock;

constexpr char kName[] = "kipu";
constexpr uint32_t kSemaphore = ~0u;  // marks hardware semaphores among soc::Signals

// Calls f(source, target) with the addresses of each row of `from` and the same row of `to`.
template <class F>
void ForEachRow(uint8_t* source, const Rows& from, uint8_t* target, const Rows& to, F&& f) {
  for (uint64_t i = 0; i < from.region[3]; ++i) {
    for (uint64_t j = 0; j < from.region[2]; ++j) {
      for (uint64_t k = 0; k < from.region[1]; ++k) {
        const auto getOffset = [&](const Rows& rows) {
          return i * rows.pitches[2] + j * rows.pitches[1] + k * rows.pitches[0];
        };
        f(source + getOffset(from), target + getOffset(to));
      }
    }
  }
}

// Returns the same rows without gaps.
Rows MakeDense(const Rows& rows) {
  Rows dense = {.region = rows.region};
  uint32_t pitch = dense.region[0];
  for (size_t i = 0; i < dense.pitches.size(); ++i) {
    dense.pitches[i] = pitch;
    pitch *= dense.region[i + 1];
  }
  return dense;
}

class PatternJob : public soc::Job {
 public:
  explicit PatternJob(const soc::SubCommand& subCommand) : subCommand_(subCommand) {}

  // Reads the pattern and finds its arguments. Returns false if that isn't possible.
  bool Prepare() {
    std::string problem;
    if (!pattern_.Read(subCommand_.buffers[0], problem)) {
      LogError(kName, "{}", problem);
      return false;
    }
    for (size_t i = 0; i < pattern_.arguments.size(); ++i) {
      const Argument& argument = pattern_.arguments[i];
      memory_.push_back(subCommand_.memory.At(pattern_.addresses[i], argument.size));
      if (memory_.back()) continue;
      LogError(kName, "argument {} (\"{}\") has no memory", i, argument.name);
      return false;
    }
    if (const uint32_t bytes = pattern_.header.counterBytes) {
      uint8_t* counters = subCommand_.memory.At(pattern_.header.counters, bytes);
      if (!counters) return false;
      counters_ = {counters, bytes};
    }

    waitsFor_.resize(pattern_.commands.size());
    followers_.resize(pattern_.commands.size());
    for (uint32_t i = 0; i < pattern_.commands.size(); ++i) {
      const Command& command = pattern_.commands[i];
      for (const uint32_t before : command.waits) followers_[before].push_back(i);
      waitsFor_[i] = command.waits.size();
      if (waitsFor_[i] == 0) ready_.insert(i);
      kernelCount_ += std::holds_alternative<Kernel>(command.work);
      kernelIds_.push_back(kernelCount_);
    }
    return true;
  }

  State Run() override {
    try {
      while (!ready_.empty()) {
        const std::optional<uint32_t> next = TakeNext();
        if (!next) return State::kWaiting;
        Execute(*next);
      }
      WriteSummary();
      return State::kDone;
    } catch (const std::exception& error) {
      LogError(kName, "{}", error.what());
      return State::kFailed;
    }
  }

 private:
  // Returns the command to run next, and removes it from `ready_`. Returns std::nullopt if
  // semaphores are missing.
  //
  // A pattern out of order leaves the choice to the KIPU. This one takes the last command that may
  // start, which makes it likely that a forgotten wait leads to wrong results.
  std::optional<uint32_t> TakeNext() {
    const auto take = [&](auto position) {
      const uint32_t number = *position;
      ready_.erase(number);
      return number;
    };
    if (!pattern_.isOutOfOrder) {
      return TakeSemaphores(*ready_.begin()) ? std::optional(take(ready_.begin())) : std::nullopt;
    }

    const auto next =
        std::find_if(ready_.rbegin(), ready_.rend(), [&](uint32_t i) { return TakeSemaphores(i); });
    return next != ready_.rend() ? std::optional(take(next)) : std::nullopt;
  }

  // If a command waits for semaphores, takes them. Returns false, and takes none, if one is
  // missing.
  bool TakeSemaphores(uint32_t number) {
    const Command& command = pattern_.commands[number];
    if (!std::holds_alternative<Wait>(command.work)) return true;
    soc::Signals& signals = *subCommand_.signals;
    soc::Signals signalsLeft = signals;
    for (const uint32_t semaphore : command.semaphores) {
      const auto signal = signalsLeft.find({kSemaphore, semaphore});
      if (signal == signalsLeft.end() || signal->second == 0) return false;
      --signal->second;
    }
    signals = std::move(signalsLeft);
    return true;
  }

  void Execute(uint32_t number) {
    const Command& command = pattern_.commands[number];
    std::visit([&](const auto& work) { Execute(work, number); }, command.work);
    if (!std::holds_alternative<Wait>(command.work)) {
      for (const uint32_t semaphore : command.semaphores) {
        ++(*subCommand_.signals)[{kSemaphore, semaphore}];
      }
    }
    for (const uint32_t follower : followers_[number]) {
      if (--waitsFor_[follower] == 0) ready_.insert(follower);
    }
  }

  // Returns where the first row lies.
  uint8_t* At(const Rows& rows) const {
    uint8_t* begin = rows.buffer == Rows::kConstants
                         ? const_cast<uint8_t*>(pattern_.GetConstants().data())
                         : memory_[rows.buffer];
    return begin + rows.offset;
  }

  void Execute(const Wait&, uint32_t) {}

  void Execute(const Copy& copy, uint32_t) {
    const size_t bytes = copy.source.region[0], pixel = copy.elementBytes * size_t{3};
    ForEachRow(At(copy.source), copy.source, At(copy.target), copy.target,
               [&](const uint8_t* source, uint8_t* target) {
                 if (pixel == 0) {
                   std::memmove(target, source, bytes);
                   return;
                 }
                 for (size_t i = 0; i < bytes; i += pixel, target += copy.elementBytes) {
                   target = std::copy_n(source + i, pixel, target);
                   std::memset(target, 0, copy.elementBytes);
                 }
               });
  }

  void Execute(const Fill& fill, uint32_t) {
    uint8_t* target = At(fill.target);
    ForEachRow(target, fill.target, target, fill.target, [&](const uint8_t*, uint8_t* row) {
      for (size_t i = 0; i < fill.target.region[0]; ++i) row[i] = fill.bytes[i % fill.bytes.size()];
    });
  }

  void Execute(const Kernel& kernel, uint32_t number) {
    AddRecord(CounterRecord::kStart, number);

    // The functions in host/kernels need operands without gaps, at a multiple of the element's
    // size. They also read their inputs while they write. So operands that lie differently, and
    // outputs that overlap an input, are replaced by copies.
    std::vector<kernels::Tensor> tensors;
    std::vector<std::vector<uint8_t>> copies;
    const auto addTensor = [&](const Operand& operand, bool isInput) {
      kernels::Tensor& tensor = tensors.emplace_back(operand.tensor);
      uint8_t* const memory = At(operand.rows);
      tensor.data = memory;
      if (IsAligned(operand) && (isInput || !OverlapsInput(operand, kernel))) return;
      copies.emplace_back(tensor.Bytes());
      tensor.data = copies.back().data();
      if (!isInput) return;
      ForEachRow(memory, operand.rows, copies.back().data(), MakeDense(operand.rows),
                 [&](const uint8_t* source, uint8_t* target) {
                   std::memcpy(target, source, operand.rows.region[0]);
                 });
    };
    for (const Operand& input : kernel.inputs) addTensor(input, /*isInput=*/true);
    for (const Operand& output : kernel.outputs) addTensor(output, /*isInput=*/false);

    std::vector<const kernels::Tensor*> operands;
    for (const kernels::Tensor& tensor : tensors) operands.push_back(&tensor);
    const kernels::Operands allOperands(operands);
    const kernels::Operands outputs = allOperands.subspan(kernel.inputs.size());
    if (const char* problem = kernels::RunOnce(
            kernel.operation, allOperands.first(kernel.inputs.size()), outputs, kernel.way)) {
      throw std::runtime_error(fmt::format("command {}: {}", number + 1, problem));
    }

    // Copy the results to where they belong.
    for (size_t i = 0; i < kernel.outputs.size(); ++i) {
      const Operand& output = kernel.outputs[i];
      if (outputs[i]->data == At(output.rows)) continue;
      ForEachRow(outputs[i]->As<uint8_t>(), MakeDense(output.rows), At(output.rows), output.rows,
                 [&](const uint8_t* source, uint8_t* target) {
                   std::memcpy(target, source, output.rows.region[0]);
                 });
    }
    AddRecord(CounterRecord::kEnd, number);
  }

  bool IsAligned(const Operand& operand) const {
    return operand.rows.IsDense() &&
           reinterpret_cast<uintptr_t>(At(operand.rows)) % SizeOf(operand.tensor.type) == 0;
  }
  bool OverlapsInput(const Operand& output, const Kernel& kernel) const {
    const uint8_t* const begin = At(output.rows);
    return std::ranges::any_of(kernel.inputs, [&](const Operand& input) {
      const uint8_t* const other = At(input.rows);
      return other < begin + output.rows.GetSpan() && begin < other + input.rows.GetSpan();
    });
  }

  // Records when a kernel starts or ends, if the caller has provided memory for it and there is
  // room.
  void AddRecord(uint32_t event, uint32_t number) {
    if (counterBytes_ + sizeof(CounterRecord) > counters_.size()) return;
    const std::chrono::nanoseconds time = Clock::now().time_since_epoch();
    const CounterRecord record = {.kernel = CounterRecord::kValid | (kernelIds_[number] & 0xFFFF),
                                  .ticks = static_cast<uint32_t>(time.count()),
                                  .event = event};
    std::memcpy(&counters_[counterBytes_], &record, sizeof record);
    counterBytes_ += sizeof record;
  }

  // Writes the size of all records to the second buffer, if there is one.
  void WriteSummary() const {
    const CounterSummary summary = {.bytes = static_cast<uint32_t>(counterBytes_),
                                    .clock = 1'000'000'000};  // the records count nanoseconds
    if (subCommand_.buffers.size() < 2 || subCommand_.buffers[1].size() < sizeof summary) return;
    std::memcpy(subCommand_.buffers[1].data(), &summary, sizeof summary);
  }

  const soc::SubCommand subCommand_;
  Pattern pattern_;
  std::vector<uint8_t*> memory_;  // by argument

  std::vector<size_t> waitsFor_;                  // by command: how many others it still waits for
  std::vector<std::vector<uint32_t>> followers_;  // by command: those that wait for it
  std::set<uint32_t> ready_;                      // the commands that wait for no other

  std::span<uint8_t> counters_;  // the memory for CounterRecords
  size_t counterBytes_ = 0;      // how much of it is used
  uint32_t kernelCount_ = 0;
  std::vector<uint32_t> kernelIds_;  // by command
};

class KipuEngine : public soc::Engine {
 public:
  std::unique_ptr<soc::Job> Start(const soc::SubCommand& command) override {
    return Guard<std::unique_ptr<soc::Job>>(kName, nullptr, [&]() -> std::unique_ptr<soc::Job> {
      if (command.buffers.empty()) return nullptr;
      auto job = std::make_unique<PatternJob>(command);
      return job->Prepare() ? std::move(job) : nullptr;
    });
  }
};

}  // namespace
}  // namespace quiren::host::kipu

quiren::host::soc::Engine* quirenEngine() {
  static quiren::host::kipu::KipuEngine engine;
  return &engine;
}
