// The simulated KIPU. It executes patterns, which are programs with commands and constants. The
// first buffer of a sub-command has the pattern, with the device addresses of all other memory that
// its commands use. If there is a second buffer, the KIPU writes a CounterSummary to it.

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
constexpr uint32_t kSemaphore = ~0u;  // in place of a sending core in soc::Signals

// Calls f(source, target) with the address of each row of `from`, and that of the same row of `to`.
// Several rows make a slice, and several slices make a block. `to` must have as many of them as
// `from`, but there can be other distances between them.
template <class F>
void ForEachRow(uint8_t* source, const Rows& from, uint8_t* target, const Rows& to, F&& f) {
  const uint64_t rows = from.region[1], slices = from.region[2], blocks = from.region[3];

  // Returns how many bytes a row lies behind the first one.
  const auto getOffset = [](const Rows& layout, uint64_t block, uint64_t slice, uint64_t row) {
    const auto [rowPitch, slicePitch, blockPitch] = layout.pitches;
    return block * blockPitch + slice * slicePitch + row * rowPitch;
  };
  for (uint64_t block = 0; block < blocks; ++block) {
    for (uint64_t slice = 0; slice < slices; ++slice) {
      for (uint64_t row = 0; row < rows; ++row) {
        f(source + getOffset(from, block, slice, row), target + getOffset(to, block, slice, row));
      }
    }
  }
}

// Returns rows of the same extents as `rows`, but without gaps between them.
Rows MakeDense(const Rows& rows) {
  Rows dense = {.region = rows.region};
  uint32_t pitch = dense.region[0];
  for (size_t i = 0; i < dense.pitches.size(); ++i) {
    dense.pitches[i] = pitch;
    pitch *= dense.region[i + 1];
  }
  return dense;
}

// Executes the commands of one pattern.
class PatternJob : public soc::Job {
 public:
  explicit PatternJob(const soc::SubCommand& subCommand) : subCommand_(subCommand) {}

  // Reads the pattern, and finds the memory of its arguments. Returns false and logs an error if
  // something is wrong.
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

  // Executes one command after the other. If all that could run next wait for hardware semaphores,
  // this returns kWaiting, and the next call goes on.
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
  // Returns the number of the command that runs next. Removes the command from `ready_`, and takes
  // the signals that it waits for. Returns std::nullopt if all commands that could run next wait
  // for hardware semaphores.
  //
  // If the pattern is out of order, the KIPU may choose among several commands. The simulator takes
  // the last one. So if the compiler has forgotten that a command must wait for another one, the
  // results are probably wrong, and tests notice it.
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

  // If the command waits for hardware semaphores, takes a signal of each of them. Returns false,
  // and takes none, if a signal wasn't sent yet.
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

  // Executes the command with this number, and sends its signals to hardware semaphores. Then adds
  // the commands that waited for it to `ready_`, unless they still wait for others.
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

  // Returns the address of the first row.
  uint8_t* At(const Rows& rows) const {
    uint8_t* begin = rows.buffer == Rows::kConstants
                         ? const_cast<uint8_t*>(pattern_.GetConstants().data())
                         : memory_[rows.buffer];
    return begin + rows.offset;
  }

  void Execute(const Wait&, uint32_t) {}

  // Copies rows of bytes. If `elementBytes` isn't 0, a row has pixels of three elements of this
  // size, and each gets a fourth element, which is 0.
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

  // Runs a kernel, which computes an operation or a tile of it, and records when it starts and
  // ends.
  void Execute(const Kernel& kernel, uint32_t number) {
    AddRecord(CounterRecord::kStart, number);

    // The kernels in host/kernels/ need operands without gaps, whose addresses are multiples of the
    // element's size. An operand with gaps or a misaligned address is replaced by temporary memory
    // in `copies`. So is an output that overlaps an input, because kernels read inputs while they
    // write outputs.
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

    // If an output was replaced above, copy the result from the temporary memory to the output.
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

  // Writes a record of the time at which a kernel starts or ends. Does nothing if the caller has
  // provided no memory for that, or if the memory is full.
  void AddRecord(uint32_t event, uint32_t number) {
    if (counterBytes_ + sizeof(CounterRecord) > counters_.size()) return;
    const std::chrono::nanoseconds time = Clock::now().time_since_epoch();
    const CounterRecord record = {.kernel = CounterRecord::kValid | (kernelIds_[number] & 0xFFFF),
                                  .ticks = static_cast<uint32_t>(time.count()),
                                  .event = event};
    std::memcpy(&counters_[counterBytes_], &record, sizeof record);
    counterBytes_ += sizeof record;
  }

  // Writes the size of all records, and the speed of the clock, to the second buffer, if there is
  // one with enough room.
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
  std::vector<std::vector<uint32_t>> followers_;  // by command: the commands that wait for it
  std::set<uint32_t> ready_;                      // the remaining commands that wait for no other

  std::span<uint8_t> counters_;  // the memory for CounterRecords
  size_t counterBytes_ = 0;      // how much of it is used
  uint32_t kernelCount_ = 0;
  std::vector<uint32_t> kernelIds_;  // by command: its kernel's number in the records
};

class KipuSimulator : public soc::Simulator {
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

quiren::host::soc::Simulator* quirenSimulator() {
  // Never destroyed, since other threads may still use it while the process ends.
  static auto& simulator = *new quiren::host::kipu::KipuSimulator;
  return &simulator;
}
