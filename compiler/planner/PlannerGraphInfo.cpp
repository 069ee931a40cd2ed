#include "compiler/planner/PlannerGraphInfo.h"

#include <llvm/ADT/DenseMap.h>

#include <algorithm>

namespace quiren::compiler {
namespace {

// See PlannerGraphInfo::producers.
std::vector<llvm::SmallVector<uint32_t, 2>> FindProducers(
    llvm::ArrayRef<const qir::Layer*> layers) {
  llvm::DenseMap<const qir::Layer*, uint32_t> positions(layers.size());
  for (const qir::Layer* layer : layers) positions.insert({layer, positions.size()});

  std::vector<llvm::SmallVector<uint32_t, 2>> producers(layers.size());
  for (uint32_t i = 0; i < layers.size(); ++i) {
    for (const qir::InputLink& input : layers[i]->GetInputs()) {
      if (!input.Get() || !input.Get()->IsOpResult()) continue;
      const auto producer = positions.find(input.Get()->GetProducer());
      if (producer != positions.end()) producers[i].push_back(producer->second);
    }
    std::ranges::sort(producers[i]);
    producers[i].erase(std::unique(producers[i].begin(), producers[i].end()), producers[i].end());
  }
  return producers;
}

// See PlannerGraphInfo::order.
std::vector<uint32_t> OrderByLevel(llvm::ArrayRef<llvm::SmallVector<uint32_t, 2>> producers) {
  std::vector<llvm::SmallVector<uint32_t, 2>> users(producers.size());
  std::vector<size_t> missingProducers(producers.size());  // how many aren't in `order` yet
  std::vector<uint32_t> order;

  // The first level: layers without producers.
  for (uint32_t i = 0; i < producers.size(); ++i) {
    for (uint32_t producer : producers[i]) users[producer].push_back(i);
    missingProducers[i] = producers[i].size();
    if (missingProducers[i] == 0) order.push_back(i);
  }

  // Each round goes through one level, from `i` to `levelEnd`, and appends the next one.
  for (size_t i = 0; i < order.size();) {
    const size_t levelEnd = order.size();
    for (; i < levelEnd; ++i) {
      for (uint32_t user : users[order[i]]) {
        if (--missingProducers[user] == 0) order.push_back(user);
      }
    }
    std::sort(order.begin() + levelEnd, order.end());
  }
  return order;
}

}  // namespace

PlannerGraphInfo::PlannerGraphInfo(const qir::Graph& graph, llvm::ArrayRef<const Target*> targets) {
  layers.reserve(graph.size());
  for (const qir::Layer& layer : graph) layers.push_back(&layer);
  producers = FindProducers(layers);
  order = OrderByLevel(producers);

  for (const Target* target : targets) {
    support_.push_back({target, target->GetSupportedOperations(graph)});
  }
  std::ranges::stable_partition(
      support_, [](const Support& support) { return support.target->GetKind() != TargetId::QVM; });
}

Candidates PlannerGraphInfo::GetCandidates(uint32_t layer) const {
  Candidates candidates;
  for (const Support& support : support_) {
    if (support.canRun[layer]) candidates.push_back(support.target);
  }
  return candidates;
}

}  // namespace quiren::compiler
