#include "compiler/planner/PlannerGraphInfo.h"

#include <llvm/ADT/DenseMap.h>

#include <algorithm>

namespace quiren::compiler {
namespace {

// Returns for each layer the positions of the layers that compute its operands: ascending, and
// without duplicates.
std::vector<llvm::SmallVector<uint32_t, 2>> FindProducers(
    llvm::ArrayRef<const qir::Layer*> layers) {
  llvm::DenseMap<const qir::Layer*, uint32_t> positions(layers.size());
  for (const qir::Layer* layer : layers) positions.insert({layer, positions.size()});

  std::vector<llvm::SmallVector<uint32_t, 2>> producers(layers.size());

  // Operands without a producer, such as constants and inputs of the graph, don't count.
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

// Returns the positions of the layers, level by level, so that each layer comes after its
// producers. The first level has the layers without producers. Any other layer is one level behind
// the last of its producers.
std::vector<uint32_t> OrderByLevel(llvm::ArrayRef<llvm::SmallVector<uint32_t, 2>> producers) {
  std::vector<llvm::SmallVector<uint32_t, 2>> users(producers.size());
  std::vector<size_t> missingProducers(producers.size());  // how many aren't visited yet
  std::vector<uint32_t> order;

  // Find the users of each layer. The layers without producers come first in `order`.
  for (uint32_t i = 0; i < producers.size(); ++i) {
    for (uint32_t producer : producers[i]) users[producer].push_back(i);
    missingProducers[i] = producers[i].size();
    if (missingProducers[i] == 0) order.push_back(i);
  }

  // Go through one level after the other, and append the next one meanwhile.
  size_t levelBegin = 0;
  while (levelBegin < order.size()) {
    const size_t levelEnd = order.size();
    for (size_t i = levelBegin; i < levelEnd; ++i) {
      for (uint32_t user : users[order[i]]) {
        const bool isReady = --missingProducers[user] == 0;
        if (isReady) order.push_back(user);
      }
    }
    std::sort(order.begin() + levelEnd, order.end());
    levelBegin = levelEnd;
  }
  return order;
}

}  // namespace

// Collects what the planner needs to know about the graph: its layers, which of them read from
// which others, and which targets can run each layer.
PlannerGraphInfo::PlannerGraphInfo(const qir::Graph& graph, llvm::ArrayRef<const Target*> targets) {
  layers.reserve(graph.size());
  for (const qir::Layer& layer : graph) layers.push_back(&layer);
  producers = FindProducers(layers);
  order = OrderByLevel(producers);  // each layer comes after those that it reads from

  // Ask each target which layers it can run.
  for (const Target* target : targets) {
    support_.push_back({target, target->GetSupportedOperations(graph)});
  }
  // If nothing else decides, the planner takes the first target that can run a layer. That should
  // only be the QVM, an interpreter, if no other target can, so the QVM goes to the end.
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
