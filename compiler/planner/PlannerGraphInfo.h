#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <vector>

#include "compiler/Target.h"
#include "qir/Graph.h"

namespace quiren::compiler {

using Candidates = llvm::SmallVector<const Target*, 6>;

// A graph as the planner works on it. A layer is its position in the graph's list; all tables here
// are indexed by it.
class PlannerGraphInfo {
 public:
  PlannerGraphInfo(const qir::Graph& graph, llvm::ArrayRef<const Target*> targets);

  size_t size() const { return layers.size(); }
  // The targets that can run the layer, in their order, but the QVM last: it is slower than any.
  Candidates GetCandidates(uint32_t layer) const;

  std::vector<const qir::Layer*> layers;
  std::vector<llvm::SmallVector<uint32_t, 2>> producers;  // of the operands, ascending, each once

  // Every layer behind its producers: level by level, each level in the order of the graph. A layer
  // stands one level behind the last of its producers. Layers that wait for each other are missing.
  std::vector<uint32_t> order;

 private:
  struct Support {
    const Target* target;
    std::vector<bool> canRun;  // each layer
  };
  std::vector<Support> support_;
};

}  // namespace quiren::compiler
