#include "compiler/TargetPriority.h"

#include <algorithm>

namespace quiren::compiler {
namespace {

std::vector<TargetPriority>& GetMutablePriorities() {
  // Never destroyed, since other threads may still compile while the process ends.
  static auto& priorities = *new std::vector<TargetPriority>{{TargetId::QVM, 0}};
  return priorities;
}

}  // namespace

void RegisterTargetPriority(TargetId::Kind kind, int32_t priority) {
  std::vector<TargetPriority>& priorities = GetMutablePriorities();
  const auto firstHigher = std::upper_bound(
      priorities.begin(), priorities.end(), priority,
      [](int32_t value, const TargetPriority& other) { return value < other.priority; });
  priorities.insert(firstHigher, {kind, priority});
}

const std::vector<TargetPriority>& GetTargetPriorities() { return GetMutablePriorities(); }

}  // namespace quiren::compiler
