#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "runtime/ExecutionOptions.h"

namespace quiren::dla {
struct CompiledResult;
}

namespace quiren {

class Device;
class WorkSchedule;
struct PreparedGraph;
struct SubgraphQoSInfo;

struct WorkRequest {
  WorkSchedule& schedule;  // is told when the work is done
  uint16_t index;
  int32_t number;  // in profiles
  dla::CompiledResult& result;
  const ExecutionOptions& options;
  SubgraphQoSInfo* qos;
};

// A thread that runs the results of one device, one at a time, in the order in which they come.
class Worker {
 public:
  // Throws std::system_error when there can't be another thread. More requests than `capacity` at a
  // time cost an allocation.
  Worker(Device& device, size_t capacity);
  // Finishes what was enqueued.
  ~Worker();

  void Enqueue(const WorkRequest& request);

 private:
  void Run();
  void Execute(const WorkRequest& request);

  Device& device_;
  std::mutex mutex_;  // guards the two below
  std::vector<WorkRequest> queue_;
  bool stopping_ = false;
  std::condition_variable condition_;
  std::vector<WorkRequest> running_;  // the thread's own
  std::thread thread_;
};

class WorkerPool {
 public:
  // A worker for each device of the graph that can have work while others do. False, and a line in
  // the log, when there can't be so many threads.
  bool Start(const PreparedGraph& graph);
  void Stop() { workers_.clear(); }
  bool IsRunning() const { return !workers_.empty(); }

  void Enqueue(const Device& device, const WorkRequest& request) {
    workers_.at(&device)->Enqueue(request);
  }

 private:
  std::map<const Device*, std::unique_ptr<Worker>> workers_;
};

}  // namespace quiren
