#include "proprietary/backends/zuna/v3/passes/Pipeline.h"

#include <mlir/IR/Verifier.h>
#include <mlir/Transforms/Passes.h>

#include "common/Log.h"
#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v3/conversion/QIRToZUNAPass.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "proprietary/backends/zuna/v3/tiling/TileSearch.h"
#include "qir/mlir/MLIRImportVisitor.h"

namespace quiren::zuna::V3_0 {
namespace {

ConversionOptions GetConversionOptions(const CompilerOptions& options) {
  ConversionOptions conversion;
  conversion.preferLargeAcc = options.parsed.Get<uint8_t>("prefer-large-acc").value_or(0) != 0;
  conversion.enableConcatFusion = options.optimizationLevel >= 3;
  conversion.fitsConvolutionBuffer = GetWgtMemoryRequests;
  return conversion;
}

DispatchSearch GetDispatchSearch(const CompilerOptions& options) {
  DispatchSearch search;
  search.population = options.parsed.Get<uint32_t>("ga-population-num").value_or(search.population);
  search.generations =
      options.parsed.Get<uint32_t>("ga-generation-num").value_or(search.generations);
  if (options.optimizeForBandwidth && !options.parsed.Given("ga-generation-num")) {
    search.generations = 20;
  }
  return search;
}

void ReportCopies(mlir::ModuleOp module) {
  using namespace mlir::zuna::V3_0;
  uint32_t flows = 0, copies = 0;
  module.walk([&](FlowIndicatorOp flow) {
    ++flows;
    copies += llvm::all_of(flow->getBlock()->without_terminator(), [](mlir::Operation& op) {
      return mlir::isa<SbldCfgOp, SbldAct1Op, SteOp, WakeUpOp>(op);
    });
  });
  LogInfo("{} of {} flows only copy tensors", copies, flows);
}

}  // namespace

void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores) {
  const uint32_t level = options.optimizationLevel;
  const bool savesBandwidth = options.optimizeForBandwidth;
  const bool isPruned = options.parsed.Given("zuna-wt-pruned");

  manager.addPass(CreateQIRToZUNAPass(GetConversionOptions(options)));
  auto& first = manager.nest<mlir::func::FuncOp>();
  first.addPass(CreateLegalizeZUNAPass());
  first.addPass(CreateDCEPass());
  manager.addPass(mlir::createCanonicalizerPass());

  auto& second = manager.nest<mlir::func::FuncOp>();
  second.addPass(CreateDCEPass());
  second.addPass(CreateBlockSchedulingPass());
  second.addPass(CreateDCEPass());
  second.addPass(CreateBufferMaterializationPass(level, /*isSecondRun=*/false));
  second.addPass(CreateFilterAnalysisPass(isPruned));
  second.addPass(CreateDLFPass(level));
  second.addPass(CreateCfldCfgPostProcessingPass());
  second.addPass(CreateDCEPass());
  second.addPass(CreateBufferMaterializationPass(level, /*isSecondRun=*/true));
  second.addPass(CreateTilingPass());
  second.addPass(CreateFlowIOLegalizationPass(level));
  second.addPass(CreateDCEPass());
  second.addPass(CreateTilingPass());
  if (!options.parsed.Given("zuna-no-wt-early-start")) {
    second.addPass(CreateAnnotateWgtEarlyStartPass());
  }
  manager.addPass(CreateFilterRepackingPass());

  auto& third = manager.nest<mlir::func::FuncOp>();
  third.addPass(CreateConstantMergePass());
  third.addPass(CreateDCEPass());
  third.addPass(CreateFlowDispatchPass(cores, GetDispatchSearch(options),
                                       /*reorders=*/level >= 3 && !savesBandwidth));
  if (cores > 1) third.addPass(CreateInsertHSEOperationsPass(cores, savesBandwidth));
  third.addPass(CreateDependencyAnalysisPass());
  third.addPass(CreateWaitFlowAnalysisPass(cores));
}

mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores) {
  const mlir::ScopedDiagnosticHandler handler(&context, [](mlir::Diagnostic& diagnostic) {
    if (diagnostic.getSeverity() == mlir::DiagnosticSeverity::Error) {
      LogError("{}", diagnostic.str());
    }
  });
  auto module = qir::ImportModule(context, graph);
  if (!module) return nullptr;
  mlir::PassManager manager(&context);
  manager.enableVerifier(false);  // behind each pass: the tests do that
  AddPasses(manager, options, cores);
  if (failed(manager.run(*module)) || failed(mlir::verify(*module))) return nullptr;
  if (options.parsed.Given("report-dummy-dma")) ReportCopies(*module);
  return module;
}

}  // namespace quiren::zuna::V3_0
