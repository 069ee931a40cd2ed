#pragma once

#include <cstring>
#include <memory>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

// The entry points of the kernel driver's library, as function pointers of the same names.
struct KolvexLibrary {
  // Loads the library. Logs each function that it lacks.
  KolvexLibrary();

  bool isComplete = true;  // whether all functions that are called were found
#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "quiren/proprietary/kolvex/EntryPoints.def"
};

}  // namespace quiren::kolvex

namespace quiren::platforms::kolvex {

// Memory of the kernel driver, which gets it back when the last copy of the pointer is gone. It is
// nullptr if the driver had no memory.
using DriverMemory = std::shared_ptr<uint8_t>;
// Wraps memory that somebody else owns and has to keep. Nothing is freed at the end.
inline DriverMemory Borrow(uint8_t* memory) { return DriverMemory(DriverMemory(), memory); }

// An open session with the kernel driver. Memory of the session keeps it open.
class KolvexSession : public std::enable_shared_from_this<KolvexSession> {
 public:
  // Returns nullptr and logs the reason if there is no driver.
  static std::shared_ptr<KolvexSession> Open();
  ~KolvexSession();
  KolvexSession(const KolvexSession&) = delete;
  KolvexSession& operator=(const KolvexSession&) = delete;

  const quiren::kolvex::KolvexLibrary& GetLibrary() const { return library_; }
  quiren::kolvex::Handle GetHandle() const { return handle_; }

  // These return nullptr and log an error if they fail.
  //
  // Allocates memory for tensors. `isCacheable` lets the CPU's cache hold parts of it.
  DriverMemory AllocateData(uint64_t size, uint32_t alignment, bool isCacheable);
  // Allocates memory for code, and for records that the driver reads.
  DriverMemory AllocateCommandBuffer(uint64_t size);
  // Maps the first `size` bytes of a caller's shared buffer.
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

  // Returns a pointer that stands for the whole memory on the chip. It can't be read or written,
  // only passed to GetInfo, and the driver frees the memory itself.
  void* AllocateVlm();
  uint64_t GetInfo(void* memory, quiren::kolvex::MemoryInfo item) const {
    return library_.kolvexSession_memGetInfoFromHostPtr(handle_, memory, item);
  }
  // Makes what the CPU wrote visible to accelerators.
  bool Flush(void* memory) const;
  // Makes what accelerators wrote visible to the CPU.
  bool Invalidate(void* memory) const;

 private:
  KolvexSession() = default;
  // Wraps memory that the driver returned, so that `free` is called for it at the end. The names
  // are those of the two operations in log messages.
  template <class Free>
  DriverMemory TakeOwnership(void* memory, const char* allocateName, const char* freeName,
                             Free free);

  quiren::kolvex::KolvexLibrary library_;
  quiren::kolvex::Handle handle_ = 0;
};

}  // namespace quiren::platforms::kolvex
