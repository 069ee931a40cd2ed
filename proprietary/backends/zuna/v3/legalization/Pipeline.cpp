#include "proprietary/backends/zuna/v3/legalization/Pipeline.h"

#include "compiler/CompilerOptions.h"
#include "compiler/ConstantFoldingPass.h"
#include "proprietary/backends/zuna/OutputStage.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/v3/legalization/Passes.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::ConstantFoldingPass;
constexpr auto kTarget = compiler::TargetId::ZUNA_3_0;

// An earlier pass numbers the branches of a graph. They run in this order.
bool IsEarlierBranch(const qir::Layer& a, const qir::Layer& b) {
  const auto *first = a.annotations.Find("BranchId"), *second = b.annotations.Find("BranchId");
  return first && second && first->integer < second->integer;
}

}  // namespace

qir::PassPipeline MakeQirPipeline(const CompilerOptions& options, const LayerFit& fit) {
  const BufferQuestions questions = MakeBufferQuestions(fit);
  const auto fitsAll = [fit](llvm::ArrayRef<const qir::Layer*>, const qir::Graph& simpler) {
    return llvm::all_of(simpler, [&](const qir::Layer& layer) { return fit(layer).empty(); });
  };
  qir::PassPipeline pipeline{.name = "ZUNA QIR Passes", .passes = {}};
  pipeline.Add<SinkMemoryOpPass>();
  pipeline.Add<qir::MergeRequantizeIntoEwePass>();
  pipeline.Add<RequantizationPass>();
  pipeline.Add<CanonicalizeGraphPass>(options, questions);
  pipeline.Add<FCLikeConv2DToFCPass>(questions);
  pipeline.Add<ConstantFoldingPass>();
  pipeline.Add<qir::QuantizationPass>(kTarget);
  pipeline.Add<qir::DequantizationPass>(kTarget);
  pipeline.Add<RequantizationPass>();
  // The passes above also add layers that have no conversion.
  pipeline.Add<CanonicalizeGraphPass>(options, questions);
  pipeline.Add<ConstantFoldingPass>();
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::ReshapeHeightAndWidthPass>(
      [](const qir::Layer& layer) { return IsGlobalPooling(layer, PoolWindowLimits); });
  pipeline.Add<SinkMemoryOpPass>();
  pipeline.Add<qir::SimplifyGraphPass>(fitsAll);
  pipeline.Add<qir::MergeQuantizationRelatedOpsIntoConvPass>(kTarget, MakeOutputStage(kTarget));
  pipeline.Add<qir::LinearizeGraphPass>(IsEarlierBranch);
  pipeline.Add<qir::PostponeConversionsPass>();
  pipeline.Add<qir::LegalizeWeightPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::LoadLayer>>();
  return pipeline;
}

}  // namespace quiren::zuna::V3_0
