#include "proprietary/backends/kipu/platform/Runtime.h"

#include <dlfcn.h>

#include <cstdio>
#include <mutex>

#include "common/DynamicLibrary.h"

namespace quiren::kipu {

static void PrintMissingFunction(const char* name) {
  std::fprintf(stderr, "kipu_runtime_api error: unable to open function %s\n", name);
}

// Reports that the library of the KIPU's runtime can't be opened. `function` is the function that
// is needed from it.
static void PrintMissingLibrary(std::string_view function) {
  std::fprintf(stderr, "kipu_runtime_api error: dlopen failed! %s\n", dlerror());
  // Only for clGetPlatformIDs, also report that the function is missing.
  if (function == "clGetPlatformIDs") PrintMissingFunction("clGetPlatformIDs");
}

// Returns the address of a function in the library of the KIPU's runtime. Opens the library unless
// it is open already. Returns nullptr and writes a line to the standard error stream if the library
// or the function is missing.
void* FindEntryPoint(const char* name) {
  static std::mutex mutex;
  // Never destroyed, since other threads may still call this function while the process ends.
  static util::DynamicLibrary& library = *new util::DynamicLibrary;

  const std::lock_guard lock(mutex);
  if (!library) library.Reset(util::DynamicLibrary::Open("libkipu_runtime_pub.vyk.so"));
  if (!library) {
    PrintMissingLibrary(name);
    return nullptr;
  }

  void* function = library.GetSymbol(name, /*required=*/false);
  if (!function) PrintMissingFunction(name);
  return function;
}

// Returns whether the runtime counts references to the device. That is so if the device's platform
// implements OpenCL 1.2 or later.
static bool HasReferenceCount(ClDevice* device) {
  const auto platform = GetValue<ClPlatform*>(clGetDeviceInfo, device, kDevicePlatform);
  if (!platform || !*platform) return false;
  const std::string version = GetText(clGetPlatformInfo, *platform, kPlatformVersion).value_or("");
  unsigned major = 0, minor = 0;
  return std::sscanf(version.c_str(), "OpenCL %u.%u", &major, &minor) == 2 &&
         std::pair(major, minor) > std::pair(1u, 1u);
}

std::shared_ptr<ClDevice> HoldDevice(ClDevice* device) {
  // If the runtime doesn't count references to the device, return a pointer that never releases it.
  if (!device || !HasReferenceCount(device)) return {std::shared_ptr<ClDevice>(), device};
  clRetainDevice(device);
  return {device, [](ClDevice* held) { clReleaseDevice(held); }};
}

}  // namespace quiren::kipu
