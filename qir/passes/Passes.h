#pragma once

#include <functional>

#include "qir/Shape.h"
#include "qir/passes/ExecutionHints.h"
#include "qir/passes/LayerOrder.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

// The passes that don't belong to one backend. Each is implemented in the file of its name. First
// come the passes of every compilation, in the order in which it runs them, then the passes that
// only some backends add to their own pipelines.

namespace quiren::qir {

class Constant;

// Notes what later passes need to know about the network as the caller described it, before other
// passes change it.
struct ModuleInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  bool hasFloat16IO = false;  // an input or output of the network is Float16
  bool hasFloat32IO = false;  // an input or output of the network is Float32
  bool hasMultipleGraphs = false;
  bool hasDynamicShape = false;
};

// Puts the layers in an order in which they can run one after another; see ReorderLayers.
struct LinearizeGraphPass : Pass {
  explicit LinearizeGraphPass(LayerPreference layerPreference = {})
      : precedes(std::move(layerPreference)) {}
  bool Run(Graph& graph) override { return ReorderLayers(graph, precedes); }

  LayerPreference precedes;
};

// Rescales a quantised bias whose scale is nearly, but not exactly, input scale times filter scale.
// The bias is added to sums of input times filter, which have exactly that scale.
struct RelaxBiasScalePass : Pass {
  bool Run(Graph& graph) override;
};

// Replaces each QLSTMV2Layer by simple layers that compute the same, since few targets support it
// as a whole.
struct DecomposeQLSTMV2Pass : Pass {
  bool Run(Graph& graph) override;
};

// Removes layers that change nothing and replaces some combinations of layers by simpler ones.
struct SimplifyGraphPass : Pass {
  // `supportQuery` is asked before
  // - a DequantizeLayer and the QuantizeLayer behind it become one RequantizeLayer,
  // - two reshapes become one,
  // - a transpose becomes a reshape.
  // Without a query the pass makes all of these changes.
  explicit SimplifyGraphPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Erases the layers that neither an output nor a state of the network depends on, and the graphs
// that no If or While layer runs.
struct DeadCodeEliminationPass : Pass {
  bool Run(Graph& graph) override;
  bool RunOnModule(Module& module) override;
};

// Removes a PadLayer in front of convolutions and max pools that have no padding of their own, and
// gives them its padding.
struct MergePadIntoUsersPass : Pass {
  // `supportQuery` is asked before a layer takes over the padding. Without a query it always does.
  explicit MergePadIntoUsersPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Replaces a constant operand of an element-wise layer by a scalar if all of its elements are
// equal.
struct ConstantReductionPass : Pass {
  bool Run(Graph& graph) override;
};

// Changes the Float32 tensors of a network to Float16, for callers that allow the lower precision.
struct ConvertFloat32ToFloat16Pass : Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(Graph& graph) override;

  // Whether inputs or outputs of the network were Float32 and are Float16 now. The compiler then
  // converts them, so that the caller still passes Float32.
  bool ioRelaxed = false;
};

// Recognises groups of layers that spell out a known function, such as a layer normalisation, and
// replaces each group by an equivalent that is easier to compute, if a target supports it.
struct RewritePatternPass : Pass {
  explicit RewritePatternPass(SupportQuery supportQuery) : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Moves memory operations behind the element-wise layers that read them. A memory operation is a
// layer that only changes the shape or the order of the elements, such as a reshape. Moved to the
// end of a chain, memory operations meet and often cancel each other out, and the element-wise
// layers stand together.
struct SinkMemoryOpPass : Pass {
  // `supportQuery` is asked before two layers change places. Without a query they always do.
  explicit SinkMemoryOpPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;
  // Says which layers are memory operations. Backends override it to add more kinds, whose operand
  // 0 must be the data that is moved.
  virtual bool IsMemoryOp(const Layer& layer) const;

  SupportQuery isSupported;
};

// Changes asymmetric Int8 tensors to UInt8, for accelerators that compute only with UInt8. The
// network's inputs and outputs stay Int8, as the caller declared them.
struct ConvertAsymInt8ToAsymUInt8Pass : Pass {
  bool Run(Graph& graph) override;

