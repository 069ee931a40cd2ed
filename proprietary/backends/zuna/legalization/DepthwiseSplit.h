#pragma once

#include "qir/GraphBuilder.h"

namespace quiren::zuna {

// A depthwise convolution for every `channels` channels of the input, and one tensor out of their
// results. False when filter and bias aren't constants: nothing is made then.
bool SplitDepthwiseConvByChannels(qir::GraphBuilder& builder,
                                  const qir::DepthwiseConv2DLayer& layer, uint32_t channels);

}  // namespace quiren::zuna
