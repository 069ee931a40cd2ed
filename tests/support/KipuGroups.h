#pragma once

#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::test {

// Returns the groups of layers that the compiler would run as one on the KIPU, or std::nullopt if
// its pass fails. Each group lists the layers by their index. `operations` has an operation for
// each layer, which the test describes as it likes.
inline std::optional<std::vector<std::vector<uint32_t>>> GroupOperations(
    qir::Graph& graph, std::vector<kipu::KipuOp>& operations) {
  using namespace kipu;
  // The compiler's pass finds operations and the network in the passes before it. So this one
  // stands for the pass that asks the KIPU's libraries for operations.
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
  lentOperations.swap(operations);
  return isGrouped ? std::optional(pass.groups) : std::nullopt;
}

}  // namespace quiren::test
