#pragma once

#include "proprietary/backends/zuna/v3/legalization/Legalize.h"
#include "qir/passes/Passes.h"

// Passes that prepare a graph for ZUNA 3.0, in the order in which MakeQirPipeline first runs them.
// The options must outlive them.

namespace quiren::zuna::V3_0 {

// Moves layers that only rearrange data, such as reshapes, behind element-wise layers that read
// their results, where that is possible. On ZUNA 3.0, this also applies to DepthToSpace.
struct SinkMemoryOpPass : qir::SinkMemoryOpPass {
  bool IsMemoryOp(const qir::Layer& layer) const override {
    return layer.Is<qir::DepthToSpaceLayer>() || qir::SinkMemoryOpPass::IsMemoryOp(layer);
  }
};

// Adds layers that rescale operands and results if the accelerator can't rescale them while it
// computes a layer.
struct RequantizationPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Replaces layers as Legalize says, for instance those that can't be converted to operations of
// ZUNA's engines.
struct CanonicalizeGraphPass : qir::Pass {
  CanonicalizeGraphPass(const CompilerOptions& compilerOptions, const BufferQuestions& asked)
      : options(compilerOptions), questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const CompilerOptions& options;
  const BufferQuestions questions;
};

// Replaces convolutions whose window covers the whole image by fully connected layers. A
// convolution stays if IsFullWindowConv refuses it, for example because it has padding, or if the
// accelerator can't run the fully connected layer.
struct FCLikeConv2DToFCPass : qir::Pass {
  explicit FCLikeConv2DToFCPass(const BufferQuestions& asked) : questions(asked) {}
  bool Run(qir::Graph& graph) override;

  const BufferQuestions questions;
};

}  // namespace quiren::zuna::V3_0
