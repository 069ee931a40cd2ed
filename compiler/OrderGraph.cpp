#include "compiler/OrderGraph.h"

#include <algorithm>

#include "common/Log.h"

namespace quiren {
namespace {

// Returns the chains for which `newCounts` has a higher count than `oldCounts`, each with the new
// count as its rank. Both lists have a count for each chain; chains that are missing at the end
// count as 0.
std::vector<OrderGraph::ChainPosition> FindHigherCounts(std::span<const uint32_t> newCounts,
                                                        std::span<const uint32_t> oldCounts) {
  std::vector<OrderGraph::ChainPosition> higher;
  for (uint32_t chain = 0; chain < newCounts.size(); ++chain) {
    const uint32_t oldCount = chain < oldCounts.size() ? oldCounts[chain] : 0;
    if (newCounts[chain] > oldCount) higher.push_back({chain, newCounts[chain]});
  }
  return higher;
}

}  // namespace

uint32_t OrderGraph::AddSequence() {
  sequences_.emplace_back();
  return static_cast<uint32_t>(sequences_.size() - 1);
}

OrderGraph::Command& OrderGraph::AppendInSequence(uint32_t sequence) {
  Sequence& commands = sequences_.at(sequence);
  const Key key{static_cast<uint32_t>(commands.size()), sequence};
  if (commands.empty()) {
    FindOrAddNode(key, /*predecessor=*/nullptr);
  } else {
    Order(commands.back().key, key);
  }
  return commands.emplace_back(Command{key, {}, {}});
}

// Demands that the command `before` runs before the command `after`.
//
// All commands are divided into chains, in which each command runs after the one before. A node's
// `commandsUpTo` tells for each chain how many of the chain's commands run no later than the node.
// A new constraint can raise these counts for `after`, and for all commands that come after it.
void OrderGraph::Order(Key before, Key after) {
  const uint32_t earlier = FindOrAddNode(before, /*predecessor=*/nullptr);  // position in nodes_
  if (before == after) return;
  const uint32_t later = FindOrAddNode(after, &earlier);
  const bool closesCycle = IsSameOrAfter(nodes_[earlier], nodes_[later]);
  if (closesCycle) LogFatal("Order() lead to cycle.");

  // Record the constraint itself.
  std::vector<uint32_t>& successors = nodes_[earlier].successors;
  if (std::find(successors.begin(), successors.end(), later) == successors.end()) {
    successors.push_back(later);
  }

  // All commands up to `earlier` now run before `later`. Find the chains of which `later` has to
  // count more commands than until now.
  const std::vector<uint32_t>& newCounts = nodes_[earlier].commandsUpTo;
  const std::vector<ChainPosition> higherCounts =
      FindHigherCounts(newCounts, nodes_[later].commandsUpTo);

  // Raise these counts for `later` and all nodes that come after it. A node that already came after
  // `earlier` has the right counts, and so have its successors.
  std::vector<uint32_t> pending = {later};
  while (!pending.empty()) {
    Node& node = nodes_[pending.back()];
    pending.pop_back();
    if (IsSameOrAfter(node, nodes_[earlier])) continue;
    if (node.commandsUpTo.size() < newCounts.size()) node.commandsUpTo.resize(newCounts.size());
    for (const auto& [chain, count] : higherCounts) {
      node.commandsUpTo[chain] = std::max(node.commandsUpTo[chain], count);
    }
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

OrderGraph::ChainPosition OrderGraph::GetChainPosition(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].position;
}

std::span<const uint32_t> OrderGraph::CountCommandsUpTo(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].commandsUpTo;
}

const OrderGraph::Node* OrderGraph::FindNode(Key key) const {
  const auto it = index_.find(MakeIndexKey(key));
  return it == index_.end() ? nullptr : &nodes_[it->second];
}

// Returns the position of the command's node in nodes_, and adds a node if there is none. Commands
// are divided into chains, in which each runs after the one before. `predecessor`, a position in
// nodes_, is known to run before the command, so the command can continue its chain.
uint32_t OrderGraph::FindOrAddNode(Key key, const uint32_t* predecessor) {
  const auto [it, isNew] =
      index_.try_emplace(MakeIndexKey(key), static_cast<uint32_t>(nodes_.size()));
  if (!isNew) return it->second;

  // Continue the chain of the predecessor if it is the last command there. Otherwise begin a chain.
  Node node{key, {}, {}, {}};
  const Node* previous = predecessor ? &nodes_[*predecessor] : nullptr;
  const bool continuesChain =
      previous && previous->position.rank == chainLengths_[previous->position.chain];
  if (continuesChain) {
    node.position = {.chain = previous->position.chain, .rank = previous->position.rank + 1};
    // `commandsUpTo` has a count for each chain: how many of its commands run no later than this
    // one. All that the predecessor counts also run before this command.
    node.commandsUpTo = previous->commandsUpTo;
    ++chainLengths_[node.position.chain];
  } else {
    node.position = {.chain = ChainCount(), .rank = 1};
    chainLengths_.push_back(1);
  }

  // The command itself counts, too.
  const auto [chain, rank] = node.position;
  if (node.commandsUpTo.size() <= chain) node.commandsUpTo.resize(chain + 1);
  node.commandsUpTo[chain] = rank;
  nodes_.push_back(std::move(node));
  return it->second;
}

bool OrderGraph::IsSameOrAfter(const Node& node, const Node& earlier) {
  const auto [chain, rank] = earlier.position;
  return chain < node.commandsUpTo.size() && rank <= node.commandsUpTo[chain];
}

}  // namespace quiren
