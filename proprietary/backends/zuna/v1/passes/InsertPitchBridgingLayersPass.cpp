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

bool IsNarrow(const Tensor& tensor) { return !tensor.shape.empty() && tensor.shape.Back() <= 4; }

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
    // Whoever shares an input of the network may want another layout.
    const bool isOwnInput = input.IsInput() && input.HasSingleUse();
    const bool before = IsNarrow(input) && !(rearrangesBlocks && isOwnInput);
    const bool behind = IsNarrow(output) && !(rearrangesBlocks && IsOnlyGraphOutput(output));

    qir::LayerList bridges;
    qir::GraphBuilder builder(graph.GetContext(), bridges, layer.origin);
    // A copy can make room behind each pixel, but only a convolution takes it away.
    const auto make = [&](Tensor& tensor, bool convolves) {
      return convolves
                 ? CreateDummyConv2D(builder, tensor.shape, &tensor, GetCopyingWeight(tensor.shape))
                 : builder.Create<qir::ReshapeLayer>(tensor.shape, &tensor)->GetOutput();
    };
    Tensor* bridgedInput = before ? make(input, true) : nullptr;
    Tensor* bridgedOutput = behind ? make(output, hasOldTarget) : nullptr;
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
