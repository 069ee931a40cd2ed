/*
 * Combines the compile target with the generations that HwConfig reports, so the same target can
 * give different answers on different devices.
 */
#include "proprietary/backends/zuna/v1/Generations.h"

#include "common/HwConfig.h"

namespace quiren::zuna {

bool IsNewerThanZuna15(compiler::TargetId::Kind target) {
  if (!HwConfig::HasZuna17() && !HwConfig::HasZuna20() && !HwConfig::HasZuna21() &&
      !HwConfig::HasZuna30()) {
    return false;
  }
  // The target matters only if the device also has ZUNA 1.5. ZUNA_1_5 gives false there, but true
  // on a device with just ZUNA 1.7.
  return target != compiler::TargetId::ZUNA_1_5 || !HwConfig::HasZuna15();
}

// The flags for two generations accept either one on the device. For ZUNA_2_1 on a device with
// just ZUNA 2.0, isZuna20Or21 is true and isZuna21 is false.
V1_X::Generation V1_X::GetGeneration(compiler::TargetId::Kind target) {
  using compiler::TargetId;
  const bool has17 = HwConfig::HasZuna17(), has20 = HwConfig::HasZuna20();
  const bool has21 = HwConfig::HasZuna21();
  return {
      .target = target,
      .isZuna15Or17 = (target == TargetId::ZUNA_1_5 || target == TargetId::ZUNA_1_7) &&
                      (has17 || HwConfig::HasZuna15()),
      .isZuna17 =
          target == TargetId::ZUNA_1_7 && (has17 || has20 || has21 || HwConfig::HasZuna30()),
      .isZuna20Or21 =
          (target == TargetId::ZUNA_2_0 || target == TargetId::ZUNA_2_1) && (has20 || has21),
      .isZuna21 = target == TargetId::ZUNA_2_1 && has21,
  };
}

}  // namespace quiren::zuna
