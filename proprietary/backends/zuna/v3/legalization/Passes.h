#pragma once

#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/passes/Passes.h"

// Passes that prepare a graph for ZUNA 3.0, in the order in which MakeQirPipeline runs them. The
// options must outlive them.

namespace quiren::zuna::V3_0 {

// Moves layers that only rearrange data, so that they come after element-wise ones. On ZUNA 3.0,
// DepthToSpace is such a layer, too.
struct SinkMemoryOpPass : qir::SinkMemoryOpPass {
  bool IsMemoryOp(const qir::Layer& layer) const override {
    return layer.Is<qir::DepthToSpaceLayer>() || qir::SinkMemoryOpPass::IsMemoryOp(layer);
  }
};

// Adds layers that rescale operands and results where the accelerator can't do that while it
// computes.
struct RequantizationPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Replaces layers that have no conversion by layers that have one.
struct CanonicalizeGraphPass : qir::Pass {
  CanonicalizeGraphPass(const CompilerOptions& compilerOptions, const BufferQuestions& asked)
      : options(compilerOptions), questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const CompilerOptions& options;
  const BufferQuestions questions;
};

// Replaces convolutions whose window covers the whole image by fully connected layers, which are
// faster.
struct FCLikeConv2DToFCPass : qir::Pass {
  explicit FCLikeConv2DToFCPass(const BufferQuestions& asked) : questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const BufferQuestions questions;
};

}  // namespace quiren::zuna::V3_0
