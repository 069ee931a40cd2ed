#include "proprietary/backends/neon/DriverLibrary.h"

#include "common/DynamicLibrary.h"
#include "common/Log.h"

namespace quiren::neon {
namespace {

constexpr const char* kPath = "libqir_neon_driver_ndk.vyk.so";
constexpr const char* kFallbackPath = "libqir_neon_driver_ndk.vyk.vndk.so";

std::optional<NeonDriverLibrary> LoadPlatformLibrary() {
  for (const char* path : {kPath, kFallbackPath}) {
    if (util::DynamicLibrary::Open(path)) return NeonDriverLibrary::Load(path);
  }
  LogWarning("dlopen failed: {} and {} not found", kPath, kFallbackPath);
  return std::nullopt;
}

}  // namespace

// Loads a library and looks up its functions, each by the name in QUIREN_NEON_ENTRY_POINTS with the
// prefix "Neon". Returns std::nullopt if the library can't be loaded or a function is missing.
std::optional<NeonDriverLibrary> NeonDriverLibrary::Load(const char* path) {
  // The functions can still be called after `library` has been closed: DynamicLibrary keeps every
  // library in memory.
  const util::DynamicLibrary library(util::DynamicLibrary::Open(path));
  NeonDriverLibrary entries;
#define X(name)                                                                                    \
  entries.name = reinterpret_cast<decltype(entries.name)>(library.GetSymbol("Neon" #name, false)); \
  if (!entries.name) return std::nullopt;
  QUIREN_NEON_ENTRY_POINTS(X)
#undef X
  return entries;
}

const NeonDriverLibrary* GetNeonDriverLibrary() {
  static const std::optional<NeonDriverLibrary> library = LoadPlatformLibrary();
  return library ? &*library : nullptr;
}

}  // namespace quiren::neon
