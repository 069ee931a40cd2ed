#include "common/Log.h"
#include "proprietary/backends/zuna/legalization/DummyConvolution.h"
#include "proprietary/backends/zuna/v1/passes/Passes.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "qir/Graph.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using qir::Tensor;

// Images with up to this many channels can lie in memory with different gaps between their pixels.
// For example, a pixel with 3 channels of 1 byte can take 4 bytes or 16 bytes.
constexpr uint32_t kFewChannels = 4;

bool HasFewChannels(const Tensor& tensor) {
  return !tensor.shape.empty() && tensor.shape.Back() <= kFewChannels;
}

// Returns whether the layer is a resize that only has tiles if there are small gaps between the
// pixels in memory. That can happen if it shrinks a large image of few channels, such as an 8-bit
// photo of 4000 x 3000 pixels to 400 x 300.
bool NeedsSmallGaps(const PassSettings& settings, const qir::Layer& layer) {
  return layer.Is<qir::ResizeBase>() && HasFewChannels(*layer.GetInput(0)) &&
         !TilingApiQuery(settings.target, settings.options, layer, {.excludeWideBlocks = true});
}

// Returns whether the layer can only read and write an image of few channels if the gaps between
// its pixels in memory have a certain size. This holds for a DepthToSpaceLayer, for some resizes
// and, on ZUNA 1.5 and 1.7, for a ReshapeLayer.
bool HasFixedGaps(const PassSettings& settings, const qir::Layer& layer) {
  return layer.Is<qir::DepthToSpaceLayer>() ||
         (settings.target <= TargetId::ZUNA_1_7 && layer.Is<qir::ReshapeLayer>()) ||
         NeedsSmallGaps(settings, layer);
}

// These two functions return whether the layer's input, or its result, must be copied. HasFixedGaps
// must be true for the layer. Other layers may need other gaps between the pixels in memory, but
// only for images of few channels, so only these need a copy. Only a ReshapeLayer needs a copy of
// an input of the network that no other layer reads, or of a result that is only an output of the
// network.
bool NeedsCopyOfInput(const qir::Layer& layer) {
  const Tensor& input = *layer.GetInput(0);
  const bool isOwnInput = input.IsInput() && input.HasSingleUse();
  return HasFewChannels(input) && (layer.Is<qir::ReshapeLayer>() || !isOwnInput);
}
bool NeedsCopyOfResult(const qir::Layer& layer) {
  const Tensor& output = *layer.GetOutput();
  return HasFewChannels(output) && (layer.Is<qir::ReshapeLayer>() || !IsOnlyGraphOutput(output));
}

// Adds a convolution that copies the tensor, by multiplying it by 1.
void CopyByConvolution(qir::GraphBuilder& builder, Tensor& tensor) {
  CreateDummyConv2D(builder, tensor.shape, &tensor, GetCopyingWeight(tensor.shape));
}

// Returns whether a reshape can change the gaps between pixels on all targets of the compilation.
// ZUNA 1.5 and 1.7 can't do that.
bool CanReshapeChangeGaps(const CompilerOptions& options) {
  return llvm::none_of(options.targets, [](TargetId::Kind target) {
    return target == TargetId::ZUNA_1_5 || target == TargetId::ZUNA_1_7;
  });
}

// Returns a list with a new layer that copies the input of `layer`, or an empty list if no copy is
// needed. `layer` can only read its input with certain gaps between the pixels in memory. The copy
// gets these gaps.
qir::LayerList MakeCopyOfInput(qir::Context& context, const qir::Layer& layer) {
  qir::LayerList copy;
  qir::GraphBuilder builder(context, copy, layer.origin);
  if (NeedsCopyOfInput(layer)) CopyByConvolution(builder, *layer.GetInput(0));
  return copy;
}

// Returns a list with a new layer that copies the result of `layer`, or an empty list if no copy is
// needed. `layer` can only write its result with certain gaps between the pixels in memory. The
// copy can have other gaps, if the layers that read it need them.
qir::LayerList MakeCopyOfResult(qir::Context& context, const qir::Layer& layer,
                                const CompilerOptions& options) {
  qir::LayerList copy;
  if (!NeedsCopyOfResult(layer)) return copy;

  qir::GraphBuilder builder(context, copy, layer.origin);
  Tensor& result = *layer.GetOutput();
  // Behind a resize, a later pass would remove the reshape, and let the resize write its result.
  const bool canReshape = layer.Is<qir::DepthToSpaceLayer>() && CanReshapeChangeGaps(options);
  if (canReshape) {
    builder.Create<qir::ReshapeLayer>(result.shape, &result);  // only copies, as the shape stays
  } else {
    CopyByConvolution(builder, result);
  }
  return copy;
}

bool CanRun(const qir::LayerList& layers, const PassSettings& settings) {
  return llvm::all_of(layers, [&](const qir::Layer& layer) {
    return TilingApiQuery(settings.target, settings.options, layer, {.excludeWideBlocks = true});
  });
}

// Inserts a layer that copies the input of `layer`, and lets `layer` read the copy.
void InsertBefore(qir::Graph& graph, qir::Layer& layer, qir::LayerList& copy) {
  Tensor* copiedInput = copy.front().GetOutput();
  graph.SpliceAll(PositionOf(&layer), copy);
  layer.SetInput(0, copiedInput);
}

// Inserts a layer that copies the result of `layer`. All other layers that read the result read the
// copy from now on.
void InsertBehind(qir::Graph& graph, qir::Layer& layer, qir::LayerList& copy) {
  qir::Layer& copyingLayer = copy.front();
  graph.SpliceAll(++PositionOf(&layer), copy);
  layer.GetOutput()->ReplaceUsesExcept(copyingLayer.GetOutput(), &copyingLayer);
}

// `layer` can only read and write images with certain gaps between their pixels in memory. Inserts
// layers that copy its input or its result, where other layers may need other gaps. If the
// accelerator can't run one of these copies, warns and inserts nothing.
void InsertCopies(DummyLayerPass& pass, qir::Graph& graph, qir::Layer& layer) {
  // A list is empty if no copy is needed.
  qir::LayerList inputCopy = MakeCopyOfInput(graph.GetContext(), layer);
  qir::LayerList resultCopy = MakeCopyOfResult(graph.GetContext(), layer, pass.settings.options);
  if (!CanRun(inputCopy, pass.settings) || !CanRun(resultCopy, pass.settings)) {
    return LogWarning("Fail to insert pitch bridging layers for {}", layer.GetKindName());
  }

  // Later passes may remove the copies again.
  for (const qir::Layer& copy : inputCopy) pass.dummies.insert(&copy);
  for (const qir::Layer& copy : resultCopy) pass.dummies.insert(&copy);
  if (!inputCopy.empty()) InsertBefore(graph, layer, inputCopy);
  if (!resultCopy.empty()) InsertBehind(graph, layer, resultCopy);
}

}  // namespace

// Some layers can only read and write tensors of few channels with certain gaps between the pixels
// in memory, and other layers may need other gaps. So this pass inserts layers in between that only
// copy the data and change the gaps.
bool InsertPitchBridgingLayersPass::Run(qir::Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    if (HasFixedGaps(settings, layer)) InsertCopies(*this, graph, layer);
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
