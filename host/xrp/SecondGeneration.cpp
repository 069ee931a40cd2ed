// The object through which version 2 of the VPU is used. The driver library creates it. Command
// records refer to a buffer by its id, which stays the same when the buffer gets other memory.

#include "host/platform/StandInLog.h"
#include "host/xrp/Driver.h"

namespace quiren::vpu::xrp {
namespace {

using host::xrp::Buffer;
using host::xrp::Command;
using host::xrp::Driver;
using Answer = host::xrp::Status;

v2::BufferDesc Describe(uint64_t id, const Buffer& buffer) {
  return {.id = id, .size = buffer.size, .region = buffer.address, .hostAddress = buffer.host};
}

// Returns a buffer in memory that already exists, at this device address. Returns an empty buffer
// if there is no such memory.
Buffer FindMappedMemory(uint32_t address, uint32_t size) {
  uint8_t* host = host::soc::Memory().At(address, size);
  return host ? Buffer{nullptr, address, size, host} : Buffer();
}

class XrpDevice : public v2::Device {
 public:
  Status Open() override { return 0; }

  // Allocates a buffer with a new id, by which command records can refer to it.
  v2::BufferAnswer AllocateBuffer(v2::BufferKind kind, uint32_t,
                                  const v2::BufferDesc& wanted) override {
    return AnswerBuffer([&](v2::BufferDesc& answer) {
      if (kind != v2::BufferKind::kOwn || wanted.id != v2::BufferDesc().id) {
        return Answer::kInvalidArguments;
      }
      const Buffer buffer = host::xrp::Allocate(wanted.size);
      if (buffer.size != wanted.size) return Answer::kMemoryError;
      const uint64_t id = driver_.AddBuffer(buffer);
      answer = Describe(id, buffer);
      return driver_.Bind(id, buffer.address, buffer.size);
    });
  }

  // Gives a buffer other memory, without copying its contents. If there is no such memory, the
  // buffer keeps its present one.
  v2::BufferAnswer UpdateBuffer(v2::BufferKind kind, uint32_t,
                                const v2::BufferDesc& wanted) override {
    return AnswerBuffer([&](v2::BufferDesc& answer) {
      Buffer buffer;
      switch (kind) {
        case v2::BufferKind::kOwn:
        case v2::BufferKind::kRestored:
          buffer = host::xrp::Allocate(wanted.size);
          break;
        case v2::BufferKind::kShared:
          buffer = host::xrp::Import(static_cast<int>(wanted.region), wanted.region2, wanted.size);
          break;
        case v2::BufferKind::kMapped:
          buffer = FindMappedMemory(wanted.regionAgain, wanted.size);
          break;
      }
      if (!buffer.host || buffer.size != wanted.size) return Answer::kMemoryError;
      // If the caller has mapped the memory itself, return the address that it has given.
      answer = Describe(wanted.id, buffer);
      if (wanted.hostAddress) answer.hostAddress = wanted.hostAddress;
      const Answer replaced = driver_.ReplaceBuffer(wanted.id, buffer);
      return replaced == Answer::kSuccess ? driver_.Bind(wanted.id, buffer.address, buffer.size)
                                          : replaced;
    });
  }

  Status SyncBuffer(Direction direction, const v2::BufferDesc& buffer) override {
    return static_cast<Status>(driver_.Synchronize(buffer.id, direction));
  }

  Status CreateCommand(uint64_t command) override {
    return Guarded([&] {
      newestCommand_ = command;
      driver_.CreateCommand(command);
      return SetOutput(command, sizeof(Outcome));
    });
  }

  Status AttachCommandBuffer(uint64_t command, uint64_t buffer) override {
    return Guarded([&] { return SetRecords(command, driver_.FindBuffer(buffer)); });
  }

  // Allocates and returns the two buffers of the newest command: for its records, and for the DSP's
  // answer.
  v2::CommandBuffers GetCommandBuffers(uint32_t parameterSize, uint32_t outputSize) override {
    v2::CommandBuffers buffers;
    Guarded([&] {
      Answer answer = SetRecords(newestCommand_, host::xrp::Allocate(parameterSize));
      if (answer == Answer::kSuccess) answer = SetOutput(newestCommand_, outputSize);
      if (answer != Answer::kSuccess) return answer;
      return driver_.WithCommand(newestCommand_, [&](const Command& command) {
        buffers = {Describe(v2::BufferDesc().id, command.records),
                   Describe(v2::BufferDesc().id, command.output)};
        return Answer::kSuccess;
      });
    });
    return buffers;
  }

  Status FinalizeCommand(uint64_t command) override {
    return Guarded([&] { return driver_.PrepareCommand(command); });
  }

  Status RunCommand(uint64_t command, RunInfo* info) override {
    return Guarded([&] { return driver_.RunCommand(command, *info); });
  }

  uint32_t GetPreparedRequestCount(uint64_t command) override {
    return GetPreparedRequest(command, 0).data ? 1 : 0;
  }

  PreparedRequest GetPreparedRequest(uint64_t command, uint32_t index) override {
    PreparedRequest request;
    if (index == 0) {
      Guarded([&] { return driver_.GetPreparedRequests(command, {&request, 1}); });
    }
    return request;
  }

  uint32_t GetCommandResult(uint64_t command) override {
    uint32_t result = ~0u;
    driver_.WithCommand(command, [&](const Command& finished) {
      result = finished.result;
      return Answer::kSuccess;
    });
    return result;
  }

  v2::BufferAnswer GetBuffer(uint64_t buffer) override {
    return AnswerBuffer([&](v2::BufferDesc& answer) {
      answer = Describe(buffer, driver_.FindBuffer(buffer));
      return Answer::kSuccess;
    });
  }

 private:
  // Returns the status that function() returns, or kMemoryError if it throws an exception.
  template <class F>
  static Status Guarded(F&& function) {
    return static_cast<Status>(
        host::Guard(host::xrp::kLibrary, Answer::kMemoryError, std::forward<F>(function)));
  }
  // Calls function(buffer), which returns a status and, if it succeeds, fills in the description
  // `buffer`. Returns the status, as Guarded does, and the description.
  template <class F>
  static v2::BufferAnswer AnswerBuffer(F&& function) {
    v2::BufferAnswer answer;
    answer.status = Guarded([&] { return function(answer.buffer); });
    return answer;
  }

  Answer SetRecords(uint64_t id, const Buffer& buffer) {
    if (!buffer.host) return Answer::kInvalidArguments;
    return driver_.WithCommand(id, [&](Command& command) {
      command.records = buffer;
      return Answer::kSuccess;
    });
  }
  Answer SetOutput(uint64_t id, uint32_t size) {
    const Buffer buffer = host::xrp::Allocate(size);
    if (!buffer.host) return Answer::kMemoryError;
    return driver_.WithCommand(id, [&](Command& command) {
      command.output = buffer;
      return Answer::kSuccess;
    });
  }

  Driver driver_;
  uint64_t newestCommand_ = 0;
};

}  // namespace

v2::Device* createXrpInstanceInternal(uint32_t) {
  return host::Guard(host::xrp::kLibrary, static_cast<v2::Device*>(nullptr),
                     []() -> v2::Device* { return new XrpDevice; });
}

void deleteXrpInstanceInternal(v2::Device* device) { delete device; }

}  // namespace quiren::vpu::xrp
