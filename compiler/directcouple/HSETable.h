#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>

namespace quiren::compiler {

// Hands out the hardware semaphores (HSE) by which one execution group waits for another. Two
// groups that may have to wait for each other get two semaphores, one for each direction.
class HSETable {
 public:
  static constexpr uint32_t kSize = 32;  // the hardware has so many semaphores

  // Keeps the semaphore `id`, which must still be free, from being handed out.
  void Reserve(uint32_t id);

  // Chooses semaphores by which the first of `groups` can wake each other group, and each other
  // group can wake the first one. For instance, the groups 1, 2 and 3 get four semaphores: 1 wakes
  // 2, 1 wakes 3, 2 wakes 1, and 3 wakes 1. Returns false and logs an error if there aren't enough
  // semaphores left.
  bool RegisterGroupPairs(std::span<const uint8_t> groups);
  // Gives two semaphores, one for each direction, to each pair of an EDMA group and a ZUNA group.
  // Returns false and logs an error if there aren't enough semaphores left.
  bool AllocateBetween(std::span<const uint8_t> edmaGroups, std::span<const uint8_t> zunaGroups);

  // Returns the id of the semaphore by which the group `first` wakes the group `second`. Returns
  // std::nullopt and logs an error if there is none.
  std::optional<uint32_t> Lookup(uint8_t first, uint8_t second) const;

  bool IsTaken(uint32_t id) const { return id < kSize && taken_[id]; }

 private:
  // Chooses the semaphore by which the group `first` wakes the group `second`.
  bool AssignSemaphore(uint8_t first, uint8_t second);
  std::optional<uint32_t> TakeNextFree();

  std::bitset<kSize> taken_;
  std::map<std::pair<uint8_t, uint8_t>, uint32_t> pairs_;  // the id, by waking and waiting group
  uint32_t cursor_ = 0;                                    // all free ids are at or after this one
};

}  // namespace quiren::compiler
