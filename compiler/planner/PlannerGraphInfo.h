#pragma once

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/SmallVector.h>

#include <cstdint>
#include <vector>

#include "compiler/Target.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// The targets that can run a layer.
using Candidates = llvm::SmallVector<const Target*, 6>;

// What the planner knows about a graph. It names a layer by its position in the graph's list, which
// is also the layer's index in `layers` and `producers`.
class PlannerGraphInfo {
 public:
  PlannerGraphInfo(const qir::Graph& graph, llvm::ArrayRef<const Target*> targets);

  size_t size() const { return layers.size(); }
  // Returns the targets that can run the layer, in the order in which the constructor got them, but
  // the QVM, an interpreter, last.
  Candidates GetCandidates(uint32_t layer) const;

  std::vector<const qir::Layer*> layers;

  // For each layer, the layers that compute its operands: ascending, without duplicates.
  std::vector<llvm::SmallVector<uint32_t, 2>> producers;

  // The layers level by level, so that each comes after its producers. A layer's level is one
  // higher than the highest level of its producers. Within a level, layers are in the order of the
  // graph. Layers that depend on each other in a circle are missing, and so are all layers that
  // depend on these.
  std::vector<uint32_t> order;

 private:
  struct Support {
    const Target* target;
    std::vector<bool> canRun;  // for each layer
  };
  std::vector<Support> support_;
};

}  // namespace quiren::compiler
