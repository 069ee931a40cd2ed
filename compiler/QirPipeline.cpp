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

// Returns whether each layer of the graph can run on some target.
bool CanRunAll(const TargetList& targets, const qir::Graph& graph) {
  return AreAllTrue(QuerySupportedLayers(targets, graph));
}

// Returns whether `newLayers` may replace `oldLayers`. `targets` has the best target first. No work
// may move to a worse target, for instance from an accelerator to the CPU, unless one of the old
// layers can't run anywhere.
bool IsGoodReplacement(const TargetList& targets, const qir::Graph& oldLayers,
                       const qir::Graph& newLayers) {
  // Go through the targets, the best one first. If a target can run all new layers, allow the
  // replacement. If it can't, but can run at least one old layer, the replacement counts as a move
  // to a worse target.
  bool movesToWorseTarget = false;
  for (const auto& target : targets) {
    const bool runsAllNewLayers = AreAllTrue(target->GetSupportedOperations(newLayers));
    if (runsAllNewLayers) return true;
    movesToWorseTarget = llvm::is_contained(target->GetSupportedOperations(oldLayers), true);
    if (movesToWorseTarget) break;
  }

  // Refuse to move work to a worse target if all old layers can run as they are.
  if (movesToWorseTarget && CanRunAll(targets, oldLayers)) return false;
  return CanRunAll(targets, newLayers);
}

// Returns the targets that the compilation may use, the best one first.
TargetList CreateTargetsBestFirst(const CompilerOptions& options) {
  TargetList targets = CreateTargets(options);
  llvm::stable_sort(targets, [](const auto& a, const auto& b) { return IsPreferred(*a, *b); });
  return targets;
}

}  // namespace

// Returns the function by which passes ask whether they may replace layers by new ones. Each new
// layer must run on some target, and normally no work may move to a worse target, such as from an
// accelerator to the CPU.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options) {
  // All copies of the returned function share the list `targets`. It is empty until one of them is
  // called for the first time.
  const auto targets = std::make_shared<TargetList>();
  return [&options, targets](llvm::ArrayRef<const qir::Layer*> replaced,
                             const qir::Graph& replacement) {
    if (targets->empty()) *targets = CreateTargetsBestFirst(options);

    // Targets can only be asked about whole graphs, so copy the replaced layers into a new graph.
    qir::Graph replacedGraph(replacement.module);
    for (const qir::Layer* layer : replaced) {
      replacedGraph.PushBack(replacedGraph.GetContext().Clone(*layer));
    }
    return IsGoodReplacement(*targets, replacedGraph, replacement);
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

  // The passes below ask `isSupported` whether they may replace layers. If `isRelaxed` is true,
  // passes must only ask after ConvertFloat32ToFloat16Pass, since accelerators support some layers
  // only with 16-bit floats. While such a layer still has 32-bit floats, `isSupported` takes it for
  // work of the CPU, and could let a pass replace it by layers that accelerators never support.
  if (basic && isRelaxed) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  // MergePadIntoUsersPass may have run above already. Run it here, too, since ConstantFoldingPass
  // may have turned computed filters into constants in the meantime. Accelerators can run some
  // layers only if their filter is a constant.
  if (basic) pipeline.Add<qir::MergePadIntoUsersPass>(isSupported);
  if (full) pipeline.Add<qir::RewritePatternPass>(isSupported);
  if (basic) pipeline.Add<qir::SinkMemoryOpPass>(isSupported);
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  if (options.int8ToUInt8) {
    pipeline.Add<qir::ConvertAsymInt8ToAsymUInt8Pass>();
    // A conversion between Int8 and UInt8 can have UInt8 on both sides now, and no use.
    if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  }
  // RephraseLayersPass replaces layers by others, mostly because no target runs them. If a replaced
  // layer has only constant operands, such as a transposition of weights, the CPU may be able to
  // compute the new layers now. So constants are folded again.
  auto foldAgain = full ? std::make_unique<ConstantFoldingPass>() : nullptr;
  if (basic) pipeline.Add<qir::RephraseLayersPass>(isSupported, std::move(foldAgain));

  // If `deadCodeElimination` is true, remove layers whose results aren't read, even at optimisation
  // level 0: an accelerator may be unable to compute such results.
  if (options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  pipeline.Add<qir::LegalizeGraphPass<qir::IdentityLayer>>();

  // Passes that only some options or targets need, and finally ExtractPlanInfoPass, which always
  // runs.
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
