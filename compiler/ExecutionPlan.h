#pragma once

#include <cstdint>
#include <ostream>
#include <vector>

#include "common/TargetId.h"

namespace quiren::qir {
class Graph;
}

namespace quiren::compiler {

// Layers that one target runs in one go.
struct ExecutionStep {
  int32_t stepId;        // steps with the same id don't depend on each other
  qir::Graph* subgraph;  // has the step's layers and no others
  TargetId::Kind target;

  // The value of the annotation "deviceGroupId" of the layers that have it, or 0 if they don't
  // agree on a number from 1 to 255. If the steps of a graph have different groups, each backend
  // places the memory objects of its step by itself. Otherwise the compiler can place those of all
  // steps together.
  uint8_t deviceGroup = 0;
};

// Which target runs which layers, and in which order.
struct ExecutionPlan {
  // The steps of each graph, in the order in which they run: steps[i] belongs to graph i of the
  // module and of the compiled network.
  std::vector<std::vector<ExecutionStep>> steps;
};

// Print every step with its layers, for `--show-exec-plan`.
std::ostream& operator<<(std::ostream& os, const ExecutionStep& step);
std::ostream& operator<<(std::ostream& os, const ExecutionPlan& plan);

}  // namespace quiren::compiler
