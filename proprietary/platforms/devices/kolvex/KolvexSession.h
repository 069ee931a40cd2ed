#pragma once

#include <cstring>
#include <memory>

#include "common/DynamicLibrary.h"
#include "quiren/proprietary/kolvex/Kolvex.h"

namespace quiren::kolvex {

// The entry points of the kernel driver's library, each under its own name.
struct KolvexLibrary {
  // Logs what is missing.
  KolvexLibrary();

  bool isComplete = true;
#define CALLED(result, name, ...) result (*name)(__VA_ARGS__) = nullptr;
#include "quiren/proprietary/kolvex/EntryPoints.def"
};

}  // namespace quiren::kolvex

namespace quiren::platforms::kolvex {

// Memory that goes back to the driver with its last owner. Empty when there is none.
using DriverMemory = std::shared_ptr<uint8_t>;
// The same for memory that somebody else keeps.
inline DriverMemory Borrow(uint8_t* memory) { return DriverMemory(DriverMemory(), memory); }

// An open session with the driver. Lives as long as anything that was made in it.
class KolvexSession : public std::enable_shared_from_this<KolvexSession> {
 public:
  // Null, and the reason in the log, when there is no driver.
  static std::shared_ptr<KolvexSession> Open();
  ~KolvexSession();
  KolvexSession(const KolvexSession&) = delete;
  KolvexSession& operator=(const KolvexSession&) = delete;

  const quiren::kolvex::KolvexLibrary& GetLibrary() const { return library_; }
  quiren::kolvex::Handle GetHandle() const { return handle_; }

  // Failures leave a line in the log.
  DriverMemory AllocateData(uint64_t size, uint32_t alignment, bool isCacheable);
  DriverMemory AllocateCommandBuffer(uint64_t size);
  DriverMemory Import(int fd, uint64_t size);
  DriverMemory MakeZeroed(uint64_t size) {
    DriverMemory memory = AllocateCommandBuffer(size);
    if (memory) std::memset(memory.get(), 0, size);
    return memory;
  }
  // In a command buffer of its own.
  template <class Record>
  DriverMemory MakeRecord(const Record& record) {
    DriverMemory memory = AllocateCommandBuffer(sizeof(record));
    if (memory) std::memcpy(memory.get(), &record, sizeof(record));
    return memory;
  }
  // The memory on the chip, which the host can't reach. It stays the driver's.
  void* AllocateVlm();
  uint64_t GetInfo(void* memory, quiren::kolvex::MemoryInfo item) const {
    return library_.kolvexSession_memGetInfoFromHostPtr(handle_, memory, item);
  }
  bool Flush(void* memory) const;
  bool Invalidate(void* memory) const;

 private:
  KolvexSession() = default;
  template <class Free>
  DriverMemory Own(void* memory, const char* allocate, const char* free, Free function);

  quiren::kolvex::KolvexLibrary library_;
  quiren::kolvex::Handle handle_ = 0;
};

}  // namespace quiren::platforms::kolvex
