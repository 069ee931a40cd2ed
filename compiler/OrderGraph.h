#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <span>
#include <unordered_map>
#include <vector>

namespace quiren {

// Tells in which order the commands of a compiled piece run, and which memory objects each command
// reads and writes. The allocator needs both to find out which objects may share memory.
//
// There is a sequence for each core or queue, and the commands of a sequence run in the order in
// which they were appended. Order() adds constraints between commands of different sequences.
//
// To answer Reaches() fast, all commands are divided into chains. A chain is a list of commands in
// which each runs after the one before, mostly a whole sequence. Each command keeps, for every
// chain, how many of the chain's commands run no later than itself. There are usually as many
// chains as sequences, however long these are, so this takes little memory.
class OrderGraph {
 public:
  // Names a command.
  struct Key {
    uint32_t position;  // in its sequence
    uint32_t sequence;
    auto operator<=>(const Key&) const = default;
  };
  // A command, or several that an accelerator runs together.
  struct Command {
    Key key;
    std::vector<uint64_t> inputs;   // ids of the objects that the command reads
    std::vector<uint64_t> outputs;  // ids of the objects that the command writes
  };
  using Sequence = std::deque<Command>;

  // Appends an empty sequence and returns its index.
  uint32_t AddSequence();

  // Appends a command to a sequence, without inputs and outputs yet. The returned reference stays
  // valid when more commands are appended. Throws std::out_of_range for a sequence that doesn't
  // exist.
  Command& AppendInSequence(uint32_t sequence = 0);

  // Demands that `before` runs before `after`. Ends the process if `after` already has to run
  // before `before`: where that is possible, ask Reaches(after, before) first.
  void Order(Key before, Key after);

  // Returns whether `from` has to run before `to`, or both are the same command. Returns false if
  // one of them doesn't exist.
  bool Reaches(Key from, Key to) const;

  const std::vector<Sequence>& sequences() const { return sequences_; }

  // Returns the command that follows `key` in its sequence, and those that Order() has put after
  // `key`, in the order in which these constraints were added.
  std::vector<Key> Successors(Key key) const;

  // A command's position in its chain.
  struct ChainPosition {
    uint32_t chain;
    uint32_t rank;  // 1 for the chain's first command
  };
  uint32_t ChainCount() const { return static_cast<uint32_t>(chainLengths_.size()); }
  ChainPosition GetChainPosition(Key key) const;

  // Returns for each chain how many of its commands run no later than the command `key`, which
  // itself counts in its own chain. The list may be shorter than ChainCount(): then no command of
  // the missing chains runs before `key`.
  std::span<const uint32_t> CountCommandsUpTo(Key key) const;

 private:
  struct Node {
    Key key;
    ChainPosition position;
    std::vector<uint32_t> commandsUpTo;  // by chain, see CountCommandsUpTo()
    std::vector<uint32_t> successors;    // positions in nodes_
  };

  static uint64_t MakeIndexKey(Key key) { return uint64_t{key.sequence} << 32 | key.position; }
  // Returns nullptr if there is no such command.
  const Node* FindNode(Key key) const;
  // Returns the position of the command's node in nodes_, and adds a node if there is none. A new
  // node continues the chain of `predecessor`, a position in nodes_, if that is the chain's last
  // command. Otherwise, and if `predecessor` is nullptr, it begins a chain.
  uint32_t FindOrAddNode(Key key, const uint32_t* predecessor);
  // Returns whether `node` is the same command as `earlier` or has to run after it.
  static bool IsSameOrAfter(const Node& node, const Node& earlier);

  std::vector<Sequence> sequences_;
  std::vector<Node> nodes_;
  std::unordered_map<uint64_t, uint32_t> index_;  // positions in nodes_, by MakeIndexKey()
  std::vector<uint32_t> chainLengths_;
};

}  // namespace quiren
