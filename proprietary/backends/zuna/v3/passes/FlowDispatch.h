#pragma once

#include <cstdint>
#include <vector>

#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"

// Looks for a better choice of cores than the first one, by a genetic search. The same flows always
// get the same cores.

namespace quiren::zuna::V3_0 {

using FlowCores = std::vector<uint8_t>;  // by flow

struct DispatchSearch {
  uint32_t population = 100;  // 1 to 10,000 are used
  uint32_t generations = 0;   // at most 1,000 are used
};

// 1000 / (how long it takes until all flows have run in this order, and how long cores are idle).
double ScoreCandidate(const Precedence& flows, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores);

// Changes only the cores of `freeFlows`.
FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search);

}  // namespace quiren::zuna::V3_0
