#include "compiler/Compiler.h"
#include "compiler/ConstantFoldingPass.h"
#include "compiler/TargetRegistry.h"
#include "compiler/directcouple/ISPPass.h"
#include "compiler/graphite/GNOPass.h"
#include "compiler/planner/TargetEvaluator.h"
#include "qir/passes/Passes.h"

namespace quiren::compiler {
namespace {

// Changes nothing. Profiles and logs name this pass when the option "h2o-enable" is given.
struct H2OPass : qir::ModulePass {
  bool Run(qir::Module&) override { return true; }
};

bool AreAllTrue(const std::vector<bool>& answers) { return !llvm::is_contained(answers, false); }

// A qir::SupportQuery that allows no replacement.
bool RefuseAll(llvm::ArrayRef<const qir::Layer*>, const qir::Graph&) { return false; }

}  // namespace

// Returns the function by which passes ask whether they may replace layers by new ones. They may if
// no work moves to a worse target, for instance from an accelerator to the CPU. So look at the best
// target that runs any of the replaced layers: that target, or a better one, must run all new
// layers. But if there is a replaced layer that no target runs, the new layers may run on any
// targets.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options) {
  return [&options, targets = std::make_shared<TargetList>()](
             llvm::ArrayRef<const qir::Layer*> replaced, const qir::Graph& replacement) {
    if (targets->empty()) {  // this is the first question: make the targets, the best one first
      *targets = CreateTargets(options);
      llvm::stable_sort(*targets, [](auto& a, auto& b) { return IsPreferred(*a, *b); });
    }

    // A target can only be asked about graphs, so make one of the replaced layers.
    qir::Graph replacedGraph(replacement.module);
    for (const qir::Layer* layer : replaced) {
      replacedGraph.PushBack(replacedGraph.GetContext().Clone(*layer));
    }

    for (const auto& target : *targets) {
      if (AreAllTrue(target->GetSupportedOperations(replacement))) return true;

      // Neither this target nor a better one runs all new layers. If it runs no replaced layer
      // either, a worse target may run the new ones.
      const bool runsReplacedLayer =
          llvm::is_contained(target->GetSupportedOperations(replacedGraph), true);
      if (!runsReplacedLayer) continue;

      // Work would move to a worse target. Refuse that if every replaced layer can run somewhere.
      const bool canRunReplaced = AreAllTrue(QuerySupportedLayers(*targets, replacedGraph));
      if (canRunReplaced) return false;
    }
    // There is a replaced layer that can't run anywhere, so the new ones may run on any targets.
    return AreAllTrue(QuerySupportedLayers(*targets, replacement));
  };
}

qir::PassPipeline BuildQirPipeline(const CompilerOptions& options) {
  qir::PassPipeline pipeline{.name = "Compiler QIR Passes", .passes = {}};
  const bool basic = options.optimizationLevel >= 1;
  const bool full = options.optimizationLevel >= 2;
  const bool isRelaxed = options.RelaxFp32ViaBridging();
  const qir::SupportQuery isSupported = MakeSupportQuery(options);

  pipeline.Add<qir::ModuleInfoPass>();
  pipeline.Add<qir::LinearizeGraphPass>();
  pipeline.Add<qir::RelaxBiasScalePass>();
  if (options.parsed.Get<bool>("decompose-qlstmv2").value_or(false)) {
    pipeline.Add<qir::DecomposeQLSTMV2Pass>();
  }
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isRelaxed ? RefuseAll : isSupported);
  if (basic && options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  if (basic && !isRelaxed) pipeline.Add<qir::MergePadIntoUsersPass>(isSupported);
  if (full) pipeline.Add<ConstantFoldingPass>();
  if (full) pipeline.Add<qir::ConstantReductionPass>();
  if (isRelaxed) pipeline.Add<qir::ConvertFloat32ToFloat16Pass>();

  // If 32-bit floats become 16-bit floats, passes may ask `isSupported` only from here on. Before,
  // an accelerator that computes 16-bit floats would support no layer of the network, so new layers
  // for the CPU would be allowed.
  if (basic && isRelaxed) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  // If 32-bit floats stay as they are, MergePadIntoUsersPass has run already. It is needed again,
  // since accelerators want constant filters, and ConstantFoldingPass may have made some constant.
  if (basic) pipeline.Add<qir::MergePadIntoUsersPass>(isSupported);
  if (full) pipeline.Add<qir::RewritePatternPass>(isSupported);
  if (basic) pipeline.Add<qir::SinkMemoryOpPass>(isSupported);
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  if (options.int8ToUInt8) pipeline.Add<qir::ConvertAsymInt8ToAsymUInt8Pass>();
  // RephraseLayersPass replaces layers by others, mostly because no target runs them. If a replaced
  // layer has only constant operands, such as a transposition of weights, the CPU may be able to
  // compute the new layers now. So constants are folded again.
  auto foldAgain = full ? std::make_unique<ConstantFoldingPass>() : nullptr;
  if (basic) pipeline.Add<qir::RephraseLayersPass>(isSupported, std::move(foldAgain));

  // Needed on every level: an accelerator may be unable to compute results that no layer reads.
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::IdentityLayer>>();

  // Passes that only some options or targets need.
  if (options.parsed.Given("h2o-enable")) pipeline.Add<H2OPass>();
  if (llvm::is_contained(options.targets, TargetId::ZUNA_3_0) &&
      !graphite::GetAgentNames(options).empty()) {
    pipeline.Add<graphite::GNOPass>(options, isSupported);
  }
  const auto couplings = ParseDirectCoupleModes(options);
  if (couplings.contains(DirectCoupleMode::kIsp) && !couplings.contains(DirectCoupleMode::kInit)) {
    pipeline.Add<ISPPass>(options);
  }
  pipeline.Add<qir::ExtractPlanInfoPass>();
  return pipeline;
}

}  // namespace quiren::compiler
