#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <vector>

namespace quiren {

// All commands of an OrderGraph are divided into chains: lists in which each command has to run
// after the one before. Mostly, a chain has all commands of one OrderGraph::Sequence.
struct ChainPosition {
  uint32_t chain;
  uint32_t rank;  // 1 for the chain's first command
};

// A set of commands of an OrderGraph. If a command is in the set, so are all commands before it in
// its chain. So the set only needs one number for each chain, however many commands there are.
class CommandSet {
 public:
  // Returns how many commands of a chain are in the set.
  uint32_t CountInChain(uint32_t chain) const {
    return chain < counts_.size() ? counts_[chain] : 0;
  }
  // Returns how many commands are in the set.
  uint64_t Count() const { return std::accumulate(counts_.begin(), counts_.end(), uint64_t{0}); }
  bool Contains(ChainPosition command) const { return command.rank <= CountInChain(command.chain); }

  // Adds a command, and all commands before it in its chain.
  void AddUpTo(ChainPosition command) {
    if (counts_.size() <= command.chain) counts_.resize(command.chain + 1);
    counts_[command.chain] = std::max(counts_[command.chain], command.rank);
  }

  // Removes a command, and all commands after it in its chain.
  void RemoveFrom(ChainPosition command) {
    if (Contains(command)) counts_[command.chain] = command.rank - 1;
  }

  // Removes all commands that aren't in `other`.
  void IntersectWith(const CommandSet& other) {
    if (counts_.size() > other.counts_.size()) counts_.resize(other.counts_.size());
    for (size_t chain = 0; chain < counts_.size(); ++chain) {
      counts_[chain] = std::min(counts_[chain], other.counts_[chain]);
    }
  }

  // Finds the commands of this set that aren't in `other`. Returns only the last one of each chain:
  // AddUpTo() also adds those before it.
  std::vector<ChainPosition> FindMissingIn(const CommandSet& other) const {
    std::vector<ChainPosition> missing;
    for (uint32_t chain = 0; chain < counts_.size(); ++chain) {
      const uint32_t count = counts_[chain];
      if (count > other.CountInChain(chain)) missing.push_back({.chain = chain, .rank = count});
    }
    return missing;
  }

 private:
  std::vector<uint32_t> counts_;  // by chain; chains that are missing at the end count as 0
};

}  // namespace quiren
