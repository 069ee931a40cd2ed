#include "host/xrp/Driver.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "host/platform/StandInLog.h"

// Returns the description of the simulated machine as JSON, which the caller frees. It is in the
// stand-in for the vendor's utilities.
extern "C" char* queryHwConfigInternal(uint32_t* size);

namespace quiren::host::xrp {
namespace {

// Command records refer to buffers by numbers below this one.
constexpr uint32_t kBufferNumbers = vpu::kUnsetIndex;

// Returns the number behind `name` in a JSON text, or 0 if there is none. A JSON library would
// allocate memory even in destructors, which ends the process if there is none left.
uint32_t FindNumber(const char* text, const char* name) {
  const char* found = std::strstr(text, name);
  const char* colon = found ? std::strchr(found, ':') : nullptr;
  return colon ? static_cast<uint32_t>(std::strtoul(colon + 1, nullptr, /*base=*/10)) : 0;
}

// Returns the sizes of the DSP's memory banks. The description of the simulated machine can have
// them, as "memory": {"bank0": ..., "bank1": ...} among the attributes of the VPU.
BankSizes ReadBankSizes() {
  constexpr BankSizes kUsualSizes = {101040, 104448};
  uint32_t length = 0;
  const std::unique_ptr<char, decltype(&std::free)> text(queryHwConfigInternal(&length),
                                                         &std::free);
  if (!text) return kUsualSizes;
  const BankSizes sizes = {FindNumber(text.get(), "\"bank0\""),
                           FindNumber(text.get(), "\"bank1\"")};
  return sizes[0] > 0 && sizes[1] > 0 ? sizes : kUsualSizes;
}

// Returns a part of `block` as a buffer, or an empty buffer if `block` is empty or too small. The
// block is released when the last copy of the buffer is destroyed, or at once if it is too small.
Buffer MakeBuffer(const soc::Block& block, uint32_t offset, uint32_t size) {
  if (!block.host) return {};
  std::shared_ptr<const soc::Block> owner(new soc::Block(block), [](const soc::Block* released) {
    soc::Release(released->host);
    delete released;
  });
  if (offset > block.size || size > block.size - offset) return {};
  return {std::move(owner), block.address + offset, size, block.host + offset};
}

}  // namespace

Buffer Allocate(uint32_t size) { return MakeBuffer(soc::Allocate(size), 0, size); }

Buffer Import(int fd, uint32_t offset, uint32_t size) {
  Buffer buffer = MakeBuffer(soc::Import(fd), offset, size);
  buffer.isShared = true;
  return buffer;
}

Driver::Driver()
    : table_(Allocate(kBufferNumbers * sizeof(BufferEntry))), bankSizes_(ReadBankSizes()) {}

uint64_t Driver::AddBuffer(Buffer buffer) {
  const std::lock_guard lock(mutex_);
  buffers_.emplace(nextBuffer_, std::move(buffer));
  return nextBuffer_++;
}

Status Driver::ReplaceBuffer(uint64_t id, Buffer buffer) {
  const std::lock_guard lock(mutex_);
  const auto found = buffers_.find(id);
  if (found == buffers_.end()) return Status::kInvalidArguments;
  found->second = std::move(buffer);
  return Status::kSuccess;
}

Status Driver::RemoveBuffer(uint64_t id) {
  const std::lock_guard lock(mutex_);
  return buffers_.erase(id) > 0 ? Status::kSuccess : Status::kInvalidArguments;
}

Buffer Driver::FindBuffer(uint64_t id) const {
  const std::lock_guard lock(mutex_);
  const auto found = buffers_.find(id);
  return found == buffers_.end() ? Buffer() : found->second;
}

// Makes all command records that refer to a buffer by `number` use the memory at this device
// address. The DSP finds it in a table, which has an entry for each number.
Status Driver::Bind(uint64_t number, uint64_t address, uint32_t size) {
  if (!table_.host) return Status::kMemoryError;
  if (number >= kBufferNumbers) {
    LogError(kLibrary, "no record can name buffer {}", number);
    return Status::kInvalidArguments;
  }

  BufferEntry entry = {0, size};  // an empty buffer has no address
  if (size > 0) {
    entry.address = static_cast<uint32_t>(address);
    const bool fits32Bits = entry.address == address;
    if (!fits32Bits || !soc::Memory().At(entry.address, size)) return Status::kInvalidArguments;
  }
  std::memcpy(table_.host + number * sizeof entry, &entry, sizeof entry);
  return Status::kSuccess;
}

void Driver::CreateCommand(uint64_t id) {
  const std::lock_guard lock(mutex_);
  commands_[id] = std::make_shared<Command>();
}

// Prepares a command so that it can run any number of times: makes the request that the DSP gets.
// It tells where the command's records, its output and the table of buffers are.
Status Driver::PrepareCommand(uint64_t id) {
  return WithCommand(id, [&](Command& command) {
    const uint32_t size = command.records.size;
    if (size == 0 || size % sizeof(vpu::CommandRecord) != 0 || !command.output.host) {
      LogError(kLibrary, "command {} has {} bytes of records, and room for {} of results", id, size,
               command.output.size);
      return Status::kCommandError;
    }
    command.request = {.records = command.records.address,
                       .recordsSize = size,
                       .output = command.output.address,
                       .outputSize = command.output.size,
                       .buffers = table_.address,
                       .bufferCount = kBufferNumbers,
                       .bankSizes = bankSizes_};
    command.isPrepared = true;
    return Status::kSuccess;
  });
}

namespace {

// Runs a request on the simulated DSP. Returns the answer that the DSP writes to `output`, or
// std::nullopt if it writes none. The DSP finds this memory by its device address, which is in
// Request::output.
std::optional<uint32_t> RunOnDsp(soc::Simulator& simulator, Request request, uint8_t* output) {
  constexpr uint32_t kNoAnswer = ~0u;  // the DSP replaces this value
  std::memcpy(output, &kNoAnswer, sizeof kNoAnswer);

  const std::span requestBytes(reinterpret_cast<uint8_t*>(&request), sizeof request);
  soc::Signals signals;
  const soc::SubCommand subCommand = {.type = soc::AcceleratorType::kVpu,
                                      .core = 0,
                                      .buffers = {requestBytes},
                                      .memory = {},
                                      .signals = &signals};
  const std::unique_ptr<soc::Job> job = simulator.Start(subCommand);
  if (!job) return std::nullopt;
  job->Run();

  uint32_t answer;
  std::memcpy(&answer, output, sizeof answer);
  if (answer == kNoAnswer) return std::nullopt;
  return answer;
}

}  // namespace

// Runs a prepared command on the simulated DSP, and writes the time that it took to `info`.
Status Driver::RunCommand(uint64_t id, RunInfo& info) {
  // Another thread may replace the command while the DSP runs. So this pointer keeps it alive.
  std::shared_ptr<Command> command;
  {
    const std::lock_guard lock(mutex_);
    const auto found = commands_.find(id);
    if (found == commands_.end() || !found->second->isPrepared) return Status::kCommandError;
    command = found->second;
  }

  soc::Simulator* simulator = soc::FindSimulator(soc::AcceleratorType::kVpu);
  if (!simulator) return Status::kDriverError;
  using Clock = std::chrono::steady_clock;
  const Clock::time_point start = Clock::now();
  const std::optional<uint32_t> answer =
      RunOnDsp(*simulator, command->request, command->output.host);
  if (!answer) return Status::kDriverError;

  info.bandwidth = 0;
  info.nanoseconds = std::chrono::nanoseconds(Clock::now() - start).count();
  const std::lock_guard lock(mutex_);
  command->result = *answer;
  return Status::kSuccess;
}

// Gets pointers to the requests of a prepared command, one for each core that it uses. With these
// requests, the driver of Kolvex can run the command. The first core does all the work, and the
// requests for the other cores are empty.
Status Driver::GetPreparedRequests(uint64_t id, std::span<vpu::xrp::PreparedRequest> requests) {
  return WithCommand(id, [&](const Command& command) {
    if (!command.isPrepared) return Status::kCommandError;
    if (requests.size() != command.cores) {
      LogError(kLibrary, "command {} is prepared for {} cores, not for {}", id, command.cores,
               requests.size());
      return Status::kInvalidArguments;
    }
    for (uint32_t i = 0; i < requests.size(); ++i) {
      requests[i] = {i, sizeof(Request), i == 0 ? &command.request : &command.idle};
    }
    return Status::kSuccess;
  });
}

}  // namespace quiren::host::xrp
