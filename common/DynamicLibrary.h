#pragma once

#include <memory>
#include <string>

namespace quiren::util {

// A library that was loaded at run time with dlopen, or none. Functions that were looked up in it
// can still be called after this object is destroyed.
class DynamicLibrary {
 public:
  struct Close {
    void operator()(void* handle) const;
  };
  using Handle = std::unique_ptr<void, Close>;

  // Loads a library. Returns nullptr if that fails, and logs nothing.
  static Handle Open(const std::string& path);

  DynamicLibrary() = default;
  explicit DynamicLibrary(Handle handle) : handle_(std::move(handle)) {}
  // Loads the library, or logs why it can't be loaded. Check with `operator bool`.
  explicit DynamicLibrary(const std::string& path);

  explicit operator bool() const { return handle_ != nullptr; }
  void Reset(Handle handle = nullptr) { handle_ = std::move(handle); }

  // Returns the address of a function or variable of the library. If the library has none of this
  // name, or isn't loaded, returns nullptr, and logs an error if `required` is true.
  void* GetSymbol(const char* name, bool required) const;
  void* GetRequiredSymbol(const char* name) const { return GetSymbol(name, /*required=*/true); }

 private:
  Handle handle_;
};

}  // namespace quiren::util
