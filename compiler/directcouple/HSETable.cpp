#include "compiler/directcouple/HSETable.h"

#include "common/Log.h"

namespace quiren::compiler {

void HSETable::Reserve(uint32_t id) {
  if (id >= kSize) return LogError("Invalid hseId {}, which exceeds the HSETable size.", id);
  if (taken_[id]) return LogError("HSEID {} has already been allocated.", id);
  taken_.set(id);
}

std::optional<uint32_t> HSETable::TakeNextFree() {
  while (cursor_ < kSize && taken_[cursor_]) ++cursor_;
  if (cursor_ == kSize) return std::nullopt;
  taken_.set(cursor_);
  return cursor_++;
}

// Chooses the hardware semaphore (HSE) by which the execution group `first` wakes the group
// `second`. Returns false and logs an error if none is left.
bool HSETable::AssignSemaphore(uint8_t first, uint8_t second) {
  const std::optional<uint32_t> id = TakeNextFree();
  if (!id) {
    LogError("No available HSEID");
    return false;
  }
  if (!pairs_.try_emplace({first, second}, *id).second) {
    LogWarning("groupPair ({}, {}) has already been registered.", first, second);
  }
  return true;
}

// Chooses semaphores by which the first of `groups` can wake each other group, and each other group
// can wake the first one. For instance, the groups 1, 2 and 3 get four semaphores: 1 wakes 2, 1
// wakes 3, 2 wakes 1, and 3 wakes 1.
bool HSETable::RegisterGroupPairs(std::span<const uint8_t> groups) {
  for (size_t i = 1; i < groups.size(); ++i) {
    if (!AssignSemaphore(groups[0], groups[i])) return false;
  }
  for (size_t i = 1; i < groups.size(); ++i) {
    if (!AssignSemaphore(groups[i], groups[0])) return false;
  }
  return true;
}

bool HSETable::AllocateBetween(std::span<const uint8_t> edmaGroups,
                               std::span<const uint8_t> zunaGroups) {
  for (const uint8_t edma : edmaGroups) {
    for (const uint8_t zuna : zunaGroups) {
      if (!AssignSemaphore(edma, zuna) || !AssignSemaphore(zuna, edma)) return false;
    }
  }
  return true;
}

std::optional<uint32_t> HSETable::Lookup(uint8_t first, uint8_t second) const {
  const auto found = pairs_.find({first, second});
  if (found != pairs_.end()) return found->second;
  LogError("No HSEID for groupPair ({}, {})", first, second);
  return std::nullopt;
}

}  // namespace quiren::compiler
