#pragma once

#include <cstdint>
#include <vector>

#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"

// A genetic search for the cores that should run the flows of a function, so that all flows are
// done early. It finds the same cores each time, since its random numbers always begin alike.

namespace quiren::zuna::V3_0 {

using FlowCores = std::vector<uint8_t>;  // the core of each flow

struct DispatchSearch {
  uint32_t population = 100;  // candidates at the beginning; the search takes 1 to 10,000
  uint32_t generations = 0;   // 0 for no search; the search takes at most 1,000
};

// Returns how good it is to run the flows in this order on these cores: 1000 / (the time until all
// flows are done + the time for which cores are idle). Higher is better.
double ScoreCandidate(const Precedence& flows, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores);

// Returns the best cores that the search finds, beginning with `cores`. Only flows in `freeFlows`
// may get another core.
FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search);

}  // namespace quiren::zuna::V3_0
