#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <span>
#include <unordered_map>
#include <vector>

namespace quiren {

// Tells which steps of a compiled piece run before which others, and which memory objects each step
// uses.
//
// There is a sequence for each core or queue, and the steps of a sequence run in the order in which
// they were appended. Order() adds constraints between steps of different sequences.
//
// To answer Reaches() fast, all steps are divided into chains. A chain is a list of steps in which
// each runs after the one before, mostly a whole sequence. Each step keeps, for every chain, how
// many of the chain's steps run before it. There are about as many chains as sequences, however
// long these are, so this takes little memory.
class OrderGraph {
 public:
  // Names a step.
  struct Key {
    uint32_t position;  // in its sequence
    uint32_t sequence;
    auto operator<=>(const Key&) const = default;
  };
  struct Step {
    Key key;
    std::vector<uint64_t> inputs;   // ids of the objects that the step reads
    std::vector<uint64_t> outputs;  // ids of the objects that the step writes
  };
  using Sequence = std::deque<Step>;

  // Appends an empty sequence and returns its index.
  uint32_t AddSequence();

  // Appends a step to a sequence. The returned reference stays valid when more steps are appended.
  // Throws std::out_of_range for a sequence that doesn't exist.
  Step& AppendInSequence(uint32_t sequence = 0);

  // Demands that `before` runs before `after`. Ends the process if `after` already has to run
  // before `before`: where that is possible, ask Reaches(after, before) first.
  void Order(Key before, Key after);

  // Whether `from` has to run before `to`, or both are the same step. False if one of them doesn't
  // exist.
  bool Reaches(Key from, Key to) const;

  const std::vector<Sequence>& sequences() const { return sequences_; }

  // Returns the next step of the sequence, and the steps that Order() has put after `key`, in the
  // order in which they were added.
  std::vector<Key> Successors(Key key) const;

  // A step's position in its chain.
  struct Place {
    uint32_t chain;
    uint32_t rank;  // 1 for the chain's first step
  };
  uint32_t ChainCount() const { return static_cast<uint32_t>(chainLengths_.size()); }
  Place PlaceOf(Key key) const;

  // Returns for each chain how many of its steps run before `key`. In its own chain, `key` counts,
  // too. The list may be shorter than ChainCount(): no step of the missing chains runs before
  // `key`.
  std::span<const uint32_t> ReachedFrom(Key key) const;

 private:
  struct Node {
    Key key;
    Place place;
    std::vector<uint32_t> reachedFrom;  // see ReachedFrom()
    std::vector<uint32_t> successors;   // positions in nodes_
  };

  static uint64_t MakeIndexKey(Key key) { return uint64_t{key.sequence} << 32 | key.position; }
  const Node* FindNode(Key key) const;
  uint32_t FindOrAddNode(Key key, const uint32_t* predecessor);
  static bool IsSameOrAfter(const Node& node, const Node& earlier);

  std::vector<Sequence> sequences_;
  std::vector<Node> nodes_;
  std::unordered_map<uint64_t, uint32_t> index_;  // positions in nodes_, by MakeIndexKey()
  std::vector<uint32_t> chainLengths_;
};

}  // namespace quiren
