#include "common/ParallelFor.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <limits>
#include <thread>
#include <vector>

namespace quiren {

void ParallelFor(size_t count, llvm::function_ref<void(size_t)> function) {
  ParallelFor(count, std::numeric_limits<uint64_t>::max(), function);
}

void ParallelFor(size_t count, uint64_t bytes, llvm::function_ref<void(size_t)> function) {
  constexpr uint64_t kBytesPerThread = 2 << 20;
  std::atomic<size_t> next = 0;
  std::atomic<bool> hasFailed = false;
  std::exception_ptr failure;
  const auto work = [&] {
    try {
      for (size_t i; !hasFailed && (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
        function(i);
      }
    } catch (...) {
      if (!hasFailed.exchange(true)) failure = std::current_exception();
    }
  };
  std::vector<std::thread> others;
  const size_t threads =
      std::min<uint64_t>({count, bytes / kBytesPerThread, std::thread::hardware_concurrency()});
  others.reserve(threads);
  try {
    while (others.size() + 1 < threads) others.emplace_back(work);
  } catch (const std::exception&) {
  }
  work();
  for (std::thread& other : others) other.join();
  if (failure) std::rethrow_exception(failure);
}

}  // namespace quiren
