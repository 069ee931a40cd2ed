#include "compiler/OrderGraph.h"

#include <algorithm>

#include "common/Log.h"

namespace quiren {

uint32_t OrderGraph::AddSequence() {
  sequences_.emplace_back();
  return static_cast<uint32_t>(sequences_.size() - 1);
}

OrderGraph::Command& OrderGraph::AppendInSequence(uint32_t sequence) {
  Sequence& commands = sequences_.at(sequence);
  const Key key{static_cast<uint32_t>(commands.size()), sequence};
  if (commands.empty()) {
    FindOrAddNode(key);
  } else {
    Order(commands.back().key, key);
  }
  return commands.emplace_back(Command{key, {}, {}});
}

// Demands that the command `before` runs before the command `after`. Ends the process if `after`
// already has to run before `before`.
void OrderGraph::Order(Key before, Key after) {
  // Find the node of each command, or add one. A node has a set `commandsUpTo`: its own command,
  // and all commands that have to run before it. If the node of `after` is new, its set begins as a
  // copy of the set of `before`.
  const uint32_t earlier = FindOrAddNode(before);
  if (before == after) return;
  const uint32_t later = FindOrAddNode(after, /*predecessor=*/earlier);

  const bool closesCycle = IsSameOrAfter(nodes_[earlier], nodes_[later]);
  if (closesCycle) LogFatal("Order() lead to cycle.");

  std::vector<uint32_t>& successors = nodes_[earlier].successors;
  const bool isKnown = std::find(successors.begin(), successors.end(), later) != successors.end();
  if (!isKnown) successors.push_back(later);

  // `commandsUpTo` of `later` must contain the command of `earlier`. If it doesn't yet, update
  // `commandsUpTo` of `later`, and of all nodes that have to run after `later`.
  const bool isUpToDate = IsSameOrAfter(nodes_[later], nodes_[earlier]);
  if (!isUpToDate) UpdateCommandsUpTo(earlier, later);
}

// Each node has a set, `commandsUpTo`: its own command, and all commands that have to run before
// it. Order() calls this function when `earlier` has to run before `later`. Adds the set of
// `earlier` to the set of `later`, and to the sets of all nodes that have to run after `later`.
void OrderGraph::UpdateCommandsUpTo(uint32_t earlier, uint32_t later) {
  // Find the commands of `earlierSet` that `laterSet` lacks. E.g. if `earlierSet` has commands 1 to
  // 5 of a chain, and `laterSet` has 1 to 3, then 4 and 5 are missing. `lastMissing` only has
  // command 5, since AddUpTo also adds the commands before it.
  const CommandSet& earlierSet = nodes_[earlier].commandsUpTo;
  const CommandSet& laterSet = nodes_[later].commandsUpTo;
  const std::vector<ChainPosition> lastMissing = earlierSet.FindMissingIn(laterSet);

  // Add the commands that `laterSet` lacks to `commandsUpTo` of `later`, and of all nodes that have
  // to run after `later`. These nodes already have the other commands of `earlierSet`, since their
  // `commandsUpTo` includes `laterSet`.
  std::vector<uint32_t> pending = {later};
  while (!pending.empty()) {
    Node& node = nodes_[pending.back()];
    pending.pop_back();
    // If `node.commandsUpTo` contains `earlier`, it also contains all commands that have to run
    // before `earlier`. So skip `node`. The successors of `node` are up to date as well, or already
    // in `pending`.
    const bool isUpToDate = IsSameOrAfter(node, nodes_[earlier]);
    if (isUpToDate) continue;

    for (ChainPosition last : lastMissing) node.commandsUpTo.AddUpTo(last);
    pending.insert(pending.end(), node.successors.begin(), node.successors.end());
  }
}

bool OrderGraph::Reaches(Key from, Key to) const {
  const Node* fromNode = FindNode(from);
  const Node* toNode = FindNode(to);
  return fromNode && toNode && IsSameOrAfter(*toNode, *fromNode);
}

std::vector<OrderGraph::Key> OrderGraph::Successors(Key key) const {
  std::vector<Key> keys;
  if (const Node* node = FindNode(key)) {
    for (uint32_t successor : node->successors) keys.push_back(nodes_[successor].key);
  }
  return keys;
}

ChainPosition OrderGraph::GetChainPosition(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].position;
}

const CommandSet& OrderGraph::GetCommandsUpTo(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].commandsUpTo;
}

std::vector<std::vector<uint64_t>> OrderGraph::GetTimesByChain() const {
  std::vector<std::vector<uint64_t>> times(chainLengths_.size());
  // The nodes of a chain were added in the chain's order.
  for (const Node& node : nodes_) {
    times[node.position.chain].push_back(node.commandsUpTo.Count());
  }
  return times;
}

const OrderGraph::Node* OrderGraph::FindNode(Key key) const {
  const auto it = index_.find(MakeIndexKey(key));
  return it == index_.end() ? nullptr : &nodes_[it->second];
}

// Returns the position of the command's node in nodes_, and adds a node if there is none.
// `predecessor` only matters for a new node. It is the position of a node that has to run before
// the command, or std::nullopt.
uint32_t OrderGraph::FindOrAddNode(Key key, std::optional<uint32_t> predecessor) {
  const auto newPosition = static_cast<uint32_t>(nodes_.size());
  const auto [it, isNew] = index_.try_emplace(MakeIndexKey(key), newPosition);
  if (isNew) {
    const Node* previous = predecessor ? &nodes_[*predecessor] : nullptr;
    nodes_.push_back(MakeNode(key, previous));
  }
  return it->second;
}

// Makes a node for a command. `previous` is a node that has to run before it, or nullptr.
OrderGraph::Node OrderGraph::MakeNode(Key key, const Node* previous) {
  const ChainPosition position = AppendToChain(previous);
  Node node{.key = key, .position = position, .commandsUpTo = {}, .successors = {}};
  if (previous) node.commandsUpTo = previous->commandsUpTo;
  node.commandsUpTo.AddUpTo(position);
  return node;
}

// Appends a new command to the chain of `previous`, or begins a new chain. In a chain, each command
// has to run after the one before it. Returns the command's chain, and its rank there.
ChainPosition OrderGraph::AppendToChain(const Node* previous) {
  // If `previous` is the last command of its chain, append the new command there. Ranks count from
  // 1, so the rank of the last command equals the length of the chain.
  if (previous) {
    const auto [chain, rank] = previous->position;
    const bool isLast = rank == chainLengths_[chain];
    if (isLast) return {.chain = chain, .rank = ++chainLengths_[chain]};
  }
  // Otherwise begin a chain.
  chainLengths_.push_back(1);
  return {.chain = static_cast<uint32_t>(chainLengths_.size() - 1), .rank = 1};
}

bool OrderGraph::IsSameOrAfter(const Node& node, const Node& earlier) {
  return node.commandsUpTo.Contains(earlier.position);
}

}  // namespace quiren
