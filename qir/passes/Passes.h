#pragma once

#include <functional>

#include "qir/Shape.h"
#include "qir/passes/ExecutionHints.h"
#include "qir/passes/LayerOrder.h"
#include "qir/passes/Pass.h"
#include "qir/passes/SupportQuery.h"

// Passes that don't belong to one backend. Most are implemented in the file of their name.
//
// The passes from ModuleInfoPass to ExtractPlanInfoPass are listed in the order in which the
// compiler normally first runs them, as far as its options ask for them. Backends run some of these
// again, in pipelines of their own. The passes after ExtractPlanInfoPass only run in such
// pipelines.

namespace quiren::qir {

class Constant;

// Remembers what later passes need to know about the network as the caller described it, before
// other passes change it.
struct ModuleInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  // Returns whether the network must stay as it is, although its caller allows half precision. See
  // ConvertFloat32ToFloat16Pass::Run for the reason.
  bool ForbidsFloat16() const { return hasFloat16IO && hasFloat32IO; }

  bool hasFloat16IO = false;  // an input or output of the network is Float16
  bool hasFloat32IO = false;  // an input or output of the network is Float32
  bool hasMultipleGraphs = false;
  bool hasDynamicShape = false;
};

// Puts the layers in an order in which they can run one after another; see ReorderLayers.
struct LinearizeGraphPass : Pass {
  explicit LinearizeGraphPass(LayerPreference preference = {}) : runsLater(std::move(preference)) {}
  bool Run(Graph& graph) override { return ReorderLayers(graph, runsLater); }

  LayerPreference runsLater;
};

// Gives the bias of a convolution or a fully connected layer the scale "input scale times filter
// scale". The sums of input times filter have this scale, and the bias is added to them. Only a
// constant, quantised bias is changed, and only if its scale is nearly right already: it may be
// wrong by up to 2 % of the output's scale.
struct RelaxBiasScalePass : Pass {
  bool Run(Graph& graph) override;
};

// Replaces QLSTMV2Layers by simple layers, since few targets support them as a whole. The new
// layers compute the same, except that they ignore weights from the cell state to the gates. A
// layer stays if its other weights aren't constant, for example.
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

// Erases the layers that aren't needed, because they have no effect outside the graph and no needed
// layer reads their results. When it runs on a module, it also erases the graphs that no If or
// While layer runs, except the main graph.
struct DeadCodeEliminationPass : Pass {
  bool Run(Graph& graph) override;
  bool RunOnModule(Module& module) override;
};

// Convolutions and max pools can add padding to their input themselves. If such a layer reads the
// result of a PadLayer, lets it read the PadLayer's input instead and add the padding itself, if it
// can. A layer that already has padding of its own stays as it is. Removes the PadLayer when no
// layer reads its result any more.
struct MergePadIntoUsersPass : Pass {
  // `supportQuery`, if there is one, is asked before a layer takes over the padding.
  explicit MergePadIntoUsersPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Replaces a constant operand of an element-wise layer with a scalar if the constant has several
// elements, which are all equal, and the other operand is as large as the result.
struct ConstantReductionPass : Pass {
  bool Run(Graph& graph) override;
};

// Changes the Float32 tensors of a network to Float16, for callers that allow the lower precision.
// The boxes of a CropAndResizeLayer normally stay Float32 if they are constants or inputs. Changes
// nothing if the network has both Float32 and Float16 among its inputs and outputs.
struct ConvertFloat32ToFloat16Pass : Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(Graph& graph) override;

  // Set if the network had Float32 inputs or outputs, which this pass normally changes to Float16.
  // The compiler then converts them, so that the caller still passes Float32.
  bool ioRelaxed = false;
};

// Recognises groups of layers that spell out a known function, such as a layer normalisation, and
// replaces each group by an equivalent that is easier to compute, if `supportQuery` allows it.
struct RewritePatternPass : Pass {
  explicit RewritePatternPass(SupportQuery supportQuery) : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
};

