#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

namespace quiren {

// So many graphs may run within each other: each takes a piece of the caller's stack.
inline constexpr uint32_t kMaxNestedGraphs = 200;

// What went wrong in an inference, as bits of its status word.
enum ExecutionStatus : uint32_t {
  kStatusTimeout = 1 << 0,
  kStatusFailed = 1 << 1,
  kStatusFencedRunFailed = 1 << 2,
  kStatusOutputTooSmall = 1 << 3,
};

// An inference that answers before it is done. The device fills in all but the input fence.
struct FenceRecord {
  int64_t inputFd = -1;
  int32_t outputFd = 0;                    // signals when the work is done
  std::function<void(FenceRecord&)> wait;  // blocks until then, fetches the outputs, sets `status`
  uint32_t status = 0;
};

// Handed to the devices with each compiled result.
struct ExecutionOptions {
  // Devices of several kinds may report at once.
  void Report(ExecutionStatus bit) const {
    if (status) std::atomic_ref(*status).fetch_or(bit);
  }

  uint32_t timeoutMs = 0;      // of the inference; 0 is no limit
  uint32_t loopTimeoutMs = 0;  // of each loop in it; 0 is no limit
  uint32_t* status = nullptr;
  FenceRecord* fence = nullptr;
};

}  // namespace quiren
