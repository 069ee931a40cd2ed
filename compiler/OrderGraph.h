#pragma once

#include <compare>
#include <cstdint>
#include <deque>
#include <optional>
#include <unordered_map>
#include <vector>

#include "compiler/CommandSet.h"

namespace quiren {

// Tells in which order commands run, and which memory objects each command reads and writes. The
// allocator needs both to find out which objects may share memory.
//
// There is normally a sequence for each core or queue, and the commands of a sequence run in the
// order in which they were appended. Order() adds constraints between commands of different
// sequences.
//
// To answer Reaches() fast, each command keeps a set of all commands that have to run before it. A
// CommandSet takes little memory, even if there are very many commands.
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
  // before `before`. If you can't exclude that, check Reaches(after, before) first.
  void Order(Key before, Key after);

  // Returns whether `from` has to run before `to`, or both are the same command. Returns false if
  // one of them was neither appended nor given to Order().
  bool Reaches(Key from, Key to) const;

  const std::vector<Sequence>& sequences() const { return sequences_; }

  // Returns the direct successors of the command `key`: the next command of its sequence, and each
  // other command `after` for which Order(key, after) was called. They are in the order in which
  // they were added.
  std::vector<Key> Successors(Key key) const;

  // Returns where a command is in its chain: see CommandSet.h.
  ChainPosition GetChainPosition(Key key) const;

  // Returns the command `key` and all commands that have to run before it.
  const CommandSet& GetCommandsUpTo(Key key) const;

  // Returns the time of a command: how many commands have to run before it, plus 1. If a command
  // has to run before another, its time is lower.
  uint64_t GetTime(Key key) const { return GetCommandsUpTo(key).Count(); }

  // Returns a list for each chain, with GetTime() of its commands in the order of the chain. So the
  // times in a list rise.
  std::vector<std::vector<uint64_t>> GetTimesByChain() const;

 private:
  struct Node {
    Key key;
    ChainPosition position;
    CommandSet commandsUpTo;           // the command itself, and all that have to run before it
    std::vector<uint32_t> successors;  // positions in nodes_
  };

  static uint64_t MakeIndexKey(Key key) { return uint64_t{key.sequence} << 32 | key.position; }
  // Returns nullptr if there is no such command.
  const Node* FindNode(Key key) const;
  // Returns the position of the command's node in nodes_, and adds a node if there is none.
  // `predecessor` is the position of a node that has to run before the command, if one is known. A
  // new node continues the chain of `predecessor` where that is possible.
  uint32_t FindOrAddNode(Key key, std::optional<uint32_t> predecessor = std::nullopt);
  // Makes a node for a command. `previous` has to run before it, or is nullptr.
  Node MakeNode(Key key, const Node* previous);
  // Appends a new command to the chain of `previous` if `previous` is the last command there.
  // Otherwise, or if `previous` is nullptr, begins a new chain. Returns the command's position.
  ChainPosition AppendToChain(const Node* previous);
  // Adds `earlier`, and all commands that have to run before it, to Node::commandsUpTo of `later`,
  // and of all nodes that have to run after `later`. `earlier` and `later` are positions in nodes_.
  void UpdateCommandsUpTo(uint32_t earlier, uint32_t later);
  // Returns whether `node` is the same command as `earlier` or has to run after it.
  static bool IsSameOrAfter(const Node& node, const Node& earlier);

  std::vector<Sequence> sequences_;
  std::vector<Node> nodes_;
  std::unordered_map<uint64_t, uint32_t> index_;  // positions in nodes_, by MakeIndexKey()
  std::vector<uint32_t> chainLengths_;
};

}  // namespace quiren
