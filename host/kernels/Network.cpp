#include "host/kernels/Network.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

namespace quiren::kernels {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Lends the threads to an inference, for one operation at a time and only while each of them finds
// a core of its own. An operation ends when all its threads have had their turn: on a busy machine
// that takes a hundred times as long as the operation itself.
class FreeThreads {
 public:
  ~FreeThreads() {
    if (ours_ > 1) lastUse = Clock::now().time_since_epoch();
  }

  // The threads of the pool, or null.
  pthreadpool* Get(pthreadpool* pool) {
    if (!pool) return nullptr;
    static const int cores = sysconf(_SC_NPROCESSORS_ONLN);
    const int count = std::min<int>(pthreadpool_get_threads_count(pool), cores);
    const Clock::duration now = Clock::now().time_since_epoch();
    // They spin for some milliseconds when they have nothing to do.
    if (ours_ == 0) ours_ = now - lastUse.load() < 1ms ? count : 1;
    if (now - lastLook_ > 500us) {
      lastLook_ = now;
      areFree_ = CountRunning() - ours_ + count <= cores;
    }
    if (!areFree_) return nullptr;
    ours_ = count;
    return pool;
  }

 private:
  // Threads of the whole machine that run or could.
  static int CountRunning() {
    static const int file = open("/proc/loadavg", O_RDONLY | O_CLOEXEC);
    char text[64] = {};  // "0.20 0.18 0.12 1/80 11206"
    int running = 0;
    if (pread(file, text, sizeof(text) - 1, 0) > 0) std::sscanf(text, "%*f %*f %*f %d", &running);
    return running;
  }

  static inline std::atomic<Clock::duration> lastUse = Clock::duration();
  int ours_ = 0;                   // of the threads that run
  Clock::duration lastLook_ = {};  // in a while, since looking takes some microseconds
  bool areFree_ = false;
};

}  // namespace

bool Network::Bind(size_t value, void* data) {
  const auto port = std::find_if(ports_.begin(), ports_.end(),
                                 [&](const Port& candidate) { return candidate.value == value; });
  if (port == ports_.end()) return false;
  port->data = data;
  port->tensor->data = data;
  const bool isAligned = reinterpret_cast<uintptr_t>(data) % SizeOf(port->tensor->type) == 0;
  if (data != nullptr && !(isAligned && XnnOperator::IsReadable(*port->tensor))) {
    if (!port->staging) port->staging = MakeBuffer(port->tensor->Bytes());
    port->tensor->data = port->staging.get();
  }
  return true;
}

bool Network::Run(std::span<double> times) {
  for (const Port& port : ports_) {
    if (port.data == nullptr) return false;
    if (port.isInput && port.tensor->data != port.data) {
      std::memcpy(port.tensor->data, port.data, port.tensor->Bytes());
    }
  }
  FreeThreads threads;
  Clock::time_point start = times.empty() ? Clock::time_point() : Clock::now();
  for (Step& step : steps_) {
    if (!step.fast) {
      Compute(step.operation, step.inputs, step.outputs);
    } else if (!step.fast->Run(threads.Get(threads_.get()))) {
      return false;
    }
    if (step.node < times.size()) {
      const Clock::time_point end = Clock::now();
      times[step.node] += std::chrono::duration<double, std::milli>(end - start).count();
      start = end;
    }
  }
  for (const Port& port : ports_) {
    if (!port.isInput && port.tensor->data != port.data) {
      std::memcpy(port.data, port.tensor->data, port.tensor->Bytes());
    }
  }
  return true;
}

std::shared_ptr<pthreadpool> SharedThreads() {
  static std::mutex mutex;
  static std::weak_ptr<pthreadpool> shared;
  std::lock_guard lock(mutex);
  if (std::shared_ptr<pthreadpool> threads = shared.lock()) return threads;
  // They spin while they wait, so more than a few get in each other's way on a busy machine.
  size_t count = std::min(std::thread::hardware_concurrency(), 4u);
  if (const char* wanted = std::getenv("QUIREN_HOST_THREADS")) {
    count = std::clamp(std::atoi(wanted), 1, 64);
  }
  if (count < 2) return nullptr;
  std::shared_ptr<pthreadpool> threads(pthreadpool_create(count), pthreadpool_destroy);
  shared = threads;
  return threads;
}

}  // namespace quiren::kernels
