#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader) {
  const uint32_t mode = WalkToInterfaceOp(loader->getOperand(kLoaderInput)).getBufferCMode();
  if ((mode != kNarrowCMode && mode != kDefaultCMode) || mlir::isa<CbldWtOp, CfldBnOp>(loader)) {
    return mode;
  }
  return std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode ? kNarrowCMode : kDefaultCMode;
}

}  // namespace quiren::zuna::V3_0
