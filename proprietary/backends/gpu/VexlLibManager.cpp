#include "proprietary/backends/gpu/VexlLibManager.h"

#include "common/Log.h"

namespace quiren::gpu {

VexlLibManager::VexlLibManager()
    : library_(OpenEither("libvexl_ndk.vyk.vndk.so", "libvexl_ndk.vyk.so")) {
  if (!library_) return;
  std::lock_guard lock(GetMutex());
  if (Vexl_CreateHandle(&handle_) != 0) LogWarning("Creating Vexl handle is failed.");
}

VexlLibManager::~VexlLibManager() {
  if (!handle_) return;
  std::lock_guard lock(GetMutex());
  if (Vexl_ReleaseHandle(handle_) != 0) LogWarning("Releasing Vexl program is failed.");
}

const VexlLibManager* VexlLibManager::GetInstance() {
  static const VexlLibManager manager;
  return manager.library_ ? &manager : nullptr;
}

std::mutex& VexlLibManager::GetMutex() {
  static std::mutex mutex;
  return mutex;
}

}  // namespace quiren::gpu
