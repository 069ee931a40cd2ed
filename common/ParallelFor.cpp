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

// A loop that several threads run together: each takes the next number, and calls `function` with
// it, until there are no more.
struct SharedLoop {
  const size_t count;
  const llvm::function_ref<void(size_t)> function;
  std::atomic<size_t> next = 0;  // the number that the next call gets
  std::atomic<bool> hasFailed = false;
  std::exception_ptr failure = nullptr;  // the first exception that a call has thrown

  // Makes calls on this thread until none is left, or until a call has thrown an exception.
  void MakeCalls() {
    try {
      while (!hasFailed) {
        const size_t i = next.fetch_add(1, std::memory_order_relaxed);
        if (i >= count) break;
        function(i);
      }
    } catch (...) {
      if (!hasFailed.exchange(true)) failure = std::current_exception();
    }
  }

  // Runs the loop on this thread and on up to `threads` - 1 further ones, and returns when all have
  // ended. This thread starts only one of them, which then starts the next one, and so on. If this
  // thread started all of them, it could only begin to call `function` after that.
  void Run(size_t threads) {
    std::thread nextThread;
    if (threads > 1 && next < count) {
      try {
        nextThread = std::thread(&SharedLoop::Run, this, threads - 1);
      } catch (const std::exception&) {
        // No further thread can be started. The threads that are running make all the calls.
      }
    }
    MakeCalls();
    if (nextThread.joinable()) nextThread.join();
  }
};

// Calls `function` once for each number below `count`, on at most `threads` threads. The caller's
// thread is always one of them, even if `threads` is 0. If a call throws an exception, the loop
// ends early, and the caller gets the exception when all threads have ended.
void RunOnThreads(size_t count, size_t threads, llvm::function_ref<void(size_t)> function) {
  // Static, since hardware_concurrency may read a file.
  static const size_t cores = std::thread::hardware_concurrency();
  SharedLoop loop{.count = count, .function = function};
  loop.Run(std::min({threads, count, cores}));
  if (loop.failure) std::rethrow_exception(loop.failure);
}

}  // namespace

void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function) {
  RunOnThreads(count, /*threads=*/count, function);
}

// Calls `function(i)` once for each position `i` in `bytes`. `bytes[i]` tells how many bytes
// `function(i)` works on. Calls on more bytes are taken to last longer.
void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function) {
  // Each thread should have at least this much work, so that it is worthwhile to start it.
  constexpr uint64_t kBytesPerThread = 2 << 20;

  // Begin with the calls that take longest. If a long call came last, one thread would still work
  // on it when the other threads have nothing left to do.
  std::vector<size_t> order(bytes.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return bytes[i]; });

  // If there is less work than a thread should have, the number of threads is 0. Then the caller's
  // thread makes all calls.
  const uint64_t total = std::accumulate(bytes.begin(), bytes.end(), uint64_t{0});
  RunOnThreads(bytes.size(), total / kBytesPerThread, [&](size_t i) { function(order[i]); });
}

}  // namespace quiren
