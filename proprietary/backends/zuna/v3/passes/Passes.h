#pragma once

#include <mlir/Pass/Pass.h>

#include <memory>

#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

// Passes over flows, in the order in which they run. A file each.

namespace quiren::zuna::V3_0 {

// Arguments of a function become `zuna.input_tensor`s: all memory belongs to operations.
std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass();

// Removes what no output needs. Runs again and again.
std::unique_ptr<mlir::Pass> CreateDCEPass();

// Moves descriptions of tensors to the first flow that needs them. Many readers of one tensor get a
// view together.
std::unique_ptr<mlir::Pass> CreateBlockSchedulingPass();

// Gives each tensor one buffer, copying where several are wanted, and the buffers their channel
// modes. Levels are those of the caller's "opt". Runs again after flows have joined.
std::unique_ptr<mlir::Pass> CreateBufferMaterializationPass(uint32_t level, bool isSecondRun);

// Marks filters that are worth compressing. Pruned ones always are.
std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned);

// Joins flows, so that results needn't go through memory. All flows have tiles afterwards.
std::unique_ptr<mlir::Pass> CreateDLFPass(uint32_t level);

// Loads the tables of joined flows together.
std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass();

// Finds tiles for flows that have none, one by one. A flow with tiles bears "FirstTileC". Runs
// again behind the next pass.
std::unique_ptr<mlir::Pass> CreateTilingPass();

// Copies tensors that an engine can't read where or as they lie.
std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level);

// Lets filters be loaded before their flow begins.
std::unique_ptr<mlir::Pass> CreateAnnotateWgtEarlyStartPass();

// Writes filters in the order in which the accelerator reads them.
std::unique_ptr<mlir::Pass> CreateFilterRepackingPass();

// Moves constants to the front.
std::unique_ptr<mlir::Pass> CreateConstantMergePass();

// Gives each flow a core.
std::unique_ptr<mlir::Pass> CreateFlowDispatchPass(uint32_t cores, const DispatchSearch& search,
                                                   bool reorders);

// Cores wait for each other's results, and with barriers also after each layer that all work on.
std::unique_ptr<mlir::Pass> CreateInsertHSEOperationsPass(uint32_t cores, bool hasBarriers);

// Engines of a core wait for each other.
std::unique_ptr<mlir::Pass> CreateDependencyAnalysisPass();

// Flows wait for the one before them where they use the share buffer otherwise.
std::unique_ptr<mlir::Pass> CreateWaitFlowAnalysisPass(uint32_t cores);

}  // namespace quiren::zuna::V3_0
