#pragma once

#include <exception>
#include <memory>
#include <mutex>

#include "runtime/ExecutionOptions.h"

namespace quiren {

enum class FenceState { kSignalled = 1, kFailed = 2, kNone = 3 };

// Blocks until the fence signals, or is found not to be one.
FenceState AwaitFence(int fence);

// An inference that goes on after its call has answered. Keeps the record that the device works
// with, and waits for the device before that goes.
class FenceEvent {
 public:
  explicit FenceEvent(int inputFd) { record.inputFd = inputFd; }
  ~FenceEvent() { Wait(); }
  FenceEvent(const FenceEvent&) = delete;
  FenceEvent& operator=(const FenceEvent&) = delete;

  // Returns when the outputs are written, with the status word of the inference. May be called from
  // any thread, and again.
  uint32_t Wait() {
    std::call_once(isDone_, [this] {
      try {
        if (record.wait) record.wait(record);
      } catch (const std::exception&) {  // the device is done, but maybe not all that follows it
        record.status |= kStatusFailed;
      }
      record.wait = nullptr;
      memory = nullptr;
    });
    return record.status;
  }

  FenceRecord record;
  std::shared_ptr<void> memory;  // the caller's, mapped until the device is done

 private:
  std::once_flag isDone_;
};

}  // namespace quiren
