#pragma once

#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/passes/Passes.h"

// Passes that prepare a graph for ZUNA 3.0, in the order in which MakeQirPipeline runs them. The
// options must outlive them.

namespace quiren::zuna::V3_0 {

// Blocks of channels become pixels like other movements.
struct SinkMemoryOpPass : qir::SinkMemoryOpPass {
  bool IsMemoryOp(const qir::Layer& layer) const override {
    return layer.Is<qir::DepthToSpaceLayer>() || qir::SinkMemoryOpPass::IsMemoryOp(layer);
  }
};

// Converts operands and results that the accelerator can't rescale on its way.
struct RequantizationPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Puts layers that have a conversion in place of those that have none.
struct CanonicalizeGraphPass : qir::Pass {
  CanonicalizeGraphPass(const CompilerOptions& compilerOptions, const BufferQuestions& asked)
      : options(compilerOptions), questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const CompilerOptions& options;
  const BufferQuestions questions;
};

// Convolutions that cover their whole picture run faster as fully connected layers.
struct FCLikeConv2DToFCPass : qir::Pass {
  explicit FCLikeConv2DToFCPass(const BufferQuestions& asked) : questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const BufferQuestions questions;
};

}  // namespace quiren::zuna::V3_0
