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

// Returns the settings for the conversion of layers into flows. They follow from the user's
// options.
ConversionOptions GetConversionOptions(const CompilerOptions& options) {
  ConversionOptions conversion;
  conversion.preferLargeAcc = options.parsed.Get<uint8_t>("prefer-large-acc").value_or(0) != 0;
  conversion.enableConcatFusion = options.optimizationLevel >= 3;
  conversion.fitsConvolutionBuffer = GetWgtMemoryRequests;
  return conversion;
}

// Returns how long to search for a good distribution of flows among the cores. Two compiler options
// set this. Without "ga-generation-num", there is only a search if the user wants to save
// bandwidth.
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

// Logs how many flows there are, and how many of them only copy a tensor. The compiler option
// "report-dummy-dma" asks for this.
void ReportCopies(mlir::ModuleOp module) {
  using namespace mlir::zuna::V3_0;
  uint32_t numFlows = 0, numCopies = 0;
  module.walk([&](FlowIndicatorOp flow) {
    ++numFlows;
    numCopies += llvm::all_of(flow->getBlock()->without_terminator(), [](mlir::Operation& op) {
      return mlir::isa<SbldCfgOp, SbldAct1Op, SteOp, WakeUpOp>(op);
    });
  });
  LogInfo("{} of {} flows only copy tensors", numCopies, numFlows);
}

}  // namespace

// Adds the passes that turn the layers of a network into flows. A flow is a block with operations
// for ZUNA's engines, and runs on one core. Afterwards each flow has a core and tiles that fit on
// the chip, and each tensor has a buffer, but no address yet. `cores` is the number of cores.
void AddPasses(mlir::PassManager& manager, const CompilerOptions& options, uint32_t cores) {
  const uint32_t level = options.optimizationLevel;
  const bool savesBandwidth = options.optimizeForBandwidth;
  const bool isPruned = options.parsed.Given("zuna-wt-pruned");

  // Layers become flows, that is, blocks whose operations run on ZUNA's engines.
  manager.addPass(CreateQIRToZUNAPass(GetConversionOptions(options)));
  auto& conversion = manager.nest<mlir::func::FuncOp>();
  conversion.addPass(CreateLegalizeZUNAPass());
  conversion.addPass(CreateDCEPass());
  manager.addPass(mlir::createCanonicalizerPass());

  // Each tensor gets a buffer in memory. Before that, operations that only describe tensors move to
  // the flows that need them, and unused operations are removed.
  auto& tiling = manager.nest<mlir::func::FuncOp>();
  tiling.addPass(CreateDCEPass());
  tiling.addPass(CreateBlockSchedulingPass());
  tiling.addPass(CreateDCEPass());
  tiling.addPass(CreateBufferMaterializationPass(level, /*isSecondRun=*/false));

  // DLFPass joins flows and finds tiles for them. Two later passes insert flows that copy tensors.
  // After each of the two, the tiling pass finds tiles for the new flows.
  tiling.addPass(CreateFilterAnalysisPass(isPruned));
  tiling.addPass(CreateDLFPass(level));
  tiling.addPass(CreateCfldCfgPostProcessingPass());
  tiling.addPass(CreateDCEPass());
  tiling.addPass(CreateBufferMaterializationPass(level, /*isSecondRun=*/true));
  tiling.addPass(CreateTilingPass());
  tiling.addPass(CreateFlowIOLegalizationPass(level));
  tiling.addPass(CreateDCEPass());
  tiling.addPass(CreateTilingPass());

  // Some filters are marked, so that they can be loaded before their flow begins.
  if (!options.parsed.Given("zuna-no-wt-early-start")) {
    tiling.addPass(CreateAnnotateWgtEarlyStartPass());
  }
  // Filters get the layout that the accelerator reads.
  manager.addPass(CreateFilterRepackingPass());
  auto& dispatch = manager.nest<mlir::func::FuncOp>();
  dispatch.addPass(CreateConstantMergePass());
  dispatch.addPass(CreateDCEPass());

  // Each flow is assigned to a core. Then waits are added, by which cores and their engines wait
  // for each other.
  dispatch.addPass(CreateFlowDispatchPass(cores, GetDispatchSearch(options),
                                          /*reorders=*/level >= 3 && !savesBandwidth));
  if (cores > 1) {
    dispatch.addPass(CreateInsertHSEOperationsPass(cores, /*hasBarriers=*/savesBandwidth));
  }
  dispatch.addPass(CreateDependencyAnalysisPass());
  dispatch.addPass(CreateWaitFlowAnalysisPass(cores));
}

// Imports the graph as an MLIR module, and turns its layers into flows, which are blocks with
// operations for ZUNA's engines. Returns nullptr if that fails.
mlir::OwningOpRef<mlir::ModuleOp> MakeFlows(mlir::MLIRContext& context, const qir::Graph& graph,
                                            const CompilerOptions& options, uint32_t cores) {
  // Write the errors that MLIR reports to the log.
  const mlir::ScopedDiagnosticHandler handler(&context, [](mlir::Diagnostic& diagnostic) {
    if (diagnostic.getSeverity() == mlir::DiagnosticSeverity::Error) {
      LogError("{}", diagnostic.str());
    }
  });

  auto module = qir::ImportModule(context, graph);
  if (!module) return nullptr;

  mlir::PassManager manager(&context);
  manager.enableVerifier(false);  // verify the module once, below, and not after each pass
  AddPasses(manager, options, cores);
  if (failed(manager.run(*module)) || failed(mlir::verify(*module))) return nullptr;
  if (options.parsed.Given("report-dummy-dma")) ReportCopies(*module);
  return module;
}

}  // namespace quiren::zuna::V3_0
