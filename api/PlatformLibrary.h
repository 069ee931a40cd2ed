#pragma once

#include <atomic>

namespace quiren {

// A library of the platform that a machine may lack. It is opened when a function of it is first
// needed. An error is logged if the library or the function is missing.
class PlatformLibrary {
 public:
  explicit constexpr PlatformLibrary(const char* name) : name_(name) {}

  // Returns the function of this name, or nullptr if the library lacks it or can't be opened now.
  // Store the function's address, since each call searches the library again.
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
