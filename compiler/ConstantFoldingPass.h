#pragma once

#include "qir/passes/Pass.h"

namespace quiren::compiler {

// Computes the layers whose operands are all constant while compiling, on the processor that
// compiles, and puts constants in their place. What can't be computed there stays.
struct ConstantFoldingPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

}  // namespace quiren::compiler
