#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Returns the channel mode with which a loader sees its tensor in memory. This mode says how much
// room each pixel takes. It is normally that of the buffer. But the loader may read a view of the
// buffer, in which pixels lie closer together or farther apart. So if the buffer has the mode 4 or
// 16, the distance between two pixels decides between these modes, except for loaders of filters
// and factors.
uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader) {
  const uint32_t mode = WalkToInterfaceOp(loader->getOperand(kLoaderInput)).getBufferCMode();
  if ((mode != kNarrowCMode && mode != kDefaultCMode) || mlir::isa<CbldWtOp, CfldBnOp>(loader)) {
    return mode;
  }
  return std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode ? kNarrowCMode : kDefaultCMode;
}

}  // namespace quiren::zuna::V3_0
