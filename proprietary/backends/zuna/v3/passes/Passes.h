#pragma once

#include <mlir/Pass/Pass.h>

#include <memory>

#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

// The passes over flows, each in a file of its own, in the order in which they first run.
// FlowBlocks.h says what a flow is. `level` is the optimisation level from 0 to 3, the compiler
// option "opt".

namespace quiren::zuna::V3_0 {

// Replaces the arguments of a function by `zuna.input_tensor` operations, since later passes expect
// that an operation owns the memory of each tensor.
std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass();

// Removes operations that no output needs, and empty blocks. Runs after each pass that may leave
// some.
std::unique_ptr<mlir::Pass> CreateDCEPass();

// Moves operations that only describe tensors to the block before the first flow that uses them. If
// very many operations use a tensor, they get a view of it in common.
std::unique_ptr<mlir::Pass> CreateBlockSchedulingPass();

// Gives each tensor a buffer in memory, and each buffer a channel mode (see ChannelModes.h).
// Inserts copies of tensors that must lie in several buffers. Runs again after flows have been
// joined: then `isSecondRun` is true, and buffers that have a mode keep it.
std::unique_ptr<mlir::Pass> CreateBufferMaterializationPass(uint32_t level, bool isSecondRun);

// Marks the filters that are stored compressed: those that become smaller by it, or all if the
// caller has said that the network is pruned.
std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned);

// Joins successive flows where that is faster, so that their results needn't go through memory.
// Afterwards all flows have tiles.
std::unique_ptr<mlir::Pass> CreateDLFPass(uint32_t level);

// Lets joined flows load their tables of constants with fewer commands.
std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass();

// Finds tiles for each flow that has none, which is one without the note "FirstTileC". Later passes
// insert such flows to copy tensors.
std::unique_ptr<mlir::Pass> CreateTilingPass();

// Inserts copies of tensors that an engine can't read because of their channel mode or their
// position in memory.
std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level);

// Marks the filters that may be loaded before their flow begins.
std::unique_ptr<mlir::Pass> CreateAnnotateWgtEarlyStartPass();

// Writes filters in the order in which the accelerator reads them, some of them compressed.
std::unique_ptr<mlir::Pass> CreateFilterRepackingPass();

// Moves all constants to the function's first block.
std::unique_ptr<mlir::Pass> CreateConstantMergePass();

// Chooses a core for each flow. If `reorders` is true, also puts the flows into the order in which
// they become ready, that is, in which the flows whose results they read are done.
std::unique_ptr<mlir::Pass> CreateFlowDispatchPass(uint32_t cores, const DispatchSearch& search,
                                                   bool reorders);

// Lets a core wait until other cores have made the results that it reads. If `hasBarriers` is true,
// the cores also wait for each other after each layer on which all of them work.
std::unique_ptr<mlir::Pass> CreateInsertHSEOperationsPass(uint32_t cores, bool hasBarriers);

// Lets the engines of a core wait for each other's results.
std::unique_ptr<mlir::Pass> CreateDependencyAnalysisPass();

// Lets a flow wait until the flow before it on the same core is done, if the two divide the share
// buffer among their engines in different ways.
std::unique_ptr<mlir::Pass> CreateWaitFlowAnalysisPass(uint32_t cores);

}  // namespace quiren::zuna::V3_0
