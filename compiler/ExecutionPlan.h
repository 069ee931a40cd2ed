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

  // The value of the layers' annotation "deviceGroupId", or 0 if they don't agree on a number from
  // 1 to 255. If a graph has steps of different groups, none of them are placed in memory together.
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
