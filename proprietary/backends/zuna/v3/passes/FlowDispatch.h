#pragma once

#include <cstdint>
#include <vector>

#include "proprietary/backends/zuna/v3/passes/FlowGraph.h"

// Searches for a core for each flow of a function, so that all flows together finish early. This is
// a genetic search: it changes and combines candidates by chance, and prefers the better ones. Its
// random numbers always begin in the same way, so it always finds the same cores.

namespace quiren::zuna::V3_0 {

using FlowCores = std::vector<uint8_t>;  // the core of each flow

struct DispatchSearch {
  uint32_t population = 100;  // candidates at the beginning, limited to a number from 1 to 10,000
  uint32_t generations = 0;   // limited to 1,000; 0 stands for no search
};

// Returns how good it is to run the flows in this order on these cores: 1000 / (the time until all
// flows are done + the time for which cores are idle). Higher is better.
double ScoreCandidate(const Precedence& precedence, const std::vector<uint32_t>& order,
                      const FlowCores& cores, uint32_t numCores);

// Searches for better cores for the flows in `freeFlows`. All other flows keep their cores. `cores`
// tells the core of each flow before the search. Returns the core of each flow after the search.
FlowCores ImproveDispatch(const Precedence& flows, FlowCores cores,
                          const std::vector<uint32_t>& freeFlows, uint32_t numCores,
                          const DispatchSearch& search);

}  // namespace quiren::zuna::V3_0
