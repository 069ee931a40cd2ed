#pragma once

#include "common/TargetId.h"

namespace quiren::zuna {

// Which generation a target stands for also depends on what the device has. Both functions search
// the device configuration: ask once a compile.

// Newer than ZUNA 1.5 by what the device has; a device with both generations counts by the target.
bool IsNewerThanZuna15(compiler::TargetId::Kind target);

namespace V1_X {

// What commands are made for.
struct Generation {
  compiler::TargetId::Kind target = compiler::TargetId::UnknownTarget;
  bool isZuna15Or17 = false;  // the target is one, and the device has one
  bool isZuna17 = false;      // the target is, and the device has it or a newer one
  bool isZuna20Or21 = false;  // the target is one, and the device has one
  bool isZuna21 = false;      // the target is, and the device has it

  bool operator==(const Generation&) const = default;
};
Generation GetGeneration(compiler::TargetId::Kind target);

}  // namespace V1_X
}  // namespace quiren::zuna
