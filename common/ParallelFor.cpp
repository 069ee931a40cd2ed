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

void Run(size_t count, size_t threads, llvm::function_ref<void(size_t)> function) {
  static const size_t cores = std::thread::hardware_concurrency();  // to ask reads a file
  threads = std::min({threads, count, cores});
  std::atomic<size_t> next = 0;
  std::atomic<bool> hasFailed = false;
  std::exception_ptr failure;
  // Each thread starts the next one: to start them all takes as long as much of the work.
  const auto work = [&](const auto& workOfNext, size_t thread) -> void {
    std::thread other;
    if (thread + 1 < threads && next < count) {
      try {
        other = std::thread([&, thread] { workOfNext(workOfNext, thread + 1); });
      } catch (const std::exception&) {
      }
    }
    try {
      for (size_t i; !hasFailed && (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
        function(i);
      }
    } catch (...) {
      if (!hasFailed.exchange(true)) failure = std::current_exception();
    }
    if (other.joinable()) other.join();
  };
  work(work, 0);
  if (failure) std::rethrow_exception(failure);
}

}  // namespace

void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function) {
  Run(count, count, function);
}

void ParallelFor(llvm::ArrayRef<uint64_t> bytes, llvm::function_ref<void(size_t)> function) {
  constexpr uint64_t kBytesPerThread = 2 << 20;
  std::vector<size_t> order(bytes.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(), [&](size_t i) { return bytes[i]; });
  const uint64_t all = std::accumulate(bytes.begin(), bytes.end(), uint64_t{0});
  Run(bytes.size(), all / kBytesPerThread, [&](size_t i) { function(order[i]); });
}

}  // namespace quiren
