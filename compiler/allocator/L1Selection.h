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

// Returns what a proposal costs, times `weight`. An exhaustive search prefers cheap proposals. A
// fast search asks for the cost of each object alone in L1, and prefers cheap objects. `weight` is
// 1 if the proposal fits into L1, else the number of bytes that it would take there.
using CostFunction = std::function<double(std::span<const ProposedObject>, uint32_t weight)>;

// The objects to divide between L1 and ordinary memory. They are the nodes of `graph`, and every
// list has an element for each.
struct L1Request {
  const AdjacencyGraph& graph;  // edges join objects that are in use at the same time
  std::span<const uint64_t> ids;
  std::span<const uint64_t> sizes;  // in bytes, rounded up to the alignment
  std::vector<bool> excluded;       // objects that must not go to L1
  std::vector<bool> preferred;      // objects that should stay in L1
  uint64_t base;                    // the first byte of L1 that is free
  uint64_t limit;                   // the end of L1

  // Whether to search exhaustively: to begin with all objects in L1, and take out one after the
  // other, each time the one whose loss costs least. Otherwise a fast search takes the objects that
  // cost least in L1, as many as fit together. Only an exhaustive search heeds `preferred`, and
  // only if no two preferred objects are in use at the same time.
  bool exhaustive;
  // If an exhaustive search has many candidates to take out of L1, it compares only this share of
  // them: from 0 for a single one to 1 for all. See CountTriedEvictions.
  float coverage;
  const CostFunction& cost;
};

// Decides which objects lie in L1. Returns for each the offset where it starts there, or
// std::nullopt if it lies in ordinary memory.
std::vector<std::optional<uint64_t>> SelectL1(L1Request request);

// Returns how many objects an exhaustive search compares before it takes one of them out of L1. If
// it could take out any of `count` objects, it compares all of them if there are fewer than 100,
// else the share `coverage` of them, but at least one.
size_t CountTriedEvictions(size_t count, float coverage);

}  // namespace quiren::compiler
