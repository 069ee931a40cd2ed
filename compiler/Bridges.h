#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "compiler/CompilerOptions.h"
#include "compiler/EmissionProgress.h"
#include "qir/Graph.h"

namespace quiren::compiler {

// A graph that converts tensors which two steps of an execution plan, or a step and the caller,
// store in different layouts.
struct Bridge {
  enum class Kind : uint8_t {
    kBetweenSteps,
    kInput,  // from the caller to a step
    kOutput  // from a step to the caller
  };

  Kind kind;
  // For kInput, the position of the step that reads the converted tensors. For the other kinds, the
  // position of the step that writes the tensors which the bridge converts.
  uint32_t step;
  qir::Graph* graph;
};

// Compares the layouts that writer and reader expect, for each tensor that passes between steps
// and, with `bridgeInputs` and `bridgeOutputs`, between a step and the caller. Where they differ,
// builds a bridge and links the steps to it.
//
// Returns std::nullopt and logs an error if a tensor can't be converted, if a step hasn't declared
// the object of an input or output, or if `bridgeInputs` is false and an input is needed in
// different layouts.
std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs);
// Builds the bridges for steps whose backends have finished.
std::optional<std::vector<Bridge>> BuildBridges(
    qir::Module& module, std::span<const std::unique_ptr<dla::CompiledResult>> steps,
    bool bridgeInputs, bool bridgeOutputs);

// Returns the target that runs a bridge. Normally this is EDMA, the copy engine. The bridge runs on
// the QVM if the compilation may not use EDMA, or if a tensor is known to take 2 GiB or more, which
// is too large for EDMA.
TargetId::Kind ChooseBridgeTarget(const CompilerOptions& options, const qir::Graph& bridge);

// Inserts compiled bridges into the list of steps, in the order in which everything has to run:
// bridges of inputs come first, those of outputs last, and each of the others right after the step
// whose output it converts. `compiledBridges` has one element for each of `bridges`.
template <typename T>
void InsertBridges(std::vector<T>& steps, std::span<const Bridge> bridges,
                   std::vector<T> compiledBridges) {
  // Step i gets rank i + 1. A bridge between steps has the rank of the step that it follows, and
  // the stable sort keeps it behind that step.
  std::vector<std::pair<size_t, T>> ranked;
  for (T& step : steps) ranked.emplace_back(ranked.size() + 1, std::move(step));
  for (size_t i = 0; i < bridges.size(); ++i) {
    const auto [kind, step, graph] = bridges[i];
    const size_t rank = kind == Bridge::Kind::kInput    ? 0
                        : kind == Bridge::Kind::kOutput ? steps.size() + 1
                                                        : step + 1;
    ranked.emplace_back(rank, std::move(compiledBridges[i]));
  }
  std::ranges::stable_sort(ranked, {}, &std::pair<size_t, T>::first);

  steps.clear();
  for (auto& [rank, step] : ranked) steps.push_back(std::move(step));
}

}  // namespace quiren::compiler
