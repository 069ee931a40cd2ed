#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <utility>

namespace quiren::compiler {

// Hands out the hardware semaphores (HSE) by which execution groups wait for each other: one for
// each pair of groups and direction.
class HSETable {
 public:
  static constexpr uint32_t kSize = 32;

  // Keeps an id from being handed out.
  void Reserve(uint32_t id);

  // The first group of a target with each of the others, both ways. False when no id is left.
  bool RegisterGroupPairs(std::span<const uint8_t> groups);
  // Every group of one target with every group of the other, both ways.
  bool AllocateBetween(std::span<const uint8_t> edmaGroups, std::span<const uint8_t> zunaGroups);

  // What `first` wakes `second` by. Nothing, and an ERROR line, when they have no semaphore.
  std::optional<uint32_t> Lookup(uint8_t first, uint8_t second) const;

  bool IsTaken(uint32_t id) const { return id < kSize && taken_[id]; }

 private:
  bool Register(uint8_t first, uint8_t second);
  std::optional<uint32_t> TakeNextFree();

  std::bitset<kSize> taken_;
  std::map<std::pair<uint8_t, uint8_t>, uint32_t> pairs_;
  uint32_t cursor_ = 0;
};

}  // namespace quiren::compiler
