#pragma once

#include "host/zuna3/Tiles.h"

namespace quiren::host::zuna3 {

// Checks where a batch places its data in the chip's buffers: in the share buffer, through which
// engines pass on their results, in the convolution buffer, and in the memory for tables. Throws
// CommandError if two engines disagree about a place, if data doesn't fit into its buffer, or if it
// overwrites other data that is still needed.
//
// The simulator's engines don't use these places, since they compute whole tensors.
void CheckPlaces(std::span<const Step> batch);

}  // namespace quiren::host::zuna3
