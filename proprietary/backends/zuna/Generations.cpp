/*
 * Checks the device for newer generations first, so without one the target doesn't matter.
 */
#include "proprietary/backends/zuna/Generations.h"

#include "common/HwConfig.h"

namespace quiren::zuna {

bool IsNewerThanZuna15(compiler::TargetId::Kind target) {
  if (!HwConfig::HasZuna17() && !HwConfig::HasZuna20() && !HwConfig::HasZuna21() &&
      !HwConfig::HasZuna30()) {
    return false;
  }
  // For target ZUNA_1_5, a device with 1.5 and 2.0 gives false, one with only 2.0 true.
  return target != compiler::TargetId::ZUNA_1_5 || !HwConfig::HasZuna15();
}

}  // namespace quiren::zuna
