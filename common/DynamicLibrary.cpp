#include "common/DynamicLibrary.h"

#include <dlfcn.h>

#include "common/Log.h"

namespace quiren::util {

void DynamicLibrary::Close::operator()(void* handle) const { dlclose(handle); }

DynamicLibrary::Handle DynamicLibrary::Open(const std::string& path) {
  // RTLD_NODELETE keeps the library in memory after dlclose, for the functions found in it.
  return Handle(dlopen(path.c_str(), RTLD_LAZY | RTLD_NODELETE));
}

DynamicLibrary::DynamicLibrary(const std::string& path) : handle_(Open(path)) {
  if (!handle_) LogError("{}", dlerror());
}

// Returns the address of the function or variable `name` in the library, or nullptr if the library
// has none or isn't loaded. Logs an error only if the symbol is `required`.
void* DynamicLibrary::GetSymbol(const char* name, bool required) const {
  // Given a null handle, dlsym may search the whole program.
  if (!handle_) {
    if (required) LogError("no library to look up {} in", name);
    return nullptr;
  }
  // A symbol may have the address 0, so only dlerror tells whether it was found.
  dlerror();  // forget earlier errors
  void* symbol = dlsym(handle_.get(), name);
  const char* error = dlerror();
  if (!error) return symbol;
  if (required) LogError("{}", error);
  return nullptr;
}

}  // namespace quiren::util
