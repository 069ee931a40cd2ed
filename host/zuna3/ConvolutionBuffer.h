#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks how the convolutions of a batch use the convolution buffer. This is memory on the chip:
// the engine CBLD loads tiles of inputs and filters into it, and the engine CONV reads them there.
// Throws CommandError if a tile doesn't fit into the buffer, if it overwrites another one that is
// still needed, or if the two engines disagree about where a tile begins.
//
// The simulator's convolutions don't use this buffer, since they compute whole tensors.
void CheckConvolutionBuffer(std::span<const Step> batch);

}  // namespace quiren::host::zuna3
