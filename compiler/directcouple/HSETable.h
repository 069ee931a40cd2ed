#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>

namespace quiren::compiler {

// Hands out the hardware semaphores (HSE) by which one execution group waits for another. A pair of
// groups has two semaphores, one for each direction.
class HSETable {
 public:
  static constexpr uint32_t kSize = 32;  // the hardware has so many semaphores

  // Keeps an id from being handed out.
  void Reserve(uint32_t id);

  // Gives semaphores to the first of `groups` with each of the others. Returns false and logs an
  // error if there aren't enough left.
  bool RegisterGroupPairs(std::span<const uint8_t> groups);
  // Gives semaphores to each EDMA group with each ZUNA group. Fails like RegisterGroupPairs.
  bool AllocateBetween(std::span<const uint8_t> edmaGroups, std::span<const uint8_t> zunaGroups);

  // Returns the id of the semaphore by which `first` wakes `second`. Returns std::nullopt and logs
  // an error if the two groups have none.
  std::optional<uint32_t> Lookup(uint8_t first, uint8_t second) const;

  bool IsTaken(uint32_t id) const { return id < kSize && taken_[id]; }

 private:
  // Chooses the semaphore by which `first` wakes `second`.
  bool AssignSemaphore(uint8_t first, uint8_t second);
  std::optional<uint32_t> TakeNextFree();

  std::bitset<kSize> taken_;
  std::map<std::pair<uint8_t, uint8_t>, uint32_t> pairs_;  // the id, by waking and waiting group
  uint32_t cursor_ = 0;                                    // all free ids are at or after this one
};

}  // namespace quiren::compiler
