#pragma once

#include "qir/passes/Pass.h"

namespace quiren::compiler {

// Replaces layers whose operands are all constant by the constants that they compute. These are
// computed on the CPU while the network is compiled. Layers for which that isn't possible stay,
// such as If and While layers.
struct ConstantFoldingPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

}  // namespace quiren::compiler
