#include "proprietary/backends/gpu/VexlLibManager.h"

#include <llvm/ADT/ScopeExit.h>

#include "common/Log.h"

namespace quiren::gpu {

// Releases the handle that all loaded programs of the command-list library share.
static void ReleaseHandle(const VexlLibManager& library, VexlHandle* handle) {
  std::lock_guard lock(VexlLibManager::GetMutex());
  if (library.Vexl_ReleaseHandle(handle) != 0) LogWarning("Releasing Vexl program is failed.");
}

// Creates the handle that all loaded programs of the command-list library share. Returns nullptr if
// the library gives none.
static std::shared_ptr<VexlHandle> CreateHandle(const VexlLibManager& library) {
  std::lock_guard lock(VexlLibManager::GetMutex());
  VexlHandle* handle = nullptr;
  if (library.Vexl_CreateHandle(&handle) != 0) LogWarning("Creating Vexl handle is failed.");
  if (!handle) return nullptr;
  // The last owner of the handle releases it. `library` still exists then, since it is never
  // deleted.
  return {handle, [&library](VexlHandle* released) { ReleaseHandle(library, released); }};
}

// Loads the command-list library, which records and replays commands of the GPU. If that succeeds,
// also creates the handle that all loaded programs share.
VexlLibManager::VexlLibManager()
    : library_(OpenEither("libvexl_ndk.vyk.vndk.so", "libvexl_ndk.vyk.so")) {
  if (library_) handle_ = CreateHandle(*this);
}

const VexlLibManager* VexlLibManager::GetInstance() {
  // Never delete the manager, since networks can still need it while the process ends. Reset only
  // its `handle_` then, so that the handle is released as soon as no loaded program shares it.
  static VexlLibManager& manager = *new VexlLibManager;
  static const auto release = llvm::make_scope_exit([] {
    std::shared_ptr<VexlHandle> handle;  // released after the mutex, which ReleaseHandle locks, too
    std::lock_guard lock(GetMutex());    // other threads may still use the manager
    handle.swap(manager.handle_);
  });
  return manager.library_ ? &manager : nullptr;
}

std::mutex& VexlLibManager::GetMutex() {
  static std::mutex mutex;
  return mutex;
}

}  // namespace quiren::gpu
