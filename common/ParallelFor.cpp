#include "common/ParallelFor.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <functional>
#include <numeric>
#include <thread>
#include <vector>

namespace quiren {

namespace {

// Calls `function` for all numbers below `count`, on at most `threads` threads. The caller's thread
// is always one of them, even if `threads` is 0.
void RunOnThreads(size_t count, size_t threads, llvm::function_ref<void(size_t)> function) {
  // Static, since hardware_concurrency reads a file.
  static const size_t cores = std::thread::hardware_concurrency();
  threads = std::min({threads, count, cores});

  std::atomic<size_t> next = 0;  // the number that the next call gets
  std::atomic<bool> hasFailed = false;
  std::exception_ptr failure;

  // The work of thread number `thread`. It begins by starting the next thread: if the caller's
  // thread started all of them, that alone could take as long as much of the work. `self` is this
  // lambda, which can't name itself.
  const auto work = [&](const auto& self, size_t thread) -> void {
    std::thread nextThread;
    if (thread + 1 < threads && next < count) {
      try {
        nextThread = std::thread([&, thread] { self(self, thread + 1); });
      } catch (const std::exception&) {  // the threads that are running do all the work
      }
    }

    try {
      while (!hasFailed) {
        const size_t i = next.fetch_add(1, std::memory_order_relaxed);
        if (i >= count) break;
        function(i);
      }
    } catch (...) {
      if (!hasFailed.exchange(true)) failure = std::current_exception();
    }

    if (nextThread.joinable()) nextThread.join();
  };
  work(work, /*thread=*/0);
  if (failure) std::rethrow_exception(failure);
}

}  // namespace

void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function) {
  RunOnThreads(count, /*threads=*/count, function);
}

void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function) {
  // With less work than this for each thread, starting it would take longer than it saves.
  constexpr uint64_t kBytesPerThread = 2 << 20;

  // The largest parts come first.
  std::vector<size_t> order(bytes.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return bytes[i]; });

  const uint64_t total = std::accumulate(bytes.begin(), bytes.end(), uint64_t{0});
  RunOnThreads(bytes.size(), total / kBytesPerThread, [&](size_t i) { function(order[i]); });
}

}  // namespace quiren
