#include "proprietary/backends/kipu/platform/Runtime.h"

#include <dlfcn.h>

#include <cstdio>
#include <mutex>

#include "common/DynamicLibrary.h"

namespace quiren::kipu {

void* FindEntryPoint(const char* name) {
  static std::mutex mutex;
  static util::DynamicLibrary library;

  const std::lock_guard lock(mutex);
  if (!library) library.Reset(util::DynamicLibrary::Open("libkipu_runtime_pub.vyk.so"));
  if (!library) std::fprintf(stderr, "kipu_runtime_api error: dlopen failed! %s\n", dlerror());
  // If the library is missing, the line above is enough. Only for clGetPlatformIDs, which is always
  // called first, the log has always had the line below, too.
  if (!library && name != std::string_view("clGetPlatformIDs")) return nullptr;
  void* function = library.GetSymbol(name, false);
  if (!function) {
    std::fprintf(stderr, "kipu_runtime_api error: unable to open function %s\n", name);
  }
  return function;
}

// Whether the device has a reference count: whether its platform implements OpenCL 1.2 or later.
static bool HasReferenceCount(ClDevice* device) {
  const auto platform = GetValue<ClPlatform*>(clGetDeviceInfo, device, kDevicePlatform);
  if (!platform || !*platform) return false;
  const std::string version = GetText(clGetPlatformInfo, *platform, kPlatformVersion).value_or("");
  unsigned major = 0, minor = 0;
  return std::sscanf(version.c_str(), "OpenCL %u.%u", &major, &minor) == 2 &&
         std::pair(major, minor) > std::pair(1u, 1u);
}

std::shared_ptr<ClDevice> HoldDevice(ClDevice* device) {
  // Without a reference count, the result refers to the device, but doesn't release it.
  if (!device || !HasReferenceCount(device)) return {std::shared_ptr<ClDevice>(), device};
  clRetainDevice(device);
  return {device, [](ClDevice* held) { clReleaseDevice(held); }};
}

}  // namespace quiren::kipu
