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

// Asks a worker to run a compiled result, a part of a graph that one device runs.
struct WorkRequest {
  WorkSchedule& schedule;  // where the worker reports that the result is done
  uint16_t index;          // the result's position in its graph
  int32_t profileNumber;   // the result's number in the profiler's reports
  dla::CompiledResult& result;
  const ExecutionOptions& options;
  SubgraphQoSInfo* qos;
};

// A thread that runs the compiled results of one device, one at a time, in the order of their
// requests.
class Worker {
 public:
  // Throws std::system_error if the thread can't be started. Reserves memory for `capacity`
  // requests. Enqueue allocates more memory only if more requests than that are waiting.
  Worker(Device& device, size_t capacity);
  // The destructor runs the requests that are still waiting, and then ends the thread.
  ~Worker();

  void Enqueue(const WorkRequest& request);

 private:
  void Run();
  void Execute(const WorkRequest& request);

  Device& device_;
  std::mutex mutex_;  // protects `queue_` and `stopping_`
  std::vector<WorkRequest> queue_;
  bool stopping_ = false;
  std::condition_variable condition_;
  std::vector<WorkRequest> running_;  // requests that the thread has taken; only it uses them
  std::thread thread_;
};

// The workers of a graph's devices.
class WorkerPool {
 public:
  // Starts a worker for each device with a compiled result that can run at the same time as others.
  // If one of the threads can't be started, logs a warning, ends the others and returns false.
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
