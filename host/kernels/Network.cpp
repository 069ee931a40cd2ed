#include "host/kernels/Network.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <thread>

namespace quiren::kernels {
namespace {

// Fewer can't hurt on any machine: pages are never smaller.
constexpr uintptr_t kPageSize = 4096;

// XNNPACK reads some bytes past the end of its inputs. They have to be there, which is certain only
// as long as they lie in the same page.
bool CanBeUsed(const void* data, const Tensor& tensor) {
  const auto begin = reinterpret_cast<uintptr_t>(data);
  const uintptr_t end = begin + tensor.Bytes();
  const uintptr_t left = (kPageSize - end % kPageSize) % kPageSize;
  return begin % SizeOf(tensor.type) == 0 && left >= XNN_EXTRA_BYTES;
}

}  // namespace

bool Network::Bind(size_t value, void* data) {
  const auto port = std::find_if(ports_.begin(), ports_.end(),
                                 [&](const Port& candidate) { return candidate.value == value; });
  if (port == ports_.end()) return false;
  port->data = data;
  port->tensor->data = data;
  if (data != nullptr && !CanBeUsed(data, *port->tensor)) {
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
  using Clock = std::chrono::steady_clock;
  Clock::time_point start = times.empty() ? Clock::time_point() : Clock::now();
  for (Step& step : steps_) {
    if (!step.fast) {
      Compute(step.operation, step.inputs, step.outputs);
    } else if (!step.fast->Run(threads_.get())) {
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
