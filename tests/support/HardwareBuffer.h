#pragma once

#include <memory>

#include "common/DynamicLibrary.h"
#include "common/Platform.h"

namespace quiren::test {

// Returns a function of the simulated platform. Tests call these by name, since the library itself
// doesn't need them.
template <typename Function>
Function* FindPlatformFunction(const char* name) {
  static const util::DynamicLibrary library("libandroid.so");
  return reinterpret_cast<Function*>(library.GetRequiredSymbol(name));
}

struct ReleaseHardwareBuffer {
  void operator()(AHardwareBuffer* buffer) const {
    FindPlatformFunction<void(AHardwareBuffer*)>("AHardwareBuffer_release")(buffer);
  }
};
using HardwareBufferPtr = std::unique_ptr<AHardwareBuffer, ReleaseHardwareBuffer>;

// Allocates a buffer that the platform's processes and devices can share. For blobs, `width` is the
// size in bytes.
inline HardwareBufferPtr MakeHardwareBuffer(uint32_t format, uint32_t width, uint32_t height = 1) {
  AHardwareBuffer_Desc desc = {};
  desc.format = format;
  desc.width = width;
  desc.height = height;
  desc.layers = 1;
  AHardwareBuffer* buffer = nullptr;
  FindPlatformFunction<int(const AHardwareBuffer_Desc*, AHardwareBuffer**)>(
      "AHardwareBuffer_allocate")(&desc, &buffer);
  return HardwareBufferPtr(buffer);
}

// Lets the CPU use a buffer until the end of the scope.
class HardwareBufferLock {
 public:
  explicit HardwareBufferLock(const HardwareBufferPtr& buffer) : buffer_(buffer.get()) {
    using Lock = int(AHardwareBuffer*, uint64_t, int32_t, const void*, void**);
    FindPlatformFunction<Lock>("AHardwareBuffer_lock")(
        buffer_, AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN, /*fence=*/-1, /*rect=*/nullptr, &address_);
  }
  ~HardwareBufferLock() {
    if (!address_) return;
    FindPlatformFunction<int(AHardwareBuffer*, int32_t*)>("AHardwareBuffer_unlock")(
        buffer_, /*fence=*/nullptr);
  }
  HardwareBufferLock(const HardwareBufferLock&) = delete;
  HardwareBufferLock& operator=(const HardwareBufferLock&) = delete;

  // Returns the buffer's memory, or nullptr if the buffer was locked already.
  void* GetAddress() const { return address_; }

 private:
  AHardwareBuffer* buffer_;
  void* address_ = nullptr;
};

}  // namespace quiren::test