  // Set if the graph is the part of a network that one accelerator runs. Its inputs and outputs
  // then stay Int8, since other accelerators read and write them.
  bool isPiece = false;
  // Says which constants to convert. Without it, the pass converts all of them.
  std::function<bool(const Constant&)> convertsConstant;
};

// Replaces a layer that no target supports by equivalent layers that some target does support.
struct RephraseLayersPass : Pass {
  explicit RephraseLayersPass(SupportQuery supportQuery, std::unique_ptr<Pass> nextPass = {})
      : isSupported(std::move(supportQuery)), next(std::move(nextPass)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
  std::unique_ptr<Pass> next;  // runs only on a graph that has changed
};

// Makes sure that each output of the graph is computed by a layer, as backends expect. Where an
// output is a graph input or a constant, the pass inserts a layer that copies it. `Copy` is the
// kind of layer that the backend copies with: IdentityLayer, LoadLayer or ReshapeLayer.
template <typename Copy>
struct LegalizeGraphPass : Pass {
  bool Run(Graph& graph) override;
};

// Collects the annotations that say on which target a layer should run; see GetLayerPlanInfo.
struct ExtractPlanInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  ExecutionHintMap planInfo;
};

// Removes a CastLayer next to a RelayoutLayer, which can convert the element type as well.
struct CastRelayoutFusionPass : Pass {
  bool Run(Graph& graph) override;
};

// Declares symmetric Int8 tensors as asymmetric, for backends that know only that type. The data
// stays the same: a symmetric tensor is an asymmetric one whose zero point is 0.
struct ConvertSymInt8ToAsymInt8Pass : Pass {
  bool Run(Graph& graph) override;
};

// Splits each layer that reads floats and writes a quantised result: the layer then writes floats,
// and a QuantizeLayer behind it quantises them. Layers stay whole if the target can quantise their
// results on the way out.
struct QuantizationPass : Pass {
  explicit QuantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Splits each layer that reads quantised data and writes floats: the layer then writes quantised
// data, and a DequantizeLayer behind it makes floats of it. Layers stay whole if the target can
// convert their results on the way out.
struct DequantizationPass : Pass {
  explicit DequantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Removes a RequantizeLayer behind some kinds of element-wise layers ("ewe"), such as a maximum or
// a ReLU. These then write their result in the quantisation that the RequantizeLayer would have
// converted it to.
struct MergeRequantizeIntoEwePass : Pass {
  bool Run(Graph& graph) override;
};

// Describes the limits of an accelerator's output stage, the hardware that converts the sums of a
// convolution to the type of its result.
struct OutputStage {
  using Query = std::function<bool(const Shape& input, const Shape& filter, const Shape& result)>;
  // Whether the output stage can convert sums of input times filter to the result's quantisation.
  Query canRequantize;
  // Whether sums within the result's range can need more bits than the accumulator has.
  Query exceedsAccumulator;
};

// Removes a conversion behind a convolution, which then writes its result in the type that the
// conversion made of it.
//
// The conversion stays if the type in between can't hold all numbers of the final type. Quantised
// networks often have such a type in place of an activation: a range from 0 to 6 acts as a ReLU6.
struct MergeQuantizationRelatedOpsIntoConvPass : Pass {
  MergeQuantizationRelatedOpsIntoConvPass(compiler::TargetId::Kind targetKind, OutputStage stage)
      : target(targetKind), outputStage(std::move(stage)) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
  OutputStage outputStage;
};

// Gives inputs, results and constant data the four axes N, H, W and C, for backends that support no
// other rank. Weights keep their shapes, and so do the tensors of layers that can't work on four
// axes.
struct NormalizeShapePass : Pass {
  bool Run(Graph& graph) override;
};

// Reshapes pictures that are only a few pixels high or wide, for example 1 x 64 to 8 x 8, because
// the ZUNA accelerators prefer pictures that are neither flat nor long. It does so for layers to
// which the proportions make no difference: 1 x 1 convolutions and global pools.
struct ReshapeHeightAndWidthPass : Pass {
  // Says whether a pool, or a layer of the backend's own, is global: whether its window is the
  // whole picture.
  using Query = std::function<bool(const Layer&)>;
  explicit ReshapeHeightAndWidthPass(Query query) : isGlobalPooling(std::move(query)) {}
  bool Run(Graph& graph) override;

  Query isGlobalPooling;
};

// Changes the constant Int8 filter of a convolution whose data is UInt8 to UInt8, so that both have
// one type.
struct LegalizeWeightPass : Pass {
  bool Run(Graph& graph) override;
};

// Moves conversions to just before the first layer that reads them. Where many layers read a
// tensor, each in a quantisation of its own, all converted copies would otherwise take up memory at
// once.
struct PostponeConversionsPass : Pass {
  bool Run(Graph& graph) override;
};

}  // namespace quiren::qir
