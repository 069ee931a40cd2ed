#pragma once

#include <cstdint>
#include <vector>

#include "common/TargetId.h"

namespace quiren::compiler {

// A target that can convert tensors between other targets. If a compilation may use several such
// targets, the one with the highest priority normally converts.
struct TargetPriority {
  TargetId::Kind kind;
  int32_t priority;
};

// Adds a target to the list of targets that can convert tensors. When the library is loaded, it
// calls this for each such target that it can use on this machine. The QVM, the interpreter that
// every machine has, is in the list from the beginning, with priority 0.
void RegisterTargetPriority(TargetId::Kind kind, int32_t priority);

// Returns the targets that can convert tensors, by ascending priority.
const std::vector<TargetPriority>& GetTargetPriorities();

}  // namespace quiren::compiler
