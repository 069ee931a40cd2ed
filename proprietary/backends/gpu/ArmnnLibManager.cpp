#include "proprietary/backends/gpu/ArmnnLibManager.h"

namespace quiren::gpu {

ArmnnLibManager::ArmnnLibManager()
    : library_(OpenEither("libarmnn_ndk.vyk.vndk.so", "libarmnn_ndk.vyk.so")) {}

const ArmnnLibManager* ArmnnLibManager::GetInstance() {
  // Never destroyed, since other threads may still compile while the process ends.
  static const ArmnnLibManager& manager = *new ArmnnLibManager;
  return manager.library_ ? &manager : nullptr;
}

}  // namespace quiren::gpu
