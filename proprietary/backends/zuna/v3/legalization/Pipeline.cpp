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

// Returns whether `a` should run after `b` if both could run next. If an earlier pass has numbered
// the branches of the graph, layers of the branch with the higher number run first.
bool RunsAfter(const qir::Layer& a, const qir::Layer& b) {
  const auto *first = a.annotations.Find("BranchId"), *second = b.annotations.Find("BranchId");
  return first && second && first->integer < second->integer;
}

}  // namespace

// Returns the passes that prepare a graph, so that each of its layers can be converted to
// operations of the engines. `fit` returns why ZUNA 3.0 can't run a layer, or an empty text if it
// can.
qir::PassPipeline MakeQirPipeline(const CompilerOptions& options, const LayerFit& fit) {
  // These functions tell, for example, whether the chip's buffers have room for a layer. Passes
  // that replace layers call them to choose among possible replacements.
  const BufferQuestions questions = MakeBufferQuestions(fit);
  // SimplifyGraphPass only keeps a change if ZUNA 3.0 can run all layers of the simpler graph.
  const auto fitsAll = [fit](llvm::ArrayRef<const qir::Layer*>, const qir::Graph& simpler) {
    return llvm::all_of(simpler, [&](const qir::Layer& layer) { return fit(layer).empty(); });
  };
  qir::PassPipeline pipeline{.name = "ZUNA QIR Passes", .passes = {}};

  // Reorder and replace layers so that the engines can compute them. Add separate layers for
  // rescaling where an engine can't rescale values while it computes a layer.
  pipeline.Add<SinkMemoryOpPass>();
  pipeline.Add<qir::MergeRequantizeIntoEwePass>();
  pipeline.Add<RequantizationPass>();
  pipeline.Add<CanonicalizeGraphPass>(options, questions);
  pipeline.Add<FCLikeConv2DToFCPass>(questions);
  pipeline.Add<ConstantFoldingPass>();

  // Add separate layers for conversions between integers and floats where an engine can't convert
  // values while it computes a layer.
  pipeline.Add<qir::QuantizationPass>(kTarget);
  pipeline.Add<qir::DequantizationPass>(kTarget);

  // The passes above can add layers. So rescale, replace and fold once more, for these layers.
  pipeline.Add<RequantizationPass>();
  pipeline.Add<CanonicalizeGraphPass>(options, questions);
  pipeline.Add<ConstantFoldingPass>();
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();

  // Let the graph suit the engines better: reshape flat images, remove layers that aren't needed,
  // and let convolutions do the conversions behind them. SinkMemoryOpPass runs again for the layers
  // that have been added since its first run, such as these reshapes. It brings reshapes and
  // similar layers next to each other, so that SimplifyGraphPass can remove more of them.
  pipeline.Add<qir::ReshapeHeightAndWidthPass>(
      [](const qir::Layer& layer) { return IsGlobalPooling(layer, PoolWindowLimits); });
  pipeline.Add<SinkMemoryOpPass>();
  pipeline.Add<qir::SimplifyGraphPass>(fitsAll);
  pipeline.Add<qir::MergeQuantizationRelatedOpsIntoConvPass>(kTarget, MakeOutputStage(kTarget));

  // Choose the order of the layers. Then convert constant Int8 filters for UInt8 data to UInt8, and
  // insert a copy for each output of the graph that no layer computes.
  pipeline.Add<qir::LinearizeGraphPass>(RunsAfter);
  pipeline.Add<qir::PostponeConversionsPass>();
  pipeline.Add<qir::LegalizeWeightPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::LoadLayer>>();
  return pipeline;
}

}  // namespace quiren::zuna::V3_0
