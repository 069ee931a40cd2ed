/*
 * Opens a platform library on first use and looks up functions in it, logging what is missing.
 */
#include "api/PlatformLibrary.h"

#include <dlfcn.h>

#include "common/Log.h"

namespace quiren {

void* PlatformLibrary::Open() {
  // After a failure the handle stays null, so the next call tries again.
  if (!handle_) handle_ = dlopen(name_, RTLD_LAZY);
  if (!handle_) LogError("error: unable to open library {}", name_);
  return handle_;
}

void* PlatformLibrary::FindSymbol(const char* symbol) {
  void* const library = Open();
  void* const address = library ? dlsym(library, symbol) : nullptr;
  if (!address) LogError("error: unable to open function {}", symbol);
  return address;
}

}  // namespace quiren
