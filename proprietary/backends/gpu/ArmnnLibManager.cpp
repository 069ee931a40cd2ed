#include "proprietary/backends/gpu/ArmnnLibManager.h"

namespace quiren::gpu {

ArmnnLibManager::ArmnnLibManager()
    : library_(OpenEither("libarmnn_ndk.vyk.vndk.so", "libarmnn_ndk.vyk.so")) {}

const ArmnnLibManager* ArmnnLibManager::GetInstance() {
  static const ArmnnLibManager manager;
  return manager.library_ ? &manager : nullptr;
}

}  // namespace quiren::gpu
