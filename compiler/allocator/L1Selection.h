#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

struct ProposedObject {
  uint64_t id;
  uint64_t size;  // aligned
  bool inL1;      // else in ordinary memory
};

// What a proposal costs; lower is better. The weight is the height of the area in L1 for a proposal
// that doesn't fit there yet, else 1.
using CostFunction = std::function<double(std::span<const ProposedObject>, uint32_t weight)>;

struct L1Request {
  const AdjacencyGraph& graph;  // the objects, an edge between any two that are alive at one time
  std::span<const uint64_t> ids;
  std::span<const uint64_t> sizes;
  std::vector<bool> excluded;   // never go to L1
  std::vector<bool> preferred;  // leave L1 last; the exhaustive search alone heeds it
  uint64_t base;                // L1 may be used from here
  uint64_t limit;               // up to here
  bool exhaustive;
  float
      coverage;  // the share of the objects in the way that an exhaustive search tries to take out
  const CostFunction& cost;
};

// Decides which objects live in L1. Returns for each where it starts, or nothing.
std::vector<std::optional<uint64_t>> SelectL1(L1Request request);

// The first so many of a list of objects that the exhaustive search tries to take out.
size_t CountTriedEvictions(size_t count, float coverage);

}  // namespace quiren::compiler
