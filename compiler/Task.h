#pragma once

#include <concepts>
#include <coroutine>
#include <memory>
#include <utility>

#include "qir/serialization/CompiledResult.h"

namespace quiren::compiler {

struct EmissionProgress;

// What a backend answers when it is asked to compile a graph: the result, null when it failed, or a
// compilation that it has interrupted.
//
// Most backends finish at once, in a function like any other:
//
//   Task Compile(...) { return std::make_unique<dla::CompiledResult>(...); }
//
// One that lets the driver place its memory is a coroutine. It says what it needs and yields; when
// it is resumed, it goes on with what the driver has left there. It starts with the first Resume.
//
//   Task Compile(...) {
//     EmissionProgress progress;
//     progress.PublishObjects(...);
//     co_yield progress;
//     ...
//     co_return std::make_unique<dla::CompiledResult>(...);
//   }
class [[nodiscard]] Task {
 public:
  using Result = std::unique_ptr<dla::CompiledResult>;
  struct promise_type;

  template <std::convertible_to<Result> T>
  Task(T&& result) : result_(std::forward<T>(result)) {}
  Task(Task&& other) noexcept
      : coroutine_(std::exchange(other.coroutine_, nullptr)), result_(std::move(other.result_)) {}
  Task& operator=(Task&& other) noexcept {
    std::swap(coroutine_, other.coroutine_);
    std::swap(result_, other.result_);
    return *this;
  }
  ~Task() {
    if (coroutine_) coroutine_.destroy();
  }

  bool IsReady() const { return !coroutine_ || coroutine_.done(); }
  // Lets it run until it yields or ends. It must not be ready.
  void Resume() { coroutine_.resume(); }

  // What it has yielded, null before. Gone when the task is ready.
  EmissionProgress* GetProgress() const;

  // Once, when it is ready.
  Result TakeResult();

 private:
  explicit Task(std::coroutine_handle<promise_type> coroutine) : coroutine_(coroutine) {}

  std::coroutine_handle<promise_type> coroutine_;
  Result result_;
};

struct Task::promise_type {
  Task get_return_object() {
    return Task(std::coroutine_handle<promise_type>::from_promise(*this));
  }
  std::suspend_always initial_suspend() { return {}; }
  std::suspend_always final_suspend() noexcept { return {}; }
  std::suspend_always yield_value(EmissionProgress& published) {
    progress = &published;
    return {};
  }
  void return_value(Result value) {
    progress = nullptr;
    result = std::move(value);
  }
  void unhandled_exception() { throw; }  // out of Resume

  EmissionProgress* progress = nullptr;
  Result result;
};

inline EmissionProgress* Task::GetProgress() const {
  return coroutine_ ? coroutine_.promise().progress : nullptr;
}

inline Task::Result Task::TakeResult() {
  return std::move(coroutine_ ? coroutine_.promise().result : result_);
}

}  // namespace quiren::compiler
