// The driver of the vision DSP. It manages the memory that the DSP sees, the numbers by which
// records name this memory, and commands. EntryPoints.cpp and SecondGeneration.cpp wrap it in the
// interfaces of the driver library's two generations.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "host/soc/Soc.h"
#include "host/xrp/Request.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::host::xrp {

inline constexpr char kLibrary[] = "xrp";  // the name in log messages

using vpu::xrp::RunInfo;

enum class Status : uint32_t {
  kSuccess,
  kNotSupported,
  kInvalidArguments,
  kMemoryError,
  kDriverError,
  kCommandError,
  kUnknownError,
};

// Memory that the host and the DSP share: a part of a block. The block is released with the last
// buffer that refers to it. An empty buffer has no block.
struct Buffer {
  std::shared_ptr<const soc::Block> block;
  uint32_t address = 0;  // as the DSP sees it
  uint32_t size = 0;
  uint8_t* host = nullptr;
  bool isShared = false;  // whether the caller has allocated the memory
};

// Returns a buffer in new memory, or an empty one if there is no memory.
Buffer Allocate(uint32_t size);
// Returns a part of the memory that the file descriptor stands for, or an empty buffer if that
// memory is too small.
Buffer Import(int fd, uint32_t offset, uint32_t size);

struct Command {
  Buffer records, output;
  uint32_t cores = 1;
  bool isPrepared = false;
  Request request = {};   // for the first core, which does all the work
  Request idle = {};      // for the other cores
  uint32_t result = ~0u;  // the DSP's answer to the last run
};

// Can be called from any thread. The lock isn't held while the DSP runs.
class Driver {
 public:
  Driver();

  // Manage buffers, which have ids. FindBuffer returns an empty buffer for an unknown id.
  uint64_t AddBuffer(Buffer buffer);
  Status ReplaceBuffer(uint64_t id, Buffer buffer);
  Status RemoveBuffer(uint64_t id);
  Buffer FindBuffer(uint64_t id) const;

  // Flushes or invalidates the cache for memory that the caller has allocated. The driver's own
  // memory isn't cached.
  Status Synchronize(uint64_t id, vpu::xrp::Direction direction) const {
    const Buffer buffer = FindBuffer(id);
    const bool toDevice = direction == vpu::xrp::Direction::kToDevice;
    const bool isKnown = toDevice || direction == vpu::xrp::Direction::kFromDevice;
    return isKnown && buffer.isShared && soc::Synchronize(buffer.host, toDevice)
               ? Status::kSuccess
               : Status::kInvalidArguments;
  }

  // Makes `number` stand for this memory in all records.
  Status Bind(uint64_t number, uint64_t address, uint32_t size);

  // Creates an empty command. It replaces an earlier one with the same id.
  void CreateCommand(uint64_t id);
  // Returns function(command), which is called under the lock, or Status::kCommandError if there is
  // no such command.
  template <class F>
  Status WithCommand(uint64_t id, F&& function) {
    const std::lock_guard lock(mutex_);
    const auto found = commands_.find(id);
    return found == commands_.end() ? Status::kCommandError : function(*found->second);
  }
  // Builds the Request of a command, whose records and output must be set.
  Status PrepareCommand(uint64_t id);
  // Runs a prepared command to its end, and writes the time that it took to `info`.
  Status RunCommand(uint64_t id, RunInfo& info);
  // Fills `requests` in, one for each core of the command.
  Status GetPreparedRequests(uint64_t id, std::span<vpu::xrp::PreparedRequest> requests);

 private:
  mutable std::mutex mutex_;
  std::map<uint64_t, Buffer> buffers_;
  uint64_t nextBuffer_ = 0;
  const Buffer table_;  // a BufferEntry for each buffer number, which the DSP reads
  std::map<uint64_t, std::shared_ptr<Command>> commands_;
};

}  // namespace quiren::host::xrp
