#pragma once

#include <exception>
#include <memory>
#include <mutex>

#include "runtime/ExecutionOptions.h"

namespace quiren {

enum class FenceState { kSignalled = 1, kFailed = 2, kNone = 3 };

// Blocks until the fence, a file descriptor, signals. Returns kFailed if it signals an error, and
// kNone if waiting isn't possible, normally because `fence` is no open file descriptor.
FenceState AwaitFence(int fence);

// An inference that continues after its call has returned. The device uses `record` until the work
// is done, so the destructor waits for that.
class FenceEvent {
 public:
  explicit FenceEvent(int inputFd) { record.inputFd = inputFd; }
  ~FenceEvent() { Wait(); }
  FenceEvent(const FenceEvent&) = delete;
  FenceEvent& operator=(const FenceEvent&) = delete;

  // Blocks until the outputs are written, and returns the status word of the inference: bits of
  // ExecutionStatus. Once the inference has started, any thread may call this, any number of times.
  uint32_t Wait() {
    std::call_once(isDone_, [this] {
      try {
        if (record.wait) record.wait(record);
      } catch (const std::exception&) {
        // The device has finished, but maybe not all outputs were copied to the caller's memory.
        record.status |= kStatusFailed;
      }
      record.wait = nullptr;
      memory = nullptr;
    });
    return record.status;
  }

  FenceRecord record;
  std::shared_ptr<void> memory;  // keeps the caller's memory mapped until Wait() has ended

 private:
  std::once_flag isDone_;
};

}  // namespace quiren
