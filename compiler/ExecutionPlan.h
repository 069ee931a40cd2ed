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
  int32_t stepId;        // steps with equal ids don't wait for each other
  qir::Graph* subgraph;  // holds these layers alone
  TargetId::Kind target;
  uint8_t deviceGroup = 0;  // asked for by the layers; 0 is none
};

// Which target runs what, and in which order.
struct ExecutionPlan {
  // By the position of their graph in the module, and in the compiled network.
  std::vector<std::vector<ExecutionStep>> steps;
};

// For people: every step with its layers.
std::ostream& operator<<(std::ostream& os, const ExecutionStep& step);
std::ostream& operator<<(std::ostream& os, const ExecutionPlan& plan);

}  // namespace quiren::compiler
