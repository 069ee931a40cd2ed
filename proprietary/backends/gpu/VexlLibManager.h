#pragma once

#include <memory>
#include <mutex>

#include "proprietary/backends/gpu/EntryPoint.h"
#include "quiren/proprietary/gpu/Vexl.h"

namespace quiren::gpu {

// The command-list library, opened on first use. Its members are named as its entry points are.
class VexlLibManager {
 public:
  // Null when the library is missing, then for good.
  static const VexlLibManager* GetInstance();

  // The library does one thing at a time: whoever records, loads, runs or releases holds this from
  // the first call that belongs together to the last.
  static std::mutex& GetMutex();

  // What all programs of the process are loaded into; null when it couldn't be made. It is released
  // when the process ends, or later: an application may free its networks last of all.
  VexlHandle* GetHandle() const { return handle_.get(); }
  const std::shared_ptr<VexlHandle>& ShareHandle() const { return handle_; }

 private:
  VexlLibManager();
  util::DynamicLibrary library_;

 public:
#define X(result, name, ...) \
  const EntryPoint<result(__VA_ARGS__), /*missing=*/3> name{library_, #name};
  QUIREN_VEXL_ENTRY_POINTS(X)
  QUIREN_VEXL_HOST_ENTRY_POINTS(X)
#undef X

 private:
  std::shared_ptr<VexlHandle> handle_;
};

}  // namespace quiren::gpu
