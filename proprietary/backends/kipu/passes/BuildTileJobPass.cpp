#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {

bool BuildTileJobPass::Run(qir::Graph&) {
  plan = BuildTileJobs(*qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory,
                       qir::FindCompletedPass<CreateKipuOpPass>(completedPasses)->operations,
                       qir::FindCompletedPass<NetworkDeepFusionPass>(completedPasses)->groups);
  return plan != nullptr;
}

}  // namespace quiren::kipu
