#pragma once

#include <memory>

#include "compiler/CompilerOptions.h"
#include "proprietary/backends/kipu/KipuOp.h"
#include "proprietary/backends/kipu/MemCtrl.h"
#include "proprietary/backends/kipu/NetworkInfo.h"
#include "proprietary/backends/kipu/OperationLibraries.h"
#include "proprietary/backends/kipu/platform/KIPUMemoryMgr.h"
#include "proprietary/backends/kipu/tiles/TileJobs.h"
#include "qir/passes/Pass.h"

// The passes that compile a graph for the KIPU, in the order in which they run. Most have a file of
// their own name. Only the first one, OperationFusionPass, changes the graph. The others belong to
// a second pipeline. Each of them, except for the last one, keeps its result, which later passes
// get by qir::FindCompletedPass().

namespace quiren::kipu {

// Fuses an activation with the layer before it if one operation can do both. The two layers become
// a CompositeLayer.
struct OperationFusionPass : qir::Pass {
  explicit OperationFusionPass(const KipuOpRegistrationTable& table) : operations(table) {}
  bool Run(qir::Graph& graph) override;

  const KipuOpRegistrationTable& operations;
};

// Numbers the graph's layers, and collects what the other passes need to know about its tensors.
struct ParseQirNetworkPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  NetworkInfo network;
};

// Creates the object in which the other passes request memory.
struct CreateMemCtrlPass : qir::Pass {
  explicit CreateMemCtrlPass(const KIPURuntimeConfig& runtimeConfig) : config(runtimeConfig) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const KIPURuntimeConfig& config;
  std::unique_ptr<MemCtrl> memory;
};

// Lets the operation libraries create an operation for each layer: an object that knows how the
// layer can be cut into tiles, and records the layer's kernels.
struct CreateKipuOpPass : qir::Pass {
  explicit CreateKipuOpPass(const KipuOpRegistrationTable& table) : registrations(table) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const KipuOpRegistrationTable& registrations;
  std::vector<KipuOp> operations;  // by the layer's index
};

// Groups layers that should run together, tile by tile. The results that they pass to each other
// then need memory for only one tile.
struct NetworkDeepFusionPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  // Each group lists the indices of its layers. Groups and layers are in the order of execution.
  std::vector<std::vector<uint32_t>> groups;
};

// Takes the groups of layers that NetworkDeepFusionPass has made, and cuts them into tiles if
// possible. Requests memory for the tiles, and lists the copies, fills and kernels that process
// them.
struct BuildTileJobPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  TileJobPlan plan;
};

// Finds a place for each memory request, creates the buffers of requests and tensors, and fills
// those of constants.
struct RunMemoryPlanPass : qir::Pass {
  RunMemoryPlanPass(const CompilerOptions& compilerOptions, const KIPURuntimeConfig& runtimeConfig,
                    platforms::kipu_dev::KIPUMemoryMgr& memoryManager)
      : options(compilerOptions), config(runtimeConfig), manager(memoryManager) {}
  // Releases the buffers in `handles`.
  ~RunMemoryPlanPass() override;
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const CompilerOptions& options;
  const KIPURuntimeConfig& config;
  platforms::kipu_dev::KIPUMemoryMgr& manager;
  dla::MemoryMap memoryMap;       // describes the graph's inputs and outputs
  std::vector<uint64_t> handles;  // the buffers that `manager` keeps for this pass
};

// Fills the batch, which is the runtime's list of commands, and finishes it. The batch gets the
// commands of all copies, fills and kernels that BuildTileJobPass has listed, except for needless
// copies.
struct LowerQirToCommandInfoPass : qir::Pass {
  explicit LowerQirToCommandInfoPass(const KIPURuntimeConfig& runtimeConfig)
      : config(runtimeConfig) {}
  bool Run(qir::Graph& graph) override;

  const KIPURuntimeConfig& config;
};

}  // namespace quiren::kipu