// Moves memory operations behind most layers that compute each element by itself, such as a ReLU or
// the addition of a scalar, if no other layer reads the memory operation's result. A memory
// operation is a layer that only changes the shape or the order of the elements, such as a reshape.
// Moved to the end of a chain, memory operations meet and often cancel each other out, and the
// element-wise layers stand together.
struct SinkMemoryOpPass : Pass {
  // `supportQuery`, if there is one, is asked before two layers change places.
  explicit SinkMemoryOpPass(SupportQuery supportQuery = {})
      : isSupported(std::move(supportQuery)) {}
  bool Run(Graph& graph) override;
  // Returns true if the layer is a memory operation. Backends override it to add more kinds of
  // layers. Their operand 0 must be the data that is moved.
  virtual bool IsMemoryOp(const Layer& layer) const;

  SupportQuery isSupported;
};

// Changes asymmetric Int8 tensors, and some symmetric ones, to UInt8, for accelerators that compute
// with UInt8. The network's inputs and outputs stay Int8, as the caller declared them, and so do
// the tensors of some layers, such as custom layers. Nothing changes if a ModuleInfoPass has run
// earlier in the pipeline and has found dynamic extents.
struct ConvertAsymInt8ToAsymUInt8Pass : Pass {
  bool Run(Graph& graph) override;
  bool RunOnModule(Module& module) override;

  // Set if the graph is the part of a network that one accelerator runs. Its inputs and outputs
  // then stay Int8, since other accelerators read and write them.
  bool isPiece = false;
  // Set if the tensors that enter or leave the graphs of If and While layers stay Int8. RunOnModule
  // sets it if one of them is symmetric on one side and asymmetric on the other, or if the
  // condition of an If layer is Int8.
  bool keepsBranches = false;
  // A backend can set this function to keep more constants as Int8. The pass calls the function
  // before it changes a constant to UInt8. If the function returns false, the constant stays Int8.
  std::function<bool(const Constant&)> convertsConstant;
};

// If no target supports a layer, replaces it with equivalent layers that some target does support,
// if the Rephraser knows any. Also replaces a ConcatLayer or TransposeLayer if its replacement runs
// on a better target. Layers with dynamic extents stay as they are.
struct RephraseLayersPass : Pass {
  explicit RephraseLayersPass(SupportQuery supportQuery, std::unique_ptr<Pass> nextPass = {})
      : isSupported(std::move(supportQuery)), next(std::move(nextPass)) {}
  bool Run(Graph& graph) override;

  SupportQuery isSupported;
  std::unique_ptr<Pass> next;  // runs only on a graph that has changed
};

// Makes sure that each output of the graph is computed by a layer, as backends expect. If an output
// is an input of the graph or a constant, the pass inserts a layer that copies it. `Copy` is the
// kind of that layer, which depends on the pipeline: IdentityLayer, LoadLayer or ReshapeLayer.
template <typename Copy>
struct LegalizeGraphPass : Pass {
  bool Run(Graph& graph) override;
};

// Collects the annotations that say on which target a layer should run, for layers that also have a
// group; see GetLayerPlanInfo.
struct ExtractPlanInfoPass : ModulePass {
  bool ProvidesResult() const override { return true; }
  bool Run(Module& module) override;

  ExecutionHintMap planInfo;
};

// Removes the CastLayer in front of a RelayoutLayer, or else the one behind it, since a
// RelayoutLayer can convert the element type as well. The cast stays if another layer reads the
// tensor between the two.
struct CastRelayoutFusionPass : Pass {
  bool Run(Graph& graph) override;
};

// Declares symmetric Int8 tensors as asymmetric, for backends that know only that type. The data
// stays the same: a symmetric tensor is an asymmetric one whose zero point is 0.
struct ConvertSymInt8ToAsymInt8Pass : Pass {
  bool Run(Graph& graph) override;
};

