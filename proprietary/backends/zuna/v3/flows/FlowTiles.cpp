#include "proprietary/backends/zuna/v3/flows/FlowTiles.h"

#include "proprietary/backends/zuna/v3/flows/Decisions.h"

namespace quiren::zuna::V3_0 {

using mlir::zuna::V3_0::Delegation;

StepStatus PushStep(TileContext& context, mlir::Block& flow) {
  const StepStatus status = context.AddStep();
  if (status != StepStatus::Joined) return status;
  Delegation::Get(context).flows.push_back(&flow);
  for (mlir::Operation& op : flow) {
    auto step = mlir::dyn_cast<mlir::zuna::V3_0::TileStepInterface>(op);
    if (step && failed(step.pushTileStep(context))) return StepStatus::Refused;
  }
  return context.CheckStep();
}

void CommitTiles(TileContext& context) {
  const Delegation& delegation = Delegation::Get(context);
  WriteDecisions(context, delegation);
  JoinFlows(context, delegation);
}

}  // namespace quiren::zuna::V3_0
