#include "host/kernels/Network.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace quiren::kernels {

// Sets the caller's memory for an input or output, and decides whether the kernels can use it.
bool Network::Bind(size_t value, void* data) {
  const auto port = std::find_if(ports_.begin(), ports_.end(),
                                 [&](const Port& candidate) { return candidate.value == value; });
  if (port == ports_.end()) return false;
  port->data = data;
  port->tensor->data = data;

  // If the kernels can't use the caller's memory, they use a buffer of the network instead.
  // Network::Run copies the data between the two.
  const bool isAligned = reinterpret_cast<uintptr_t>(data) % SizeOf(port->tensor->type) == 0;
  if (data != nullptr && !(isAligned && XnnOperator::CanReadPastEnd(*port->tensor))) {
    if (!port->staging) port->staging = MakeBuffer(port->tensor->Bytes());
    port->tensor->data = port->staging.get();
  }
  return true;
}

// Runs all operations in order, and measures how long each of them takes if the caller gives room
// for `times`.
bool Network::Run(std::span<double> times) {
  // Copy inputs that the kernels can't read where they are.
  for (const Port& port : ports_) {
    if (port.data == nullptr) return false;
    if (port.isInput && port.tensor->data != port.data) {
      std::memcpy(port.tensor->data, port.data, port.tensor->Bytes());
    }
  }

  using Clock = std::chrono::steady_clock;
  Clock::time_point start = times.empty() ? Clock::time_point() : Clock::now();
  for (PreparedOperation& prepared : operations_) {
    if (!prepared.xnnOperator) {
      Compute(prepared.operation, prepared.inputs, prepared.outputs);
    } else if (!prepared.xnnOperator->Run()) {
      return false;
    }
    if (prepared.node < times.size()) {
      const Clock::time_point end = Clock::now();
      times[prepared.node] += std::chrono::duration<double, std::milli>(end - start).count();
      start = end;
    }
  }

  // Copy results that the kernels couldn't write to the caller's memory.
  for (const Port& port : ports_) {
    if (!port.isInput && port.tensor->data != port.data) {
      std::memcpy(port.data, port.tensor->data, port.tensor->Bytes());
    }
  }
  return true;
}

// Returns the threads that large networks share, and creates them if no network uses them at
// present. Returns nullptr if the environment variable QUIREN_HOST_THREADS doesn't ask for more
// than one.
std::shared_ptr<pthreadpool> SharedThreads() {
  constexpr int kMaxThreads = 64;
  const char* wanted = std::getenv("QUIREN_HOST_THREADS");
  const int count = wanted ? std::clamp(std::atoi(wanted), 1, kMaxThreads) : 1;
  if (count == 1) return nullptr;

  static std::mutex mutex;
  // A weak pointer, so that the last network ends the threads. It is never destroyed, since
  // networks may still be created while the process ends.
  static auto& shared = *new std::weak_ptr<pthreadpool>;
  std::lock_guard lock(mutex);
  std::shared_ptr<pthreadpool> threads = shared.lock();
  if (!threads) threads.reset(pthreadpool_create(count), pthreadpool_destroy);
  shared = threads;
  return threads;
}

}  // namespace quiren::kernels
