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

// A graph that converts tensors where two steps, or a step and the caller, lay them out
// differently.
struct Bridge {
  enum class Kind : uint8_t { kBetweenSteps, kInput, kOutput };

  Kind kind;
  uint32_t step;  // whose output it converts, but for an input
  qir::Graph* graph;
};

// Compares the layouts on both sides of everything that the steps of a graph pass on, and builds
// the bridges that are missing. The steps' inputs and outputs are linked to these afterwards.
// Nothing, and an ERROR line, when a tensor can't be converted, and when readers of an input that
// isn't bridged need it in different forms.
std::optional<std::vector<Bridge>> BuildBridges(qir::Module& module,
                                                std::span<EmissionProgress* const> steps,
                                                bool bridgeInputs, bool bridgeOutputs);
// The same for steps whose backends have finished.
std::optional<std::vector<Bridge>> BuildBridges(
    qir::Module& module, std::span<const std::unique_ptr<dla::CompiledResult>> steps,
    bool bridgeInputs, bool bridgeOutputs);

// The target that runs a bridge: that of the options, but the copy engine reaches no more than 2 GB
// of a tensor.
TargetId::Kind GetConverter(const CompilerOptions& options, const qir::Graph& bridge);

// Puts what the bridges have become among the steps: conversions of inputs before all of them,
// those of outputs behind all, the others right behind the step that they read from.
template <typename T>
void InsertBridges(std::vector<T>& steps, std::span<const Bridge> bridges, std::vector<T> built) {
  std::vector<std::pair<size_t, T>> places;
  for (T& step : steps) places.emplace_back(places.size() + 1, std::move(step));
  for (size_t i = 0; i < bridges.size(); ++i) {
    const auto [kind, step, graph] = bridges[i];
    const size_t place = kind == Bridge::Kind::kInput    ? 0
                         : kind == Bridge::Kind::kOutput ? steps.size() + 1
                                                         : step + 1;
    places.emplace_back(place, std::move(built[i]));
  }
  std::ranges::stable_sort(places, {}, &std::pair<size_t, T>::first);
  steps.clear();
  for (auto& [place, step] : places) steps.push_back(std::move(step));
}

}  // namespace quiren::compiler