// Splits layers that read floats and write a single, quantised result: the layer then writes
// floats, and a QuantizeLayer behind it quantises them. A QuantizeLayer stays whole, and so do
// layers whose result the target can quantise on the way out.
struct QuantizationPass : Pass {
  explicit QuantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Splits layers that read quantised data and write a single result of floats: the layer then writes
// quantised data, and a DequantizeLayer behind it makes floats of it. A DequantizeLayer stays
// whole, and so do layers whose result the target can convert on the way out.
struct DequantizationPass : Pass {
  explicit DequantizationPass(compiler::TargetId::Kind targetKind) : target(targetKind) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
};

// Removes a RequantizeLayer behind some kinds of element-wise layers ("ewe"), such as a maximum or
// a ReLU. The element-wise layer then writes its result in the type of the RequantizeLayer's
// result.
//
// The RequantizeLayer stays if it changes the element size, or if another layer reads its operand,
// too. It also stays if the type of its operand may clamp numbers that the new type could hold,
// since the network may rely on this limit.
struct MergeRequantizeIntoEwePass : Pass {
  bool Run(Graph& graph) override;
};

// Tells what an accelerator's output stage can do. This is the hardware that converts the sums of a
// convolution or a fully connected layer to the type of its result.
struct OutputStage {
  using Query = std::function<bool(const Shape& input, const Shape& filter, const Shape& result)>;
  // Whether the output stage can convert sums of input times filter to the result's quantisation.
  Query canRequantize;
  // Whether the accumulator has too few bits for the sum that gives the largest possible result.
  // Small scales make this sum large: if input and filter have the scale 0.01, the result 100 comes
  // from the sum 1000000.
  Query exceedsAccumulator;
};

// Removes a conversion behind a convolution or a fully connected layer if the accelerator's output
// stage can do the same. The layer then writes its result in the type of the conversion's result.
//
// The conversion stays if another layer reads its operand, too. It also stays if the type of its
// operand can't hold all numbers of the new type, since the network may rely on this limit. For
// example, a type for numbers from 0 to 6 acts as a ReLU6.
struct MergeQuantizationRelatedOpsIntoConvPass : Pass {
  MergeQuantizationRelatedOpsIntoConvPass(compiler::TargetId::Kind targetKind, OutputStage stage)
      : target(targetKind), outputStage(std::move(stage)) {}
  bool Run(Graph& graph) override;

  compiler::TargetId::Kind target;
  OutputStage outputStage;
};

// Gives inputs, results and constant data the four axes N, H, W and C, for backends that support no
// other rank. Constant weights keep their shapes, and so do the tensors of layers that can't work
// on four axes.
struct NormalizeShapePass : Pass {
  bool Run(Graph& graph) override;
};

// Reshapes images that are only a few pixels high or wide, for example from 1 x 64 to 8 x 8,
// because the ZUNA accelerators prefer images that are neither flat nor long. It does so for layers
// that compute the same either way: 1 x 1 convolutions and global pools.
struct ReshapeHeightAndWidthPass : Pass {
  // Returns true if the layer is a global pool whose input may be reshaped. The window of a global
  // pool is the whole image. The pass asks about pools and about each BackendCustomLayer, since
  // this can be a pool, too.
  using Query = std::function<bool(const Layer&)>;
  explicit ReshapeHeightAndWidthPass(Query query) : isGlobalPooling(std::move(query)) {}
  bool Run(Graph& graph) override;

  Query isGlobalPooling;
};

// Some convolutions and fully connected layers read UInt8 data, but have constant weights of the
// type Int8Symmetric. Converts these weights to UInt8, so that data and weights have the same type.
struct LegalizeWeightPass : Pass {
  bool Run(Graph& graph) override;
};

// Moves conversions to just before the first layer that reads their result. Where many layers read
// a tensor, each in a quantisation of its own, all converted copies would otherwise take up memory
// at once.
//
// A conversion stays in its place if the first layer that reads its result is also a conversion, if
// no other layer reads its operand, or if it would have to cross a WaitLayer or WakeLayer.
struct PostponeConversionsPass : Pass {
  bool Run(Graph& graph) override;
};

}  // namespace quiren::qir
