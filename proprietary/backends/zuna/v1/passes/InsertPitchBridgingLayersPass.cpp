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

bool HasFewChannels(const Tensor& tensor) {
  return !tensor.shape.empty() && tensor.shape.Back() <= kFewChannels;
}

}  // namespace

bool InsertPitchBridgingLayersPass::Run(qir::Graph& graph) {
  const bool hasOldTarget = llvm::any_of(settings.options.targets, [](TargetId::Kind target) {
    return target == TargetId::ZUNA_1_5 || target == TargetId::ZUNA_1_7;
  });
  for (auto position = graph.begin(); position != graph.end();) {
    qir::Layer& layer = *position++;
    const bool rearrangesBlocks = layer.Is<qir::DepthToSpaceLayer>();
    const bool reshapes = settings.target <= TargetId::ZUNA_1_7 && layer.Is<qir::ReshapeLayer>();
    if (!rearrangesBlocks && !reshapes) continue;
    Tensor& input = *layer.GetInput(0);
    Tensor& output = *layer.GetOutput();
    // Inputs and outputs of the network can have the layout that this layer needs, unless other
    // layers read them, too.
    const bool isOwnInput = input.IsInput() && input.HasSingleUse();
    const bool needsBridgeBefore = HasFewChannels(input) && !(rearrangesBlocks && isOwnInput);
    const bool needsBridgeBehind =
        HasFewChannels(output) && !(rearrangesBlocks && IsOnlyGraphOutput(output));

    qir::LayerList bridges;
    qir::GraphBuilder builder(graph.GetContext(), bridges, layer.origin);
    // A copy can add gaps between pixels, but only a convolution can remove them.
    const auto makeBridge = [&](Tensor& tensor, bool isConvolution) {
      return isConvolution
                 ? CreateDummyConv2D(builder, tensor.shape, &tensor, GetCopyingWeight(tensor.shape))
                 : builder.Create<qir::ReshapeLayer>(tensor.shape, &tensor)->GetOutput();
    };
    Tensor* bridgedInput = needsBridgeBefore ? makeBridge(input, /*isConvolution=*/true) : nullptr;
    Tensor* bridgedOutput = needsBridgeBehind ? makeBridge(output, hasOldTarget) : nullptr;
    const auto fits = [&](const qir::Layer& bridge) {
      return TilingApiQuery(settings.target, settings.options, bridge,
                            {.excludeSmallBlocks = true});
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
