#include "common/UtilsLibrary.h"

#include <dlfcn.h>
#include <fmt/format.h>

#include <atomic>

#include "common/Platform.h"

namespace quiren {
namespace {

// Priorities of Android's log.
constexpr int kDebug = 3;
constexpr int kError = 6;

// The handle of each library, or nullptr if it isn't open.
std::atomic<void*> utilsLibrary = nullptr;
std::atomic<void*> hmpLibrary = nullptr;
std::atomic<void*> xrpLibrary = nullptr;
std::atomic<void*> kolvexLibrary = nullptr;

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

// Looks the function `name` up in the library, which is opened if it isn't open yet.
void* FindSymbol(std::atomic<void*>& library, const char* libraryName, const char* name) {
  void* handle = library;
  return FindSymbol(handle ? handle : Open(library, libraryName, kError), name);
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
  return FindSymbol(hmpLibrary, "libvelnorahmp.vyk.so", name);
}

void* LoadXrpSymbol(const char* name) {
  return FindSymbol(xrpLibrary, "libvelnoraxrp_v2.vyk.so", name);
}

void* LoadKolvexSymbol(const char* name) {
  return FindSymbol(kolvexLibrary, "libvelnorakolvex_v2.vyk.so", name);
}

}  // namespace quiren
