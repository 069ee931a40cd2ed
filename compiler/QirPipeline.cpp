#include "compiler/Compiler.h"
#include "compiler/ConstantFoldingPass.h"
#include "compiler/TargetRegistry.h"
#include "compiler/directcouple/ISPPass.h"
#include "compiler/graphite/GNOPass.h"
#include "compiler/planner/TargetEvaluator.h"
#include "qir/passes/Passes.h"

namespace quiren::compiler {
namespace {

// A place for what H2O may do to a network one day.
struct H2OPass : qir::ModulePass {
  bool Run(qir::Module&) override { return true; }
};

bool All(const std::vector<bool>& answers) { return !llvm::is_contained(answers, false); }

bool RefuseAll(llvm::ArrayRef<const qir::Layer*>, const qir::Graph&) { return false; }

}  // namespace

// The new layers have to run where the best of the old ones would, or on a better target: none
// moves from an accelerator to the processor. Where an old one runs nowhere, any target will do.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options) {
  return [&options, targets = std::make_shared<TargetList>()](
             llvm::ArrayRef<const qir::Layer*> replaced, const qir::Graph& replacement) {
    if (targets->empty()) {
      *targets = CreateTargets(options);
      llvm::stable_sort(*targets, [](auto& a, auto& b) { return IsPreferred(*a, *b); });
    }
    qir::Graph copies(replacement.module);
    for (const qir::Layer* layer : replaced) copies.PushBack(copies.GetContext().Clone(*layer));
    for (const auto& target : *targets) {
      if (All(target->GetSupportedOperations(replacement))) return true;
      if (llvm::is_contained(target->GetSupportedOperations(copies), true) &&
          All(QuerySupportedLayers(*targets, copies))) {
        return false;
      }
    }
    return All(QuerySupportedLayers(*targets, replacement));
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
  // Passes that ask about layers skip a relaxed network until here. Before its types change, an
  // accelerator for halves takes none of it, and the processor would get all that they put into it.
  if (basic && isRelaxed) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  // For other networks once more: accelerators want constant filters, and some are only now.
  if (basic) pipeline.Add<qir::MergePadIntoUsersPass>(isSupported);
  if (full) pipeline.Add<qir::RewritePatternPass>(isSupported);
  if (basic) pipeline.Add<qir::SinkMemoryOpPass>(isSupported);
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  if (options.int8ToUInt8) pipeline.Add<qir::ConvertAsymInt8ToAsymUInt8Pass>();
  // The processor computes some constants only in other words, such as transposed weights.
  auto foldAgain = full ? std::make_unique<ConstantFoldingPass>() : nullptr;
  if (basic) pipeline.Add<qir::RephraseLayersPass>(isSupported, std::move(foldAgain));
  // Whatever the level: an accelerator may have no code for results that nobody reads.
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::IdentityLayer>>();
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
