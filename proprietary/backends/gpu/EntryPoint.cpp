/*
 * Tries two names for a dynamic library in order and keeps the first that opens.
 */
#include "proprietary/backends/gpu/EntryPoint.h"

#include "common/Log.h"

namespace quiren::gpu {

util::DynamicLibrary OpenEither(const char* first, const char* second) {
  for (const char* name : {first, second}) {
    if (auto handle = util::DynamicLibrary::Open(name)) {
      return util::DynamicLibrary(std::move(handle));
    }
  }
  LogWarning("dlopen failed: {} and {} not found", first, second);
  // ArmnnLibManager::GetInstance tests for this empty library and then returns nullptr.
  return {};
}

}  // namespace quiren::gpu
