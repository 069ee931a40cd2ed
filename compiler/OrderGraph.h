#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <span>
#include <unordered_map>
#include <vector>

namespace quiren {

// Which steps of a compiled piece run before which others, and what objects each of them touches.
//
// Steps are appended to sequences, one for each core or queue, and run in that order; Order() adds
// constraints between sequences. Questions about reachability are answered from a table that is
// kept closed under every change: a step knows, for each chain of ordered steps, how many of that
// chain's steps run no later than itself. There are about as many chains as sequences, so the table
// stays small however long the sequences grow.
class OrderGraph {
 public:
  struct Key {
    uint32_t position;
    uint32_t sequence;
    auto operator<=>(const Key&) const = default;
  };
  struct Step {
    Key key;
    std::vector<uint64_t> inputs;  // ids of the objects it reads and writes
    std::vector<uint64_t> outputs;
  };
  using Sequence = std::deque<Step>;

  // Appends an empty sequence and returns its index.
  uint32_t AddSequence();

  // Appends a step, ordered after the last one of its sequence. The reference stays valid. Throws
  // std::out_of_range for a sequence that doesn't exist.
  Step& AppendInSequence(uint32_t sequence = 0);

  // Requires `before` to run before `after`. A constraint that closes a cycle ends the process:
  // where constraints come from outside, ask Reaches(after, before) first.
  void Order(Key before, Key after);

  // Whether `from` runs before `to` or is `to`; false for a step that the graph doesn't know.
  bool Reaches(Key from, Key to) const;

  const std::vector<Sequence>& sequences() const { return sequences_; }

  // The steps that were ordered directly after this one, in the order of the calls.
  std::vector<Key> Successors(Key key) const;

  // The `rank`-th step, counted from 1, of a chain in which every step is ordered after the one
  // before.
  struct Place {
    uint32_t chain;
    uint32_t rank;
  };
  uint32_t ChainCount() const { return static_cast<uint32_t>(chainLengths_.size()); }
  Place PlaceOf(Key key) const;

  // For each chain, how many of its steps reach `key`; chains beyond the end have none.
  std::span<const uint32_t> ReachedFrom(Key key) const;

 private:
  struct Node {
    Key key;
    Place place;
    std::vector<uint32_t> reachedFrom;
    std::vector<uint32_t> successors;
  };

  static uint64_t Pack(Key key) { return uint64_t{key.sequence} << 32 | key.position; }
  const Node* Find(Key key) const;
  uint32_t FindOrAdd(Key key, const uint32_t* predecessor);
  static bool IsAfter(const Node& node, const Node& earlier);  // or the same

  std::vector<Sequence> sequences_;
  std::vector<Node> nodes_;
  std::unordered_map<uint64_t, uint32_t> index_;
  std::vector<uint32_t> chainLengths_;
};

}  // namespace quiren
