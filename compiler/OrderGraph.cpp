#include "compiler/OrderGraph.h"

#include <algorithm>

#include "common/Log.h"

namespace quiren {

uint32_t OrderGraph::AddSequence() {
  sequences_.emplace_back();
  return static_cast<uint32_t>(sequences_.size() - 1);
}

OrderGraph::Step& OrderGraph::AppendInSequence(uint32_t sequence) {
  Sequence& steps = sequences_.at(sequence);
  const Key key{static_cast<uint32_t>(steps.size()), sequence};
  if (steps.empty()) {
    FindOrAddNode(key, nullptr);
  } else {
    Order(steps.back().key, key);
  }
  return steps.emplace_back(Step{key, {}, {}});
}

void OrderGraph::Order(Key before, Key after) {
  const uint32_t from = FindOrAddNode(before, nullptr);
  if (before == after) return;
  const uint32_t to = FindOrAddNode(after, &from);
  if (IsSameOrAfter(nodes_[from], nodes_[to])) LogFatal("Order() lead to cycle.");

  std::vector<uint32_t>& successors = nodes_[from].successors;
  if (std::find(successors.begin(), successors.end(), to) == successors.end()) {
    successors.push_back(to);
  }

  // All steps before `from` now run before `to` as well. List those that didn't before. Often they
  // are in a single chain, so the loop below has little to do for each step.
  std::vector<Place> newPredecessors;  // each stands for all steps of its chain up to that one
  const std::vector<uint32_t>& beforeFrom = nodes_[from].reachedFrom;
  const std::vector<uint32_t>& beforeTo = nodes_[to].reachedFrom;
  for (uint32_t chain = 0; chain < beforeFrom.size(); ++chain) {
    if (beforeFrom[chain] > (chain < beforeTo.size() ? beforeTo[chain] : 0)) {
      newPredecessors.push_back({chain, beforeFrom[chain]});
    }
  }

  // Update `to` and everything that comes after it. A step that already came after `from` needs no
  // change, and neither do its successors.
  std::vector<uint32_t> pending = {to};
  while (!pending.empty()) {
    Node& node = nodes_[pending.back()];
    pending.pop_back();
    if (IsSameOrAfter(node, nodes_[from])) continue;
    if (node.reachedFrom.size() < beforeFrom.size()) node.reachedFrom.resize(beforeFrom.size());
    for (const auto& [chain, rank] : newPredecessors) {
      node.reachedFrom[chain] = std::max(node.reachedFrom[chain], rank);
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

OrderGraph::Place OrderGraph::PlaceOf(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].place;
}

std::span<const uint32_t> OrderGraph::ReachedFrom(Key key) const {
  return nodes_[index_.at(MakeIndexKey(key))].reachedFrom;
}

const OrderGraph::Node* OrderGraph::FindNode(Key key) const {
  const auto it = index_.find(MakeIndexKey(key));
  return it == index_.end() ? nullptr : &nodes_[it->second];
}

// Returns the position of the step's node in nodes_, and adds a node if there is none. If
// `predecessor` is the last step of its chain, the new step continues that chain. Otherwise it
// begins another.
uint32_t OrderGraph::FindOrAddNode(Key key, const uint32_t* predecessor) {
  const auto [it, isNew] =
      index_.try_emplace(MakeIndexKey(key), static_cast<uint32_t>(nodes_.size()));
  if (!isNew) return it->second;

  Node node{key, {.chain = ChainCount(), .rank = 1}, {}, {}};
  if (predecessor) {
    const Place& last = nodes_[*predecessor].place;
    if (last.rank == chainLengths_[last.chain]) {
      node.place = {last.chain, last.rank + 1};
      node.reachedFrom = nodes_[*predecessor].reachedFrom;
    }
  }

  if (node.place.chain == ChainCount()) chainLengths_.push_back(0);  // a new chain
  chainLengths_[node.place.chain] = node.place.rank;

  // A step counts itself among those that run before it.
  if (node.reachedFrom.size() <= node.place.chain) node.reachedFrom.resize(node.place.chain + 1);
  node.reachedFrom[node.place.chain] = node.place.rank;
  nodes_.push_back(std::move(node));
  return it->second;
}

bool OrderGraph::IsSameOrAfter(const Node& node, const Node& earlier) {
  return earlier.place.chain < node.reachedFrom.size() &&
         earlier.place.rank <= node.reachedFrom[earlier.place.chain];
}

}  // namespace quiren
