// The driver of the vision DSP (VPU). It manages the memory that the DSP sees, the numbers by which
// command records refer to this memory, and commands. Versions 2 and 3 of the VPU use it through
// different interfaces, which are in SecondGeneration.cpp and EntryPoints.cpp.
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

// Memory that the host (the CPU) and the DSP share: a part of a block. An empty buffer has no
// memory, and its `host` is nullptr.
struct Buffer {
  // The block is released when the last Buffer that points to it is destroyed. nullptr if the
  // buffer is empty, or if its memory is released elsewhere.
  std::shared_ptr<const soc::Block> block;
  uint32_t address = 0;  // as the DSP sees it
  uint32_t size = 0;
  uint8_t* host = nullptr;
  bool isShared = false;  // whether `Import` has made the buffer
};

// Allocates a buffer. Returns an empty one if `size` is 0, or if there isn't enough memory.
Buffer Allocate(uint32_t size);
// Makes a buffer of memory that the caller shares as a file: `size` bytes of the file `fd`, from
// `offset` on. Returns an empty buffer if that fails, for example because the file is too small.
Buffer Import(int fd, uint32_t offset, uint32_t size);

struct Command {
  Buffer records, output;
  uint32_t cores = 1;
  bool isPrepared = false;
  Request request = {};   // for the first core, which does all the work
  Request idle = {};      // for the other cores
  uint32_t result = ~0u;  // the DSP's last answer to RunCommand: 0, or an error code
};

// Manages buffers and commands. Several threads can use different buffers and commands at the same
// time, also while the DSP runs.
class Driver {
 public:
  Driver();

  // Add, replace, remove and find a buffer. It is known by an id, which AddBuffer returns.
  // FindBuffer returns an empty buffer if the id is unknown.
  uint64_t AddBuffer(Buffer buffer);
  Status ReplaceBuffer(uint64_t id, Buffer buffer);
  Status RemoveBuffer(uint64_t id);
  Buffer FindBuffer(uint64_t id) const;

  // Flushes or invalidates the cache for a buffer that `Import` has made. Fails for all others: the
  // driver's own memory, for instance, isn't cached.
  Status Synchronize(uint64_t id, vpu::xrp::Direction direction) const {
    const Buffer buffer = FindBuffer(id);
    const bool toDevice = direction == vpu::xrp::Direction::kToDevice;
    const bool isKnown = toDevice || direction == vpu::xrp::Direction::kFromDevice;
    return isKnown && buffer.isShared && soc::Synchronize(buffer.host, toDevice)
               ? Status::kSuccess
               : Status::kInvalidArguments;
  }

  // Makes all command records that refer to a buffer by `number` use this memory. `address` is its
  // device address.
  Status Bind(uint64_t number, uint64_t address, uint32_t size);

  // Creates an empty command. It replaces an earlier one with the same id.
  void CreateCommand(uint64_t id);
  // Returns function(command), or Status::kCommandError if there is no such command. The mutex is
  // locked during the call.
  template <class F>
  Status WithCommand(uint64_t id, F&& function) {
    const std::lock_guard lock(mutex_);
    const auto found = commands_.find(id);
    return found == commands_.end() ? Status::kCommandError : function(*found->second);
  }
  // Builds the Request of a command, whose records and output must be set.
  Status PrepareCommand(uint64_t id);
  // Runs a prepared command to its end, and writes the time that it took to `info`. Returns
  // Status::kSuccess even if the DSP answers with an error code, which is then in Command::result.
  Status RunCommand(uint64_t id, RunInfo& info);
  // Gets pointers to the requests of a prepared command, one for each core that it uses. With these
  // requests, the driver of Kolvex can run the command.
  Status GetPreparedRequests(uint64_t id, std::span<vpu::xrp::PreparedRequest> requests);

 private:
  mutable std::mutex mutex_;
  std::map<uint64_t, Buffer> buffers_;
  uint64_t nextBuffer_ = 0;
  const Buffer table_;  // a BufferEntry for each buffer number, which the DSP reads
  const BankSizes bankSizes_;
  std::map<uint64_t, std::shared_ptr<Command>> commands_;
};

}  // namespace quiren::host::xrp
