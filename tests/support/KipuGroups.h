#pragma once

#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::test {

// Decides which operations run as one, as the compiler does, for operations of the test's own.
// Nothing when it refuses.
inline std::optional<std::vector<std::vector<uint32_t>>> GroupOperations(
    qir::Graph& graph, std::vector<kipu::KipuOp>& operations) {
  using namespace kipu;
  struct GivenOperationsPass : CreateKipuOpPass {
    GivenOperationsPass() : CreateKipuOpPass(none) {}
    KipuOpRegistrationTable none;
  };
  qir::PassList completed;
  completed.push_back(std::make_unique<ParseQirNetworkPass>());
  completed.back()->Run(graph);
  auto given = std::make_unique<GivenOperationsPass>();
  std::vector<KipuOp>& lent = given->operations;
  lent.swap(operations);
  completed.push_back(std::move(given));
  NetworkDeepFusionPass pass;
  pass.completedPasses = completed;
  const bool isGrouped = pass.Run(graph);
  lent.swap(operations);
  return isGrouped ? std::optional(pass.groups) : std::nullopt;
}

}  // namespace quiren::test
