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

// Decides whether SimplifyGraphPass may replace some layers by `simplified`. A command can
// transpose larger batches than it can reshape, so a reshape in place of a transposition may be
// impossible.
static bool AreReshapesSupported(llvm::ArrayRef<const qir::Layer*>, const qir::Graph& simplified) {
  return llvm::all_of(simplified, [](const qir::Layer& layer) {
    return !layer.Is<qir::ReshapeLayer>() ||
           (IsReshapeDimensionSupported(layer, kMaxBatch) &&
            qir::NormalizeTo4D(layer.GetOutput()->shape)[0] <= kMaxBatch);
  });
}

// Decides whether ReshapeHeightAndWidthPass may reshape the image of a pool. With other
// proportions, it may be too wide for a moving window, so the pool must cover the whole image. Then
// it is computed in tiles of 16 channels, of which a command can have 255.
static bool IsReshapablePool(const qir::Layer& layer) {
  constexpr uint32_t kMaxTiles = 255, kTileChannels = 16;
  return IsGlobalPooling(layer, PoolWindowLimits) &&
         layer.GetOutput()->shape.Back() <= kMaxTiles * kTileChannels;
}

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

std::unordered_set<const qir::Layer*> FindDummyLayers(const qir::PassList& completed) {
  std::unordered_set<const qir::Layer*> result;
  for (const auto& pass : completed) {
    const auto* inserted = dynamic_cast<const DummyLayerPass*>(pass.get());
    if (inserted) result.insert(inserted->dummies.begin(), inserted->dummies.end());
  }
  return result;
}

}  // namespace quiren::zuna::V1_X
