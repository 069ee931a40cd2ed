#pragma once

#include <unordered_set>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"
#include "qir/passes/Pass.h"

// Passes that prepare a graph for ZUNA 1.5 to 2.1, each in a file of its own name, in the order in
// which MakeQirPipeline runs them.

namespace quiren::zuna::V1_X {

// What a graph is prepared for. The options must outlive it.
struct PassSettings {
  compiler::TargetId::Kind target;
  const CompilerOptions& options;
  BufferQuestions questions;
};

struct PassWithSettings : qir::Pass {
  explicit PassWithSettings(const PassSettings& passSettings) : settings(passSettings) {}

  PassSettings settings;
};

// Converts operands and results that the accelerator can't rescale on its way.
struct RequantizationPass : qir::Pass {
  explicit RequantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(qir::Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Puts layers that have a command in place of those that have none.
struct CanonicalizeGraphPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// For passes that put in convolutions by 1, or plain copies, which only change how a tensor lies in
// memory. Where neighbours can do that, passes over the commands take them out again.
struct DummyLayerPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool ProvidesResult() const override { return true; }

  std::unordered_set<const qir::Layer*> dummies;
};

// A convolution reads and writes pictures of few channels without gaps. Lets one do so for inputs
// and outputs of the network that other layers use.
struct InsertDummyConv2DAtIOPass : DummyLayerPass {
  using DummyLayerPass::DummyLayerPass;
  bool Run(qir::Graph& graph) override;
};

// Filters that the network computes come in the order of the graph. These passes let the
// accelerator bring them into its own.
struct DWConv2DDynamicWeightRepackPass : qir::Pass {
  explicit DWConv2DDynamicWeightRepackPass(compiler::TargetId::Kind targetKind)
      : target(targetKind) {}
  bool Run(qir::Graph& graph) override;

  compiler::TargetId::Kind target;
};
struct Conv2DDynamicWeightRepackPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Convolutions that cover their whole picture run faster as fully connected layers.
struct FCLikeConv2DToFCPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// ZUNA 1.5 skips inputs of 0, and must not skip all of a vector: adds an element that isn't 0, with
// a weight of 0.
struct FCActZeroSkippingWorkaroundPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Spells transposed convolutions out in small plain ones.
struct TransposeConvPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Moves up to four layers that one command computes into a composite.
struct BaselineOperationFusionPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// Layers that rearrange pixels can't change the room between them. Where one meets few channels, a
// layer before or behind it does.
struct InsertPitchBridgingLayersPass : DummyLayerPass {
  using DummyLayerPass::DummyLayerPass;
  bool Run(qir::Graph& graph) override;
};

// One copy in place of two in a row.
struct LoadFusionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

}  // namespace quiren::zuna::V1_X
