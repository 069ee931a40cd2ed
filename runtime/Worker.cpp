#include "runtime/Worker.h"

#include <exception>

#include "common/Log.h"
#include "common/Profiler.h"
#include "runtime/Device.h"
#include "runtime/PreparedGraph.h"
#include "runtime/WorkSchedule.h"

namespace quiren {

Worker::Worker(Device& device, size_t capacity) : device_(device) {
  // Run() swaps `queue_` and `running_`, so reserve memory for all requests in both lists.
  for (auto* list : {&queue_, &running_}) list->reserve(capacity);
  thread_ = std::thread(&Worker::Run, this);
}

Worker::~Worker() {
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  condition_.notify_one();
  thread_.join();
}

void Worker::Enqueue(const WorkRequest& request) {
  {
    std::lock_guard lock(mutex_);
    queue_.push_back(request);
  }
  condition_.notify_one();
}

// The body of the worker's thread: waits for requests and runs them until the worker is destroyed.
void Worker::Run() {
  while (true) {
    {
      std::unique_lock lock(mutex_);
      condition_.wait(lock, [this] { return stopping_ || !queue_.empty(); });
      if (queue_.empty()) return;  // the worker is being destroyed, and no request is left
      running_.swap(queue_);       // take all requests, so that new ones can come in meanwhile
    }
    for (const WorkRequest& request : running_) Execute(request);
    running_.clear();
  }
}

void Worker::Execute(const WorkRequest& request) {
  util::Profiler::graph_index = request.profileNumber;
  bool ok = false;
  try {
    ok = device_.Execute(request.result, request.options, request.qos);
  } catch (const std::exception& error) {  // usually std::bad_alloc
    LogError("{}::Execute(): {}", device_.GetTypeName(), error.what());
  }
  request.schedule.OnWorkFinished(request.index, ok);
}

// Starts a worker thread for each device that has compiled results which can run at the same time
// as others. Results that can't are "inline": the caller's thread runs them. If a worker can't be
// created, ends the others and returns false.
bool WorkerPool::Start(const PreparedGraph& graph) {
  try {
    for (size_t i = 0; i < graph.results.size(); ++i) {
      Device* device = graph.results[i].device;
      if (graph.workGraph.GetItems()[i].isInline || workers_.contains(device)) continue;
      workers_.emplace(device, std::make_unique<Worker>(*device, graph.results.size()));
    }
    return true;
  } catch (const std::exception& error) {
    LogWarning("No thread for another worker, compiled results run in sequence: {}", error.what());
    Stop();
    return false;
  }
}

}  // namespace quiren
