#pragma once

#include <memory>
#include <string>

namespace quiren::util {

// Owns a library that was loaded at run time, or nothing. What was looked up in it stays callable
// after the holder has gone.
class DynamicLibrary {
 public:
  struct Close {
    void operator()(void* handle) const;
  };
  using Handle = std::unique_ptr<void, Close>;

  // Null, and no word in the log, when the library can't be loaded.
  static Handle Open(const std::string& path);

  DynamicLibrary() = default;
  explicit DynamicLibrary(Handle handle) : handle_(std::move(handle)) {}
  // Logs why a library can't be loaded.
  explicit DynamicLibrary(const std::string& path);

  explicit operator bool() const { return handle_ != nullptr; }
  void Reset(Handle handle = nullptr) { handle_ = std::move(handle); }

  // Null when there is no such symbol; one that is required leaves a line in the log.
  void* GetSymbol(const char* name, bool required) const;
  void* GetRequiredSymbol(const char* name) const { return GetSymbol(name, true); }

 private:
  Handle handle_;
};

}  // namespace quiren::util
