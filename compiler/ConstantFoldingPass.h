#pragma once

#include "qir/passes/Pass.h"

namespace quiren::compiler {

// Replaces layers whose operands are all constant by the constants that they compute. They are
// computed on the CPU while the network is compiled; a layer that the CPU can't run stays.
struct ConstantFoldingPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

}  // namespace quiren::compiler
