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
    FindOrAdd(key, nullptr);
  } else {
    Order(steps.back().key, key);
  }
  return steps.emplace_back(Step{key, {}, {}});
}

void OrderGraph::Order(Key before, Key after) {
  const uint32_t from = FindOrAdd(before, nullptr);
  if (before == after) return;
  const uint32_t to = FindOrAdd(after, &from);
  if (IsAfter(nodes_[from], nodes_[to])) LogFatal("Order() lead to cycle.");

  std::vector<uint32_t>& successors = nodes_[from].successors;
  if (std::find(successors.begin(), successors.end(), to) == successors.end()) {
    successors.push_back(to);
  }
  // What reaches `from` now reaches `to` and all that `to` reaches; a step that knows already has
  // told its successors. They know what `to` knows, so that only the rest is news: one place, where
  // many steps that stand alone are ordered before one sequence.
  std::vector<Place> news;
  const std::vector<uint32_t>&reached = nodes_[from].reachedFrom, &known = nodes_[to].reachedFrom;
  for (uint32_t chain = 0; chain < reached.size(); ++chain) {
    if (reached[chain] > (chain < known.size() ? known[chain] : 0)) {
      news.push_back({chain, reached[chain]});
    }
  }
  std::vector<uint32_t> pending = {to};
  while (!pending.empty()) {
    Node& node = nodes_[pending.back()];
    pending.pop_back();
    if (IsAfter(node, nodes_[from])) continue;
    if (node.reachedFrom.size() < reached.size()) node.reachedFrom.resize(reached.size());
    for (const auto& [chain, rank] : news) {
      node.reachedFrom[chain] = std::max(node.reachedFrom[chain], rank);
    }
    pending.insert(pending.end(), node.successors.begin(), node.successors.end());
  }
}

bool OrderGraph::Reaches(Key from, Key to) const {
  const Node* a = Find(from);
  const Node* b = Find(to);
  return a && b && IsAfter(*b, *a);
}

std::vector<OrderGraph::Key> OrderGraph::Successors(Key key) const {
  std::vector<Key> keys;
  if (const Node* node = Find(key)) {
    for (uint32_t successor : node->successors) keys.push_back(nodes_[successor].key);
  }
  return keys;
}

OrderGraph::Place OrderGraph::PlaceOf(Key key) const { return nodes_[index_.at(Pack(key))].place; }

std::span<const uint32_t> OrderGraph::ReachedFrom(Key key) const {
  return nodes_[index_.at(Pack(key))].reachedFrom;
}

const OrderGraph::Node* OrderGraph::Find(Key key) const {
  const auto it = index_.find(Pack(key));
  return it == index_.end() ? nullptr : &nodes_[it->second];
}

// The node of a step. A new one continues the chain of its predecessor where that is the chain's
// last.
uint32_t OrderGraph::FindOrAdd(Key key, const uint32_t* predecessor) {
  const auto [it, isNew] = index_.try_emplace(Pack(key), static_cast<uint32_t>(nodes_.size()));
  if (!isNew) return it->second;

  Node node{key, {ChainCount(), 1}, {}, {}};
  if (predecessor) {
    const Place& last = nodes_[*predecessor].place;
    if (last.rank == chainLengths_[last.chain]) {
      node.place = {last.chain, last.rank + 1};
      node.reachedFrom = nodes_[*predecessor].reachedFrom;
    }
  }
  if (node.place.chain == ChainCount()) chainLengths_.push_back(0);
  chainLengths_[node.place.chain] = node.place.rank;
  if (node.reachedFrom.size() <= node.place.chain) node.reachedFrom.resize(node.place.chain + 1);
  node.reachedFrom[node.place.chain] = node.place.rank;
  nodes_.push_back(std::move(node));
  return it->second;
}

bool OrderGraph::IsAfter(const Node& node, const Node& earlier) {
  return earlier.place.chain < node.reachedFrom.size() &&
         earlier.place.rank <= node.reachedFrom[earlier.place.chain];
}

}  // namespace quiren
