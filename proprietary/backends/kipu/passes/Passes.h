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

// The passes that make a graph ready for the KIPU, each in a file of its own name, in the order in
// which they run. All but the first belong to one pipeline, and find what the others made with
// qir::FindCompletedPass.

namespace quiren::kipu {

// Activations join the layer before them, as a composite, where its operation can do both.
struct OperationFusionPass : qir::Pass {
  explicit OperationFusionPass(const KipuOpRegistrationTable& table) : operations(table) {}
  bool Run(qir::Graph& graph) override;

  const KipuOpRegistrationTable& operations;
};

struct ParseQirNetworkPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  NetworkInfo network;
};

struct CreateMemCtrlPass : qir::Pass {
  explicit CreateMemCtrlPass(const KIPURuntimeConfig& runtimeConfig) : config(runtimeConfig) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const KIPURuntimeConfig& config;
  std::unique_ptr<MemCtrl> memory;
};

// Asks the operation libraries for an operation for each layer.
struct CreateKipuOpPass : qir::Pass {
  explicit CreateKipuOpPass(const KipuOpRegistrationTable& table) : registrations(table) {}
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const KipuOpRegistrationTable& registrations;
  std::vector<KipuOp> operations;  // by the layer's index
};

// Decides which layers run as one.
struct NetworkDeepFusionPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  std::vector<std::vector<uint32_t>> groups;  // of layers by their index, in the order of execution
};

// Cuts the network into tiles, asks for their buffers, and lists what is done for them.
struct BuildTileJobPass : qir::Pass {
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  TileJobPlan plan;
};

// Makes the buffers that have been asked for, and fills those of constants.
struct RunMemoryPlanPass : qir::Pass {
  RunMemoryPlanPass(const CompilerOptions& compilerOptions, const KIPURuntimeConfig& runtimeConfig,
                    platforms::kipu_dev::KIPUMemoryMgr& memoryManager)
      : options(compilerOptions), config(runtimeConfig), manager(memoryManager) {}
  // Gives all of these buffers back.
  ~RunMemoryPlanPass() override;
  bool ProvidesResult() const override { return true; }
  bool Run(qir::Graph& graph) override;

  const CompilerOptions& options;
  const KIPURuntimeConfig& config;
  platforms::kipu_dev::KIPUMemoryMgr& manager;
  dla::MemoryMap memoryMap;  // of the graph's inputs and outputs
  std::vector<uint64_t> handles;
};

// Writes all that the tile jobs list into the batch, and finishes that.
struct LowerQirToCommandInfoPass : qir::Pass {
  explicit LowerQirToCommandInfoPass(const KIPURuntimeConfig& runtimeConfig)
      : config(runtimeConfig) {}
  bool Run(qir::Graph& graph) override;

  const KIPURuntimeConfig& config;
};

}  // namespace quiren::kipu
