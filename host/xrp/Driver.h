// What both generations of the driver's library do for a caller: memory that the DSP sees, the
// numbers by which records name it, and commands. EntryPoints.cpp and SecondGeneration.cpp offer it
// as each generation's callers expect it.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "host/soc/Soc.h"
#include "host/xrp/Request.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Xrp.h"

namespace quiren::host::xrp {

inline constexpr char kLibrary[] = "xrp";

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

// Some of a block, which lives as long as anything refers to it. Empty buffers have no block.
struct Buffer {
  std::shared_ptr<const soc::Block> block;
  uint32_t address = 0;
  uint32_t size = 0;
  uint8_t* host = nullptr;
  bool isShared = false;
};

// Both answer a buffer of another size than the one asked for when there is no such memory.
Buffer Allocate(uint32_t size);
Buffer Import(int fd, uint32_t offset, uint32_t size);

struct Command {
  Buffer records, output;
  uint32_t cores = 1;
  bool isPrepared = false;
  Request request = {};   // of the first core
  Request idle = {};      // of the others
  uint32_t result = ~0u;  // of the last run
};

// Any thread may call it. Nothing is locked while the DSP runs.
class Driver {
 public:
  Driver();

  uint64_t Add(Buffer buffer);
  Status Replace(uint64_t id, Buffer buffer);
  Status Remove(uint64_t id);
  Buffer Find(uint64_t id) const;  // one without memory when there is none

  // Of memory that the caller shares. The driver's own isn't cached.
  Status Synchronize(uint64_t id, vpu::xrp::Direction direction) const {
    const Buffer buffer = Find(id);
    const bool toDevice = direction == vpu::xrp::Direction::kToDevice;
    const bool isKnown = toDevice || direction == vpu::xrp::Direction::kFromDevice;
    return isKnown && buffer.isShared && soc::Synchronize(buffer.host, toDevice)
               ? Status::kSuccess
               : Status::kInvalidArguments;
  }

  // The number stands for this memory in all records from now on.
  Status Bind(uint64_t number, uint64_t address, uint32_t size);

  // Replaces an earlier command with the same id.
  void CreateCommand(uint64_t id);
  // Calls the function with the command, under the lock.
  template <class F>
  Status WithCommand(uint64_t id, F&& function) {
    const std::lock_guard lock(mutex_);
    const auto found = commands_.find(id);
    return found == commands_.end() ? Status::kCommandError : function(*found->second);
  }
  Status Prepare(uint64_t id);
  Status RunCommand(uint64_t id, RunInfo& info);
  Status GetPreparedRequests(uint64_t id, std::span<vpu::xrp::PreparedRequest> requests);

 private:
  mutable std::mutex mutex_;
  std::map<uint64_t, Buffer> buffers_;
  uint64_t nextBuffer_ = 0;
  const Buffer table_;  // a BufferEntry for each number
  std::map<uint64_t, std::shared_ptr<Command>> commands_;
};

}  // namespace quiren::host::xrp
