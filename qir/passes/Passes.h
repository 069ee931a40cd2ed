#pragma once

#include <functional>

#include "qir/Shape.h"
#include "qir/passes/ExecutionHints.h"
#include "qir/passes/LayerOrder.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

// Passes that don't belong to one backend, each in a file of its own name: first those of every
// compilation, in the order in which it runs them, then those that some backends add.

namespace quiren::qir {

class Constant;

// What later passes want to know about the network as the caller gave it.
struct ModuleInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  bool hasFloat16IO = false;
  bool hasFloat32IO = false;
  bool hasMultipleGraphs = false;
  bool hasDynamicShape = false;
};

struct LinearizeGraphPass : Pass {
  explicit LinearizeGraphPass(LayerPreference layerPreference = {})
      : precedes(std::move(layerPreference)) {}
  bool Run(Graph& graph) override { return ReorderLayers(graph, precedes); }

  LayerPreference precedes;
};

// Gives a bias whose scale is nearly the product of input and filter scale exactly that scale.
struct RelaxBiasScalePass : Pass {
  bool Run(Graph& graph) override;
};

// Spells the QLSTMV2Layer out in small layers.
struct DecomposeQLSTMV2Pass : Pass {
  bool Run(Graph& graph) override;
};

// Removes layers that change nothing and rewrites small combinations of layers.
struct SimplifyGraphPass : Pass {
  // Asked before a DequantizeLayer and a QuantizeLayer become one RequantizeLayer, two reshapes
  // one, or a transpose a reshape; without it they always do.
  explicit SimplifyGraphPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Erases the layers that no output and no state depends on, and the graphs that no layer runs.
struct DeadCodeEliminationPass : Pass {
  bool Run(Graph& graph) override;
  bool RunOnModule(Module& module) override;
};

// Folds a PadLayer into the padding of the layers that read it.
struct MergePadIntoUsersPass : Pass {
  // Asked before a layer pads for itself; without it, it always does.
  explicit MergePadIntoUsersPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Makes a constant operand whose elements are all equal a scalar.
struct ConstantReductionPass : Pass {
  bool Run(Graph& graph) override;
};

// Lets Float32 networks run in Float16.
struct ConvertFloat32ToFloat16Pass : Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(Graph& graph) override;

  bool ioRelaxed = false;  // inputs and outputs of the network that were Float32 are no longer
};

// Puts one layer in place of several that compute the same, where a target can run it.
struct RewritePatternPass : Pass {
  explicit RewritePatternPass(SupportQuery supportQuery) : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Moves layers that only change the shape or the order of the elements behind element-wise ones, so
// that they meet and cancel out, and element-wise layers stay together.
struct SinkMemoryOpPass : Pass {
  // Asked before two layers change places; without it, they always do.
  explicit SinkMemoryOpPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;
  // Operand 0 must be the data.
  virtual bool IsMemoryOp(const Layer& layer) const;

  SupportQuery isSupported;
};

// Moves asymmetric Int8 data to UInt8. What the caller of the network sees stays Int8.
struct ConvertAsymInt8ToAsymUInt8Pass : Pass {
  bool Run(Graph& graph) override;

  // The graph is an accelerator's piece of a network: others see what it exchanges with them.
  bool isPiece = false;
  std::function<bool(const Constant&)> convertsConstant;  // all, when there is none
};

// Puts a layer that no target takes in other words, in which one does.
struct RephraseLayersPass : Pass {
  explicit RephraseLayersPass(SupportQuery supportQuery, std::unique_ptr<Pass> nextPass = {})
      : isSupported(std::move(supportQuery)), next(std::move(nextPass)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
  std::unique_ptr<Pass> next;  // runs only on a graph that has changed
};

// Lets a layer compute every output: puts a copy between an output and a graph input or constant
// that it reads. `Copy` is the kind of layer that the backend copies with: IdentityLayer, LoadLayer
// or ReshapeLayer.
template <typename Copy>
struct LegalizeGraphPass : Pass {
  bool Run(Graph& graph) override;
};

// Collects what the layers' annotations say about where they are to run.
struct ExtractPlanInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  ExecutionHintMap planInfo;
};

// Lets a RelayoutLayer convert the element type too, in place of the CastLayer next to it.
struct CastRelayoutFusionPass : Pass {
  bool Run(Graph& graph) override;
};

// Calls symmetric Int8 data asymmetric.
struct ConvertSymInt8ToAsymInt8Pass : Pass {
  bool Run(Graph& graph) override;
};

// Lets layers that turn floats into quantised data compute in float, and quantises what they answer
// in a layer of its own. Layers that the target can do it for stay as they are.
struct QuantizationPass : Pass {
  explicit QuantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// The same the other way round.
struct DequantizationPass : Pass {
  explicit DequantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Lets element-wise layers answer in the quantisation that a RequantizeLayer makes of theirs.
struct MergeRequantizeIntoEwePass : Pass {
  bool Run(Graph& graph) override;
};

// What the hardware that converts the sums of a convolution can do, for data, filter and result.
struct OutputStage {
  using Query = std::function<bool(const Shape& input, const Shape& filter, const Shape& result)>;
  Query canRequantize;       // to another quantisation
  Query exceedsAccumulator;  // the sums need more bits than there are
};

// Lets convolutions answer with what a layer behind them converts their result to, where the type
// in between cuts off nothing more: quantisers rely on it in place of an activation.
struct MergeQuantizationRelatedOpsIntoConvPass : Pass {
  MergeQuantizationRelatedOpsIntoConvPass(compiler::TargetId::Kind targetKind, OutputStage stage)
      : target(targetKind), outputStage(std::move(stage)) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
  OutputStage outputStage;
};

// Gives every tensor four axes, for backends that know only pictures.
struct NormalizeShapePass : Pass {
  bool Run(Graph& graph) override;
};

// Gives pictures that are nearly a line better proportions, for layers that don't care.
struct ReshapeHeightAndWidthPass : Pass {
  // Says of a pooling or a layer of the backend's own that it makes one pixel of all.
  using Query = std::function<bool(const Layer&)>;
  explicit ReshapeHeightAndWidthPass(Query query) : isGlobalPooling(std::move(query)) {}
  bool Run(Graph& graph) override;

  Query isGlobalPooling;
};

// Gives Int8 filters of UInt8 data the type of the data.
struct LegalizeWeightPass : Pass {
  bool Run(Graph& graph) override;
};

// Lets conversions wait for their reader. Where many layers read a result, each in a quantisation
// of its own, all of its copies would otherwise be there from the beginning.
struct PostponeConversionsPass : Pass {
  bool Run(Graph& graph) override;
};

}  // namespace quiren::qir
