#pragma once

#include <atomic>

namespace quiren {

// A library of the platform that we can do without, opened when a function of it is first needed.
// What is missing leaves a line in the log.
class PlatformLibrary {
 public:
  explicit constexpr PlatformLibrary(const char* name) : name_(name) {}

  // Null when there is no such function. Keep the answer: each call looks again.
  template <typename Function>
  Function* Find(const char* function) {
    return reinterpret_cast<Function*>(FindSymbol(function));
  }

 private:
  void* Open();
  void* FindSymbol(const char* symbol);

  const char* name_;
  std::atomic<void*> handle_ = nullptr;  // never closed
};

}  // namespace quiren
