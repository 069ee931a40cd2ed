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

// Up to this number of channels, tensors have a layout of their own.
constexpr uint32_t kFewChannels = 4;

// Returns whether the tensor has the layout for few channels.
bool HasFewChannels(const Tensor& tensor) {
  return !tensor.shape.empty() && tensor.shape.Back() <= kFewChannels;
}

}  // namespace

// Inserts bridges before and behind layers that can't change the gaps between pixels from their
// input to their result. Tensors of up to four channels have other gaps than larger ones. A bridge
// is a convolution that multiplies by 1 or a plain copy, and changes the gaps instead.
bool InsertPitchBridgingLayersPass::Run(qir::Graph& graph) {
  const bool hasOldTarget = llvm::any_of(settings.options.targets, [](TargetId::Kind target) {
    return target == TargetId::ZUNA_1_5 || target == TargetId::ZUNA_1_7;
  });
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    // Only two kinds of layers need bridges, and one of them only on ZUNA 1.5 and 1.7.
    const bool rearrangesBlocks = layer.Is<qir::DepthToSpaceLayer>();
    const bool reshapes = settings.target <= TargetId::ZUNA_1_7 && layer.Is<qir::ReshapeLayer>();
    if (!rearrangesBlocks && !reshapes) continue;

    Tensor& input = *layer.GetInput(0);
    Tensor& output = *layer.GetOutput();
    // A DepthToSpaceLayer needs no bridge to an input or output of the network that no other layer
    // reads, since this tensor can have the gaps that the layer needs.
    const bool isOwnInput = input.IsInput() && input.HasSingleUse();
    const bool needsBridgeBefore = HasFewChannels(input) && !(rearrangesBlocks && isOwnInput);
    const bool needsBridgeBehind =
        HasFewChannels(output) && !(rearrangesBlocks && IsOnlyGraphOutput(output));

    qir::LayerList bridges;
    qir::GraphBuilder builder(graph.GetContext(), bridges, layer.origin);
    // A bridge is a convolution that multiplies by 1. Behind the layer, a plain copy is enough if
    // the network isn't compiled for ZUNA 1.5 or 1.7.
    const auto makeBridge = [&](Tensor& tensor, bool isConvolution) {
      return isConvolution
                 ? CreateDummyConv2D(builder, tensor.shape, &tensor, GetCopyingWeight(tensor.shape))
                 : builder.Create<qir::ReshapeLayer>(tensor.shape, &tensor)->GetOutput();
    };
    Tensor* bridgedInput = needsBridgeBefore ? makeBridge(input, /*isConvolution=*/true) : nullptr;
    Tensor* bridgedOutput = needsBridgeBehind ? makeBridge(output, hasOldTarget) : nullptr;
    const auto fits = [&](const qir::Layer& bridge) {
      return TilingApiQuery(settings.target, settings.options, bridge, {.excludeWideBlocks = true});
    };
    if (!llvm::all_of(bridges, fits)) {
      LogWarning("Fail to insert pitch bridging layers for {}", layer.GetKindName());
      continue;
    }

    for (const qir::Layer& bridge : bridges) dummies.insert(&bridge);
    if (bridgedInput) {
      graph.MoveBefore(PositionOf(&layer), bridges, bridgedInput->GetProducer());
      layer.SetInput(0, bridgedInput);
    }
    if (bridgedOutput) {
      const qir::Layer* bridge = bridgedOutput->GetProducer();
      graph.MoveBefore(position, bridges, bridgedOutput->GetProducer());
      output.ReplaceUsesExcept(bridgedOutput, bridge);
    }
  }
  return true;
}

}  // namespace quiren::zuna::V1_X
