#include "compiler/Compiler.h"
#include "compiler/ConstantFoldingPass.h"
#include "compiler/TargetRegistry.h"
#include "compiler/directcouple/ISPPass.h"
#include "compiler/graphite/GNOPass.h"
#include "qir/passes/Passes.h"

namespace quiren::compiler {
namespace {

// A place for what H2O may do to a network one day.
struct H2OPass : qir::ModulePass {
  const char* GetName() const override { return "H2OPass"; }
  bool Run(qir::Module&) override { return true; }
};

// For passes that ask whether a target takes the layers that they have in mind.
qir::SupportQuery MakeSupportQuery(const CompilerOptions& options) {
  return [&options, targets = std::make_shared<TargetList>()](const qir::Graph& graph) {
    if (targets->empty()) *targets = CreateTargets(options);
    return QuerySupportedLayers(*targets, graph);
  };
}

}  // namespace

qir::PassPipeline BuildQirPipeline(const CompilerOptions& options) {
  qir::PassPipeline pipeline{.name = "Compiler QIR Passes", .passes = {}};
  const bool basic = options.optimizationLevel >= 1;
  const bool full = options.optimizationLevel >= 2;
  const qir::SupportQuery isSupported = MakeSupportQuery(options);

  pipeline.Add<qir::ModuleInfoPass>();
  pipeline.Add<qir::LinearizeGraphPass>();
  pipeline.Add<qir::RelaxBiasScalePass>();
  if (options.parsed.Get<bool>("decompose-qlstmv2").value_or(false)) {
    pipeline.Add<qir::DecomposeQLSTMV2Pass>();
  }
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  if (basic && options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  if (basic) pipeline.Add<qir::MergePadIntoUsersPass>();
  if (full) pipeline.Add<ConstantFoldingPass>();
  if (full) pipeline.Add<qir::ConstantReductionPass>();
  if (options.RelaxFp32ViaBridging()) pipeline.Add<qir::ConvertFloat32ToFloat16Pass>();
  if (full) pipeline.Add<qir::RewritePatternPass>(isSupported);
  if (basic) pipeline.Add<qir::SinkMemoryOpPass>(isSupported);
  if (basic) pipeline.Add<qir::SimplifyGraphPass>(isSupported);
  if (basic && options.deadCodeElimination) pipeline.Add<qir::DeadCodeEliminationPass>();
  if (options.int8ToUInt8) pipeline.Add<qir::ConvertAsymInt8ToAsymUInt8Pass>();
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
