#pragma once

#include "common/TargetId.h"

namespace quiren::zuna {

// Newer than ZUNA 1.5 by what the device has; a device with both generations counts by the target.
// Searches the device configuration: ask once a compile.
bool IsNewerThanZuna15(compiler::TargetId::Kind target);

}  // namespace quiren::zuna
