#pragma once

#include <vector>

#include "proprietary/backends/edma/Transfers.h"
#include "qir/passes/Pass.h"

namespace quiren::edma::V3_0 {

// What the engine does for one layer, and the ids of the objects that it touches.
struct CommandInfo {
  std::vector<Transfer> transfers;
  std::vector<uint64_t> inputs;
  std::vector<uint64_t> outputs;  // with what lies between two transfers
};

// Turns layers into transfers, and declares the memory that they need.
class LowerQirToCommandInfoPass : public qir::Pass {
 public:
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  std::vector<CommandInfo> commands;  // in the order of the layers
  dla::ObjectDeclTable objects;
};

}  // namespace quiren::edma::V3_0
