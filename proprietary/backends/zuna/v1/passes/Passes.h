#pragma once

#include <unordered_set>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/legalization/BufferQuestions.h"
#include "qir/Rewrite.h"
#include "qir/passes/Pass.h"

// Passes that prepare a graph for ZUNA 1.5 to 2.1. MakeQirPipeline says in which order they run.

namespace quiren::zuna::V1_X {

// What passes must know about the compilation: the accelerator's version, the options, and whether
// a layer fits the accelerator's buffers. The object behind `options` must outlive the settings.
struct PassSettings {
  compiler::TargetId::Kind target;
  const CompilerOptions& options;
  BufferQuestions questions;

  // Returns whether the accelerator's buffers have room for a command that computes this layer.
  bool FitsBuffers(const qir::Layer& layer) const { return questions.fitsBuffers(layer); }
};

struct PassWithSettings : qir::Pass {
  explicit PassWithSettings(const PassSettings& passSettings) : settings(passSettings) {}

  PassSettings settings;
};

// Adds requantisations where a command can't bring an operand or a result to its scale by itself.
struct RequantizationPass : qir::Pass {
  explicit RequantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(qir::Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Replaces layers that the accelerator can't run as they are, for example because it has no command
// for them, by layers that it can run; see Legalize.h.
struct CanonicalizeGraphPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// The base of passes that insert dummy layers: convolutions that multiply by 1, or plain copies.
// These only change how a tensor lies in memory, for example whether there are gaps between its
// pixels. If a dummy turns out to change nothing, a pass over the commands normally removes it
// again.
struct DummyLayerPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool ProvidesResult() const override { return true; }

  std::unordered_set<const qir::Layer*> dummies;
};

// Plain convolutions can read and write images of few channels without gaps between the pixels.
// Most other layers can't. This pass inserts a dummy convolution behind inputs of the network, and
// before outputs, so that these inputs and outputs need no gaps.
struct InsertDummyConv2DAtIOPass : DummyLayerPass {
  using DummyLayerPass::DummyLayerPass;
  bool Run(qir::Graph& graph) override;
};

// The accelerator reads filters in an order of its own. Constant filters are reordered while
// compiling. For filters that the network computes, these passes insert layers that reorder them.
struct DWConv2DDynamicWeightRepackPass : qir::Pass {
  explicit DWConv2DDynamicWeightRepackPass(compiler::TargetId::Kind targetKind)
      : target(targetKind) {}
  bool Run(qir::Graph& graph) override;

  compiler::TargetId::Kind target;
};
struct Conv2DDynamicWeightRepackPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Replaces convolutions by fully connected layers where it can. Their filter must cover the whole
// image.
struct FCLikeConv2DToFCPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// ZUNA 1.5 skips inputs of fully connected layers that are 0, but must not skip all of them. To
// layers with a batch of 1, this pass adds an input that isn't 0, with weights of 0.
struct FCActZeroSkippingWorkaroundPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Replaces transposed convolutions by several small plain ones where it can.
struct TransposeConvPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

// Finds layers that one command can compute together, up to four in a row, and makes them a single
// CompositeLayer; see FusionStages.h.
struct BaselineOperationFusionPass : PassWithSettings {
  using PassWithSettings::PassWithSettings;
  bool Run(qir::Graph& graph) override;
};

// Tensors of few channels can lie in memory with wider or narrower gaps between their pixels. For
// such tensors, a DepthToSpaceLayer, some resizes and, on ZUNA 1.5 and 1.7, a reshape need certain
// gaps. Other layers may need other gaps, so this pass inserts dummy layers that copy the tensor in
// between.
struct InsertPitchBridgingLayersPass : DummyLayerPass {
  using DummyLayerPass::DummyLayerPass;
  bool Run(qir::Graph& graph) override;
};

// Replaces two LoadLayers in a row by one where it can.
struct LoadFusionPass : qir::Pass {
  bool Run(qir::Graph& graph) override;
};

}  // namespace quiren::zuna::V1_X
