#include "common/UtilsLibrary.h"

#include <dlfcn.h>
#include <fmt/format.h>

#include <atomic>

#include "host/platform/android.h"

namespace quiren {
namespace {

constexpr int kDebug = 3;
constexpr int kError = 6;

std::atomic<void*> utilsLibrary = nullptr;
std::atomic<void*> hmpLibrary = nullptr;
std::atomic<void*> xrpLibrary = nullptr;

void Log(int priority, const std::string& text) {
  __android_log_write(priority, "VELNORALIB", text.c_str());
}

void* Open(std::atomic<void*>& library, const char* name, int failurePriority) {
  void* handle = dlopen(name, RTLD_LAZY);
  library = handle;
  if (handle) {
    Log(kDebug, fmt::format("Velnora : open library {}\n", name));
  } else if (const char* error = dlerror()) {
    Log(failurePriority, fmt::format("unable to open library {}, with error {}\n", name, error));
  }
  return handle;
}

void* FindSymbol(void* handle, const char* name) {
  if (!handle) return nullptr;
  void* symbol = dlsym(handle, name);
  if (!symbol) {
    if (const char* error = dlerror()) {
      Log(kError, fmt::format("unable to open function {}, with error {}\n", name, error));
    }
  }
  return symbol;
}

}  // namespace

void* OpenUtilsLibrary(const char* name) { return Open(utilsLibrary, name, kDebug); }

void* GetUtilsLibrary() {
  if (void* handle = utilsLibrary) return handle;
  if (void* handle = OpenUtilsLibrary("libvelnorautils_v2.vyk.so")) return handle;
  return OpenUtilsLibrary("libvelnorautils.vyk.so");
}

void* GetUtilsLibrarySymbol(const char* name) { return FindSymbol(GetUtilsLibrary(), name); }

void* LoadHmpSymbol(const char* name) {
  void* handle = hmpLibrary;
  return FindSymbol(handle ? handle : Open(hmpLibrary, "libvelnorahmp.vyk.so", kError), name);
}

void* LoadXrpSymbol(const char* name) {
  void* handle = xrpLibrary;
  return FindSymbol(handle ? handle : Open(xrpLibrary, "libvelnoraxrp_v2.vyk.so", kError), name);
}

}  // namespace quiren
