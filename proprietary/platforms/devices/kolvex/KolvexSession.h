#pragma once

#include <cstring>
#include <memory>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

// The functions of the kernel driver's library, as pointers of the same names.
struct KolvexLibrary {
  // Opens the library. Logs each function that it lacks.
  KolvexLibrary();

  bool isComplete = true;  // whether all functions that are called were found
#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "quiren/proprietary/kolvex/EntryPoints.def"
};

}  // namespace quiren::kolvex

namespace quiren::platforms::kolvex {

// Memory that the kernel driver has allocated. When the last copy of the pointer is destroyed, the
// driver gets the memory back, unless the pointer comes from Borrow.
using DriverMemory = std::shared_ptr<uint8_t>;
// Returns a pointer to memory that has another owner, who must keep it long enough. The pointer
// never frees the memory.
inline DriverMemory Borrow(uint8_t* memory) { return DriverMemory(DriverMemory(), memory); }

// An open session with the kernel driver. It stays open until all of its memory is freed.
class KolvexSession : public std::enable_shared_from_this<KolvexSession> {
 public:
  // Returns nullptr and logs the reason if the driver can't be used.
  static std::shared_ptr<KolvexSession> Open();
  ~KolvexSession();
  KolvexSession(const KolvexSession&) = delete;
  KolvexSession& operator=(const KolvexSession&) = delete;

  const quiren::kolvex::KolvexLibrary& GetLibrary() const { return library_; }
  quiren::kolvex::Handle GetHandle() const { return handle_; }

  // AllocateData, AllocateCommandBuffer, Import, MakeZeroed and MakeRecord return nullptr, and log
  // an error, if they fail, for example because the driver has no memory.
  //
  // Allocates memory for tensors. `isCacheable` lets the CPU's cache hold parts of it.
  DriverMemory AllocateData(uint64_t size, uint32_t alignment, bool isCacheable);
  // Allocates memory for the buffers of sub-commands, such as code and records about it.
  DriverMemory AllocateCommandBuffer(uint64_t size);
  // Maps the first `size` bytes of a file. The file stands for memory that the caller shares with
  // accelerators.
  DriverMemory Import(int fd, uint64_t size);
  // Allocates a command buffer of zeros.
  DriverMemory MakeZeroed(uint64_t size) {
    DriverMemory memory = AllocateCommandBuffer(size);
    if (memory) std::memset(memory.get(), 0, size);
    return memory;
  }
  // Copies the record into a new command buffer.
  template <class Record>
  DriverMemory MakeRecord(const Record& record) {
    DriverMemory memory = AllocateCommandBuffer(sizeof(record));
    if (memory) std::memcpy(memory.get(), &record, sizeof(record));
    return memory;
  }

  // Returns a pointer that stands for L1, the memory on the chip, or nullptr if the driver can't
  // provide it. The CPU can't read or write L1, only pass the pointer to GetInfo. L1 isn't freed.
  void* AllocateL1();
  uint64_t GetInfo(void* memory, quiren::kolvex::MemoryInfo item) const {
    return library_.kolvexSession_memGetInfoFromHostPtr(handle_, memory, item);
  }
  // Makes what the CPU wrote to `memory` visible to accelerators.
  bool Flush(void* memory) const;
  // Makes what accelerators wrote to `memory` visible to the CPU.
  bool Invalidate(void* memory) const;

 private:
  KolvexSession() = default;
  // Wraps `memory`, which the driver has just allocated, so that `free` returns it to the
  // driver when nobody uses it any more. `allocateName` and `freeName` are the names of the
  // driver's functions in the log.
  template <class Free>
  DriverMemory TakeOwnership(void* memory, const char* allocateName, const char* freeName,
                             Free free);

  quiren::kolvex::KolvexLibrary library_;
  quiren::kolvex::Handle handle_ = 0;
};

}  // namespace quiren::platforms::kolvex
