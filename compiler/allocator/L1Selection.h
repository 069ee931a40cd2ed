#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "compiler/allocator/AdjacencyGraph.h"

namespace quiren::compiler {

// An object, and where a proposal would put it. A proposal is one way to divide some objects
// between L1 and ordinary memory.
struct ProposedObject {
  uint64_t id;
  uint64_t size;  // in bytes, rounded up to the alignment
  bool inL1;      // false: in ordinary memory
};

// Returns the cost of a proposal, multiplied by `weight`. SelectL1 prefers low costs. `weight` is 1
// if the objects that the proposal puts into L1 fit there. Otherwise `weight` is the number of
// bytes that these objects would take in L1. So a proposal that needs more of L1 costs more.
//
// The fast search calls this function once for each object. The proposal then has only this object,
// with `inL1` set to true, and `weight` is 1.
using CostFunction = std::function<double(std::span<const ProposedObject>, uint32_t weight)>;

// The objects to divide between L1 and ordinary memory. They are the nodes of `graph`, and every
// list has an element for each.
struct L1Request {
  const AdjacencyGraph& graph;  // edges join objects that are in use at the same time
  std::span<const uint64_t> ids;
  std::span<const uint64_t> sizes;  // in bytes, rounded up to the alignment
  std::vector<bool> excluded;       // objects that must not go to L1
  // Objects that should stay in L1. Objects that can't go there, e.g. because they are too large,
  // don't count. If two preferred objects are in use at the same time, they may not fit into L1
  // together, so SelectL1 ignores all preferences.
  std::vector<bool> preferred;
  uint64_t base;   // the first byte of L1 that is free
  uint64_t limit;  // the end of L1

  // Whether to use the exhaustive search, not the fast one.
  //
  // The exhaustive search begins with all objects in L1 that may go there. Then it takes out one
  // after the other until the rest fits, each time the object whose removal costs least.
  //
  // The fast search calculates the cost of each object by itself, and puts the cheapest ones into
  // L1, as many as fit together. It ignores `preferred`.
  bool exhaustive;
  // If an exhaustive search has many candidates to take out of L1, it compares only this share of
  // them: from 0 for a single one to 1 for all. See CountTriedEvictions.
  float coverage;
  const CostFunction& cost;
  // How many nodes and edges of `graph` an exhaustive search may visit in total while it compares
  // objects, to find out which one it should take out next. That takes a few seconds. From then on,
  // the search always takes out the largest object. Otherwise, it could take hours if hundreds of
  // objects are in use at the same time, and L1 has no room for all of them.
  uint64_t maxWork = 10'000'000'000;
};

// Decides which objects lie in L1. Returns for each the offset where it starts there, or
// std::nullopt if it lies in ordinary memory.
std::vector<std::optional<uint64_t>> SelectL1(L1Request request);

// Returns how many of `count` objects an exhaustive search compares when it chooses the next one to
// take out of L1. Fewer than 100 objects are all compared. Of 100 or more, the search compares the
// share `coverage`, but at least one object: e.g. 50 of 200 if `coverage` is 0.25.
size_t CountTriedEvictions(size_t count, float coverage);

}  // namespace quiren::compiler
