#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

#include "runtime/WorkGraph.h"

namespace quiren {

// Which works of a graph are ready, while some of them run on other threads. Used by one run after
// another, so that none allocates.
class WorkSchedule {
 public:
  void Start(const WorkGraph& graph);

  // Blocks until a work is ready and returns it, or until all are done or one has failed.
  static constexpr int kDone = -1;
  static constexpr int kFailed = -2;
  int TakeReadyWork();

  // For the thread that ran the work, whichever it is.
  void OnWorkFinished(uint16_t work, bool ok);

 private:
  const WorkGraph* graph_ = nullptr;
  std::mutex mutex_;  // guards all below
  std::condition_variable condition_;
  std::vector<int32_t> pending_;
  std::vector<uint16_t> ready_;  // in the order in which they became so
  size_t taken_ = 0;             // of the ready ones
  size_t finished_ = 0;
  bool failed_ = false;
};

}  // namespace quiren
