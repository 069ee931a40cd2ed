#pragma once

#include <vector>

#include "proprietary/backends/edma/Transfers.h"
#include "qir/passes/Pass.h"

namespace quiren::edma::V3_0 {

// What the engine does for one layer.
struct CommandInfo {
  std::vector<Transfer> transfers;
  std::vector<uint64_t> inputs;  // the ids of the layer's inputs that are read
  // The ids of the objects that the transfers write: the layer's output, and possibly a tensor for
  // intermediate data.
  std::vector<uint64_t> outputs;
};

// Turns the layers of a graph into transfers of the engine.
class LowerQirToCommandInfoPass : public qir::Pass {
 public:
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  std::vector<CommandInfo> commands;  // in the order of the layers, some of which have none
  dla::ObjectDeclTable objects;       // the memory that the transfers read and write
};

}  // namespace quiren::edma::V3_0
