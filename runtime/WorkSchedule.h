#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

#include "runtime/WorkGraph.h"

namespace quiren {

// Runs the items of a WorkGraph, which stand for compiled results, in the right order: tells the
// caller's thread which item can begin next, while worker threads run other items and report when
// they are done. The runtime uses one schedule for all runs of a graph, so that later runs needn't
// allocate memory.
class WorkSchedule {
 public:
  // Begins a run of the graph.
  void Start(const WorkGraph& graph);

  static constexpr int kDone = -1;
  static constexpr int kFailed = -2;
  // Returns the index of an item whose predecessors are all done, and blocks until there is one.
  // Returns kDone when all items are done, and kFailed when one has failed, even if others still
  // run.
  int TakeReadyItem();

  // The thread that has run an item calls this. `ok` is false if the item has failed.
  void OnWorkFinished(uint16_t index, bool ok);

 private:
  const WorkGraph* graph_ = nullptr;
  std::mutex mutex_;  // protects the members below
  std::condition_variable condition_;
  std::vector<int32_t> pending_;  // for each item, how many items it still waits for
  std::vector<uint16_t> ready_;   // all items that could begin so far, in that order
  size_t taken_ = 0;              // how many of `ready_` TakeReadyItem has returned
  size_t finished_ = 0;           // how many items are done
  bool failed_ = false;
};

}  // namespace quiren
