#include "proprietary/backends/gpu/VexlLibManager.h"

#include <llvm/ADT/ScopeExit.h>

#include "common/Log.h"

namespace quiren::gpu {

// Loads the command-list library, which records and replays commands of the GPU, and creates the
// handle that all of its programs share.
VexlLibManager::VexlLibManager()
    : library_(OpenEither("libvexl_ndk.vyk.vndk.so", "libvexl_ndk.vyk.so")) {
  if (!library_) return;
  std::lock_guard lock(GetMutex());
  VexlHandle* handle = nullptr;
  if (Vexl_CreateHandle(&handle) != 0) LogWarning("Creating Vexl handle is failed.");
  if (!handle) return;
  // This function runs when the last owner gives up the handle. Vexl_ReleaseHandle is a member of
  // this object, which is never deleted, so the function can use `this` at any time.
  handle_ = {handle, [this](VexlHandle* released) {
               std::lock_guard lock(GetMutex());
               if (Vexl_ReleaseHandle(released) != 0) {
                 LogWarning("Releasing Vexl program is failed.");
               }
             }};
}

const VexlLibManager* VexlLibManager::GetInstance() {
  // The manager is never deleted, since networks can still need it while the process ends. At that
  // time, it only gives up its share of the handle.
  static VexlLibManager& manager = *new VexlLibManager;
  static const auto release = llvm::make_scope_exit([] { manager.handle_.reset(); });
  return manager.library_ ? &manager : nullptr;
}

std::mutex& VexlLibManager::GetMutex() {
  static std::mutex mutex;
  return mutex;
}

}  // namespace quiren::gpu
