#pragma once

#include <memory>
#include <mutex>

#include "proprietary/backends/gpu/EntryPoint.h"
#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::gpu {

// The command-list library. Each function of the library is a member of the same name; Vexl.h
// describes them.
class VexlLibManager {
 public:
  // Returns nullptr if the library can't be loaded. Only the first call tries to load it.
  static const VexlLibManager* GetInstance();

  // The library can't be used by two threads at once. Lock this mutex for a whole recording, and
  // for the calls that load, run or release a program.
  static std::mutex& GetMutex();

  // Return the handle into which all programs of this process are loaded, or nullptr if the library
  // couldn't create it. While the process ends, this object gives up its share of the handle. Both
  // functions return nullptr from then on. Each loaded program has a share of its own, so an
  // application can still free its networks after that.
  VexlHandle* GetHandle() const { return handle_.get(); }
  const std::shared_ptr<VexlHandle>& ShareHandle() const { return handle_; }

 private:
  VexlLibManager();
  util::DynamicLibrary library_;

 public:
  // If the library lacks a function, calls of it return nullptr or 3, an error code.
#define X(result, name, ...) \
  const EntryPoint<result(__VA_ARGS__), /*missing=*/3> name{library_, #name};
  QUIREN_VEXL_ENTRY_POINTS(X)
  QUIREN_VEXL_HOST_ENTRY_POINTS(X)
#undef X

 private:
  std::shared_ptr<VexlHandle> handle_;
};

}  // namespace quiren::gpu
