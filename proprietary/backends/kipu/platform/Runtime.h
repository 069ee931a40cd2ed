#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "quiren/proprietary/kipu/Operation.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::kipu {

// A function of the KIPU's runtime, under its own name. The library is opened by the first call of
// any of them. What it lacks answers kInvalidOperation, or null.
template <class Function>
class EntryPoint;

// Null, and a line on the standard error stream, when there is none.
void* FindEntryPoint(const char* name);

template <class Result, class... Args>
class EntryPoint<Result(Args...)> {
 public:
  explicit constexpr EntryPoint(const char* name) : name_(name) {}

  Result operator()(Args... args) const {
    if (Function* function = Find()) return function(args...);
    if constexpr (std::is_same_v<Result, Status>) return kInvalidOperation;
    return Result();
  }

  using Function = Result(Args...);
  // For tests that look at calls, or want one to fail. Answers what has been called until now.
  Function* Redirect(Function* function) const {
    Find();
    return function_.exchange(function);
  }

 private:
  Function* Find() const {
    Function* function = function_.load(std::memory_order_acquire);
    if (!function) {
      function = reinterpret_cast<Function*>(FindEntryPoint(name_));
      function_.store(function, std::memory_order_release);
    }
    return function;
  }

  const char* const name_;
  mutable std::atomic<Function*> function_ = nullptr;
};

#define CALLED(result, name, ...) inline constinit EntryPoint<result(__VA_ARGS__)> name(#name);
#include "quiren/proprietary/kipu/RuntimeEntryPoints.def"

struct ReleaseHandle {
  void operator()(ClContext* handle) const { clReleaseContext(handle); }
  void operator()(ClQueue* handle) const { clReleaseCommandQueue(handle); }
  void operator()(ClBuffer* handle) const { clReleaseMemObject(handle); }
  void operator()(ClBatch* handle) const { clReleaseBatchVYK(handle); }
  void operator()(ClBatchGroup* handle) const { clReleaseBatchGroupVYK(handle); }
  void operator()(ClBatchEvent* handle) const { clReleaseBatchEventVYK(handle); }
};

// Takes over a handle that the caller has to release.
template <class T>
std::shared_ptr<T> Own(T* handle) {
  return handle ? std::shared_ptr<T>(handle, ReleaseHandle()) : nullptr;
}
// One of a list, which belongs to its platform. Only since OpenCL 1.2 devices are counted.
std::shared_ptr<ClDevice> HoldDevice(ClDevice* device);

// What `ask` (such as clGetDeviceInfo) knows, without the NUL at its end.
template <class T, class... Args>
std::optional<std::string> GetText(const EntryPoint<Status(T*, Args...)>& ask, T* handle,
                                   uint32_t item) {
  size_t size = 0;
  if (ask(handle, item, 0, nullptr, &size) != kSuccess) return std::nullopt;
  std::string text(size, '\0');
  if (ask(handle, item, size, text.data(), nullptr) != kSuccess) return std::nullopt;
  if (text.ends_with('\0')) text.pop_back();
  return text;
}
template <class Value, class T, class... Args>
std::optional<Value> GetValue(const EntryPoint<Status(T*, Args...)>& ask, T* handle,
                              uint32_t item) {
  Value value{};
  if (ask(handle, item, sizeof(value), &value, nullptr) != kSuccess) return std::nullopt;
  return value;
}

}  // namespace quiren::kipu
