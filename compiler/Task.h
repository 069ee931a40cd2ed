#pragma once

#include <concepts>
#include <coroutine>
#include <memory>
#include <utility>

#include "qir/serialization/CompiledResult.h"

namespace quiren::compiler {

struct EmissionProgress;

// What Target::Compile returns: either the compiled result, which is nullptr when the backend
// failed, or a compilation that the compiler has to resume.
//
// Most backends compile at once, in an ordinary function:
//
//   Task Compile(...) { return std::make_unique<dla::CompiledResult>(...); }
//
// A backend that lets the compiler place its memory objects, together with those of other backends,
// is a coroutine. It publishes what it needs and yields. When it is resumed, it finds the
// compiler's decisions in the same EmissionProgress. It doesn't start before the first Resume.
//
//   Task Compile(...) {
//     EmissionProgress progress;
//     progress.PublishIOMaps(...);
//     progress.PublishObjects(...);
//     co_yield progress;
//     progress.PublishSchedule(...);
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

  // Returns whether the compilation has ended.
  bool IsReady() const { return !coroutine_ || coroutine_.done(); }
  // Runs the coroutine until it yields or ends. This must not be called once IsReady returns true.
  void Resume() { coroutine_.resume(); }

  // Returns what the coroutine has yielded last, or nullptr before it first yields and once the
  // compilation has ended.
  EmissionProgress* GetProgress() const;

  // Returns the result. May be called once, when the compilation has ended.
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
  void unhandled_exception() { throw; }  // Resume passes it on to its caller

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
