#pragma once

#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::test {

// Runs NetworkDeepFusionPass, which groups layers that the KIPU should run together, tile by tile.
// Returns the groups, each with the indices of its layers, or std::nullopt if the pass fails.
// `operations` has an operation for each layer, which the test describes as it likes.
inline std::optional<std::vector<std::vector<uint32_t>>> GroupOperations(
    qir::Graph& graph, std::vector<kipu::KipuOp>& operations) {
  using namespace kipu;
  // NetworkDeepFusionPass reads the results of two earlier passes: ParseQirNetworkPass describes
  // the network, and CreateKipuOpPass gets an operation for each layer from the KIPU's libraries.
  // This class takes the place of the second one. It never runs, and has the test's operations.
  struct GivenOperationsPass : CreateKipuOpPass {
    GivenOperationsPass() : CreateKipuOpPass(none) {}
    KipuOpRegistrationTable none;
  };

  qir::PassList completed;
  completed.push_back(std::make_unique<ParseQirNetworkPass>());
  completed.back()->Run(graph);
  auto given = std::make_unique<GivenOperationsPass>();
  std::vector<KipuOp>& lentOperations = given->operations;
  lentOperations.swap(operations);
  completed.push_back(std::move(given));

  NetworkDeepFusionPass pass;
  pass.completedPasses = completed;
  const bool isGrouped = pass.Run(graph);
  lentOperations.swap(operations);  // give them back to the test
  return isGrouped ? std::optional(pass.groups) : std::nullopt;
}

}  // namespace quiren::test
