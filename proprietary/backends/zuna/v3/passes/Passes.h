#pragma once

#include <mlir/Pass/Pass.h>

#include <memory>

#include "proprietary/backends/zuna/v3/passes/FlowDispatch.h"

// The passes over flows, each in a file of its own, in the order in which they first run. A flow is
// a block whose operations run on the engines of one core. FlowBlocks.h says more about them.
// `level` is the optimisation level from 0 to 3, normally that of the compiler option "opt".

namespace quiren::zuna::V3_0 {

// Replaces the uses of a function's arguments by `zuna.input_tensor` operations, since later passes
// expect that an operation owns the memory of each tensor.
std::unique_ptr<mlir::Pass> CreateLegalizeZUNAPass();

// Removes empty blocks, and operations whose results nothing uses. Some operations always stay,
// such as those that stand for the network's outputs. Runs after passes that may leave unused ones.
std::unique_ptr<mlir::Pass> CreateDCEPass();

// Moves operations that only describe tensors to the block before the first flow that uses them. If
// very many operations read a tensor, lets them read a view of it, which makes later passes faster.
std::unique_ptr<mlir::Pass> CreateBlockSchedulingPass();

// Gives each tensor a buffer in memory, and each buffer a channel mode, which tells how much room a
// pixel takes there. Inserts copies of tensors that must lie in several buffers. This pass runs
// again after flows have been joined. Then `isSecondRun` is true, and buffers that have a channel
// mode keep it.
std::unique_ptr<mlir::Pass> CreateBufferMaterializationPass(uint32_t level, bool isSecondRun);

// Annotates the constant filters that should be stored compressed: normally those that compression
// makes smaller by at least an eighth. If `isPruned` is true, the user has said that most weights
// of the network are zero, and the other filters are compressed, too. Filters stay as they are if
// their layout can't be compressed, or if there would be no tiles for their flow.
std::unique_ptr<mlir::Pass> CreateFilterAnalysisPass(bool isPruned);

// Joins successive flows to one flow where that seems to pay, since the results between them then
// needn't go through memory. Afterwards, all flows have tiles: the parts of a tensor that are
// computed one after the other if the chip's buffers can't hold all of it.
std::unique_ptr<mlir::Pass> CreateDLFPass(uint32_t level);

// Lets joined flows load their tables of constants with fewer commands where possible. Also
// annotates the operations that configure these loads, `zuna.CFLD_CFG`, with the value for the
// field `cfld_cnt_dist` of their commands.
std::unique_ptr<mlir::Pass> CreateCfldCfgPostProcessingPass();

// Finds tiles for each flow that has none yet. Such flows are inserted to copy tensors, after the
// other flows have got their tiles.
std::unique_ptr<mlir::Pass> CreateTilingPass();

// Inserts copies of tensors that an engine can't read because of their channel mode or their
// position in memory.
std::unique_ptr<mlir::Pass> CreateFlowIOLegalizationPass(uint32_t level);

// Annotates the filters that should be loaded before their flow begins.
std::unique_ptr<mlir::Pass> CreateAnnotateWgtEarlyStartPass();

// Reorders the weights of each constant filter as the accelerator reads them, and compresses the
// filters that are annotated for it, where possible.
std::unique_ptr<mlir::Pass> CreateFilterRepackingPass();

// Moves all constants to the function's first block.
std::unique_ptr<mlir::Pass> CreateConstantMergePass();

// Chooses a core for each flow, and annotates the last flow of each core. If `reorders` is true and
// there are several cores, also changes the order of the flows: a flow becomes ready once all flows
// whose results it reads are done, and flows that become ready earlier come first.
std::unique_ptr<mlir::Pass> CreateFlowDispatchPass(uint32_t cores, const DispatchSearch& search,
                                                   bool reorders);

// Lets a core wait until other cores have computed the tensors that it reads. If `hasBarriers` is
// true, the cores also wait for each other after layers on which all of them work.
std::unique_ptr<mlir::Pass> CreateInsertHSEOperationsPass(uint32_t cores, bool hasBarriers);

// Lets the engines within a core wait for each other's results.
std::unique_ptr<mlir::Pass> CreateDependencyAnalysisPass();

// Lets a flow wait for the flow before it on the same core if the two flows divide the share buffer
// among the engines in different ways. The share buffer is the memory on the chip through which
// engines pass on their results.
std::unique_ptr<mlir::Pass> CreateWaitFlowAnalysisPass(uint32_t cores);

}  // namespace quiren::zuna::V3_0
