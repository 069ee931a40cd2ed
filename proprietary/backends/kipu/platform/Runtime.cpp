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
  // Without the library one line is enough. The first question that anybody asks has always had
  // two.
  if (!library && name != std::string_view("clGetPlatformIDs")) return nullptr;
  void* function = library.GetSymbol(name, false);
  if (!function) {
    std::fprintf(stderr, "kipu_runtime_api error: unable to open function %s\n", name);
  }
  return function;
}

static bool IsCounted(ClDevice* device) {
  const auto platform = GetValue<ClPlatform*>(clGetDeviceInfo, device, kDevicePlatform);
  if (!platform || !*platform) return false;
  const std::string version = GetText(clGetPlatformInfo, *platform, kPlatformVersion).value_or("");
  unsigned major = 0, minor = 0;
  return std::sscanf(version.c_str(), "OpenCL %u.%u", &major, &minor) == 2 &&
         std::pair(major, minor) > std::pair(1u, 1u);
}

std::shared_ptr<ClDevice> HoldDevice(ClDevice* device) {
  if (!device || !IsCounted(device)) return {std::shared_ptr<ClDevice>(), device};
  clRetainDevice(device);
  return {device, [](ClDevice* held) { clReleaseDevice(held); }};
}

}  // namespace quiren::kipu
