#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "compiler/EmissionProgress.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// A graph that converts tensors where two steps, or a step and the caller, lay them out
// differently.
struct Bridge {
  enum class Kind : uint8_t { kBetweenSteps, kInput, kOutput };

  Kind kind;
  uint32_t step;  // goes right after it, or, for an input, before all steps
  qir::Graph* graph;
};

// Compares the layouts on both sides of everything that the steps of a graph pass on, and builds
// the bridges that are missing. The steps' inputs and outputs are linked to these afterwards.
// Nothing, and an ERROR line, when a tensor can't be converted.
std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs);

}  // namespace quiren::compiler
