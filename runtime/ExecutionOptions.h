#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

namespace quiren {

// How deeply graphs may be nested, that is how many If and While layers may run within each other.
// Each level takes a piece of the caller's stack.
inline constexpr uint32_t kMaxNestedGraphs = 200;

// The bits of an inference's status word, which tells what went wrong. Some failures set no bit.
enum ExecutionStatus : uint32_t {
  kStatusTimeout = 1 << 0,
  kStatusFailed = 1 << 1,
  kStatusFencedRunFailed = 1 << 2,
  kStatusOutputTooSmall = 1 << 3,
};

// Describes an inference whose call returns before the work is done. It can begin and end with a
// fence, a file descriptor that signals. The device sets all fields except `inputFd`.
struct FenceRecord {
  int64_t inputFd = -1;  // the device begins when this fence signals, or at once if it is -1
  int32_t outputFd = 0;  // signals when the device is done; 0 or less if there is no fence
  // Blocks until the work is done, copies the outputs to the caller's memory and sets `status`.
  std::function<void(FenceRecord&)> wait;
  uint32_t status = 0;  // bits of ExecutionStatus
};

// The options of an inference that its devices need.
struct ExecutionOptions {
  // Adds `bit` to the status word. Several devices may call this at the same time.
  void Report(ExecutionStatus bit) const {
    if (status) std::atomic_ref(*status).fetch_or(bit);
  }

  uint32_t timeoutMs = 0;        // for the inference, checked before each result; 0 means no limit
  uint32_t loopTimeoutMs = 0;    // for each While layer, checked after each round; 0 means no limit
  uint32_t* status = nullptr;    // bits of ExecutionStatus
  FenceRecord* fence = nullptr;  // nullptr if the call returns only when the work is done
};

}  // namespace quiren
