#pragma once

#include <cstdint>
#include <vector>

#include "common/TargetId.h"

namespace quiren::compiler {

// How well a target suits to run the conversions between other targets.
struct TargetPriority {
  TargetId::Kind kind;
  int32_t priority;
};

// Called while the library is loaded, for each target that can do it and is there. The QVM always
// is.
void RegisterTargetPriority(TargetId::Kind kind, int32_t priority);

// By ascending priority.
const std::vector<TargetPriority>& GetTargetPriorities();

}  // namespace quiren::compiler
