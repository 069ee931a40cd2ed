#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "quiren/proprietary/kipu/Operation.h"
#include "quiren/proprietary/kipu/Runtime.h"

namespace quiren::kipu {

// Stands for a function of the KIPU's runtime, which lies in a library that may be missing. An
// object of this class has the function's name, and can be called with the function's arguments.
// The library is opened when it is first needed. If the function doesn't exist, a call returns
// kInvalidOperation or a null handle.
template <class Function>
class EntryPoint;

// Returns the address of a function in the runtime. Returns nullptr and writes a line to the
// standard error stream if it doesn't exist.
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
  // Lets later calls go to `function`, so that a test can observe them or make them fail. Returns
  // the function that was called before.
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

// Returns a shared pointer that owns a handle of the runtime: the handle is released together with
// the last copy of the pointer.
template <class T>
std::shared_ptr<T> Own(T* handle) {
  return handle ? std::shared_ptr<T>(handle, ReleaseHandle()) : nullptr;
}
// Returns a shared pointer that keeps a device alive. `device` is a result of clGetDeviceIDs.
// Devices have a reference count since OpenCL 1.2. In earlier versions, they exist as long as their
// platform.
std::shared_ptr<ClDevice> HoldDevice(ClDevice* device);

// GetText() and GetValue() return a piece of information about `handle`. `ask` is the function of
// the runtime that returns it, such as clGetDeviceInfo, and `item` is the code of the information.
// Both return std::nullopt on failure.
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
