#include "proprietary/backends/zuna/v1/passes/Pipeline.h"

#include "compiler/ConstantFoldingPass.h"
#include "proprietary/backends/zuna/OperandLimits.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/graphite/GNOPass.h"
#include "proprietary/backends/zuna/v1/tiling/TilingApi.h"
#include "qir/passes/Passes.h"

namespace quiren::zuna::V1_X {

using compiler::ConstantFoldingPass;
using compiler::TargetId;

// Returns whether the accelerator can run all reshapes in `simplified`. SimplifyGraphPass calls
// this function before it replaces layers by those of `simplified`, for example a transposition by
// a reshape.
static bool AreReshapesSupported(llvm::ArrayRef<const qir::Layer*>, const qir::Graph& simplified) {
  return llvm::all_of(simplified, [](const qir::Layer& layer) {
    return !layer.Is<qir::ReshapeLayer>() ||
           (IsReshapeDimensionSupported(layer, kMaxBatch) &&
            qir::NormalizeTo4D(layer.GetOutput()->shape)[0] <= kMaxBatch);
  });
}

// Returns whether ReshapeHeightAndWidthPass may change the height and width of this pool's input.
// The pool's window must cover the whole image, and the pool can have up to 255 * 16 channels.
//
// The pass changes the window together with the image. If the new window is too wide or too high
// for the engine to move it, the engine needs its global mode. In this mode, a tile can be limited
// to 16 channels, and there can be up to 255 tiles along the channels.
static bool IsReshapablePool(const qir::Layer& layer) {
  constexpr uint32_t kMaxTiles = 255, kTileChannels = 16;  // tiles along the channels
  return IsGlobalPooling(layer, PoolWindowLimits) &&
         layer.GetOutput()->shape.Back() <= kMaxTiles * kTileChannels;
}

// Returns the passes that prepare a graph for the accelerator, in the order in which they run. The
// last one makes commands of the graph.
qir::PassPipeline MakeQirPipeline(TargetId::Kind target, const CompilerOptions& options) {
  const PassSettings settings{target, options, MakeBufferQuestions(target, options)};
  qir::PassPipeline pipeline{.name = "ZUNA QIR Passes", .passes = {}};

  pipeline.Add<qir::MergeRequantizeIntoEwePass>();
  pipeline.Add<qir::MergeQuantizationRelatedOpsIntoConvPass>(target, MakeOutputStage(target));
  pipeline.Add<RequantizationPass>(target);
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<CanonicalizeGraphPass>(settings);
  // TransposeConvPass makes plain convolutions. It must come before the passes that requantise
  // these, or make fully connected layers of them.
  if (options.softwareDeconv) {
    pipeline.Add<TransposeConvPass>();
    pipeline.Add<CanonicalizeGraphPass>(settings);
  }
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<qir::NormalizeShapePass>();
  pipeline.Add<qir::SimplifyGraphPass>(AreReshapesSupported);
  pipeline.Add<qir::QuantizationPass>(target);
  pipeline.Add<qir::DequantizationPass>(target);
  pipeline.Add<RequantizationPass>(target);
  if (options.trimIOAlignment && llvm::is_contained(options.targets, TargetId::EDMA_2_0)) {
    pipeline.Add<InsertDummyConv2DAtIOPass>(settings);
  }
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<CanonicalizeGraphPass>(settings);
  pipeline.Add<qir::LegalizeWeightPass>();
  pipeline.Add<DWConv2DDynamicWeightRepackPass>(target);
  pipeline.Add<FCLikeConv2DToFCPass>(settings);
  if (target >= TargetId::ZUNA_2_0) pipeline.Add<Conv2DDynamicWeightRepackPass>();
  if (target == TargetId::ZUNA_1_5) pipeline.Add<FCActZeroSkippingWorkaroundPass>();
  pipeline.Add<qir::ReshapeHeightAndWidthPass>(IsReshapablePool);
  pipeline.Add<qir::SimplifyGraphPass>(AreReshapesSupported);
  if (target != TargetId::ZUNA_2_1 && !compiler::graphite::GetAgentNames(options).empty()) {
    pipeline.Add<GNOPass>(target, options);
  }
  pipeline.Add<CanonicalizeGraphPass>(settings);
  pipeline.Add<qir::LinearizeGraphPass>();
  pipeline.Add<qir::PostponeConversionsPass>();
  pipeline.Add<BaselineOperationFusionPass>(settings);
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::NormalizeShapePass>();
  pipeline.Add<qir::SimplifyGraphPass>(AreReshapesSupported);
  pipeline.Add<InsertPitchBridgingLayersPass>(settings);
  pipeline.Add<LoadFusionPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::LoadLayer>>();
  pipeline.Add<ci::LowerQirToCommandInfoPass>(target);
  return pipeline;
}

// Returns the layers that only change how a tensor lies in memory, such as convolutions that
// multiply by 1. Passes have inserted them. Later passes over the commands may remove them again.
std::unordered_set<const qir::Layer*> FindDummyLayers(const qir::PassList& completed) {
  std::unordered_set<const qir::Layer*> result;
  for (const auto& pass : completed) {
    const auto* inserted = dynamic_cast<const DummyLayerPass*>(pass.get());
    if (inserted) result.insert(inserted->dummies.begin(), inserted->dummies.end());
  }
  return result;
}

}  // namespace quiren::zuna::V1_X
