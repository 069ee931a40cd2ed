#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

#include "runtime/WorkGraph.h"

namespace quiren {

// Tells which works of a WorkGraph can begin, while others run on several threads. One schedule is
// used for all runs of a graph, so that later ones needn't allocate memory.
class WorkSchedule {
 public:
  // Begins a run of the graph.
  void Start(const WorkGraph& graph);

  static constexpr int kDone = -1;
  static constexpr int kFailed = -2;
  // Returns the number of a work whose predecessors are all done, and blocks until there is one.
  // Returns kDone when all works are done, and kFailed when one has failed.
  int TakeReadyWork();

  // The thread that has run a work calls this. `ok` is false if the work has failed.
  void OnWorkFinished(uint16_t work, bool ok);

 private:
  const WorkGraph* graph_ = nullptr;
  std::mutex mutex_;  // protects the members below
  std::condition_variable condition_;
  std::vector<int32_t> pending_;  // for each work, how many works it still waits for
  std::vector<uint16_t> ready_;   // all works that could begin so far, in that order
  size_t taken_ = 0;              // how many of `ready_` TakeReadyWork has returned
  size_t finished_ = 0;           // how many works are done
  bool failed_ = false;
};

}  // namespace quiren
