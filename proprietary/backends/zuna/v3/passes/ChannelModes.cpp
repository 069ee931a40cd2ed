#include "proprietary/backends/zuna/v3/passes/ChannelModes.h"

#include "proprietary/backends/zuna/v3/dialect/Queries.h"

namespace quiren::zuna::V3_0 {

using namespace mlir::zuna::V3_0;

// Returns the channel mode of the tensor that a loader reads, which tells how much room a pixel
// takes in memory. The tensor can be a view of a buffer, and then have another mode than the
// buffer. For example, a view can have every second pixel of a buffer with mode 4. The pixels of
// this view lie 8 elements apart. This is too far for mode 4, so the view has mode 16.
uint32_t GetBufferCModeForLoaderView(mlir::Operation* loader) {
  const uint32_t mode = WalkToInterfaceOp(loader->getOperand(kLoaderInput)).getBufferCMode();
  // Filters and factors always have the mode of their buffer. So do all other tensors if this mode
  // is neither 4 nor 16.
  if ((mode != kNarrowCMode && mode != kDefaultCMode) || mlir::isa<CbldWtOp, CfldBnOp>(loader)) {
    return mode;
  }
  // Otherwise, the distance between neighbouring pixels decides: the mode is 4 if they lie at most
  // 4 elements apart, and 16 if they lie farther apart.
  return std::abs(GetInputPitch(loader).pitchW) <= kNarrowCMode ? kNarrowCMode : kDefaultCMode;
}

}  // namespace quiren::zuna::V3_0
