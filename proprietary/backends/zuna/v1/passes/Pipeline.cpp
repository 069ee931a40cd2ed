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

// Commands transpose more pictures than they reshape.
static bool HasFewPictures(llvm::ArrayRef<const qir::Layer*>, const qir::Graph& simpler) {
  return llvm::all_of(simpler, [](const qir::Layer& layer) {
    return !layer.Is<qir::ReshapeLayer>() ||
           (IsReshapeDimensionSupported(layer, kMaxBatch) &&
            qir::NormalizeTo4D(layer.GetOutput()->shape)[0] <= kMaxBatch);
  });
}

// In other proportions, the picture may be too wide for a window that moves. One that covers it all
// takes 16 channels at a time, and commands count no further than 255.
static bool IsReshapablePool(const qir::Layer& layer) {
  return IsGlobalPooling(layer, PoolWindowLimits) && layer.GetOutput()->shape.Back() <= 255 * 16;
}

qir::PassPipeline MakeQirPipeline(TargetId::Kind target, const CompilerOptions& options) {
  const PassSettings settings{target, options, MakeBufferQuestions(target, options)};
  qir::PassPipeline pipeline{.name = "ZUNA QIR Passes", .passes = {}};

  pipeline.Add<qir::MergeRequantizeIntoEwePass>();
  pipeline.Add<qir::MergeQuantizationRelatedOpsIntoConvPass>(target, MakeOutputStage(target));
  pipeline.Add<RequantizationPass>(target);
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<CanonicalizeGraphPass>(settings);
  // What this makes may still have to be requantised, or to become a fully connected layer.
  if (options.softwareDeconv) {
    pipeline.Add<TransposeConvPass>();
    pipeline.Add<CanonicalizeGraphPass>(settings);
  }
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<qir::NormalizeShapePass>();
  pipeline.Add<qir::SimplifyGraphPass>(HasFewPictures);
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
  pipeline.Add<qir::SimplifyGraphPass>(HasFewPictures);
  if (target != TargetId::ZUNA_2_1 && !compiler::graphite::GetAgentNames(options).empty()) {
    pipeline.Add<GNOPass>(target, options);
  }
  pipeline.Add<CanonicalizeGraphPass>(settings);
  pipeline.Add<qir::LinearizeGraphPass>();
  pipeline.Add<qir::PostponeConversionsPass>();
  pipeline.Add<BaselineOperationFusionPass>(settings);
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::NormalizeShapePass>();
  pipeline.Add<qir::SimplifyGraphPass>(HasFewPictures);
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
