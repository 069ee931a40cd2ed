#pragma once

#include <vector>

#include "compiler/planner/PlannerGraphInfo.h"
#include "qir/passes/ExecutionHints.h"

namespace quiren::compiler {

// Layers that one target runs in one go.
struct Partition {
  const Target* target;

  // 0 if the partition reads nothing from others, else higher than the order of each partition that
  // it reads from. Partitions of the same order don't depend on each other.
  int32_t order;
};

struct Partitioning {
  std::vector<Partition> partitions;  // by ascending order, so they can run one after the other
  std::vector<uint32_t> partitionOf;  // for each layer of the graph, its position in `partitions`
};

// Groups the layers into partitions. `assignment` has the target of each layer.
//
// Walks through the graph level by level (see PlannerGraphInfo::order). Each layer joins a
// partition of its target, or begins a new partition if it can't join one. For instance, a layer
// can't join a partition if two partitions would then depend on each other. This method gives few
// partitions, though not always the fewest. If there are hints, all layers of a partition, except
// OutputLayers, have the same hint group.
Partitioning BuildPartitions(const PlannerGraphInfo& graph,
                             llvm::ArrayRef<const Target*> assignment,
                             const qir::ExecutionHintMap& hints);

}  // namespace quiren::compiler
