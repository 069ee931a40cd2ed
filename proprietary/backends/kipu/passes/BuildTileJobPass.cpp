/*
 * Passes the memory controller, operations and fusion groups of three completed passes to
 * BuildTileJobs() and moves its result into `plan`, which stays unchanged on failure.
 */
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {

bool BuildTileJobPass::Run(qir::Graph&) {
  auto made = BuildTileJobs(*qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory,
                            qir::FindCompletedPass<CreateKipuOpPass>(completedPasses)->operations,
                            qir::FindCompletedPass<NetworkDeepFusionPass>(completedPasses)->groups);
  if (!made) return false;
  plan = std::move(*made);
  return true;
}

}  // namespace quiren::kipu
