#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Returns a copy of the convolution with `channels` input channels, at most as many as it has. The
// copy only serves to ask whether such a convolution would fit the accelerator's buffers. It isn't
// in a graph, its weights may be any numbers, and the scale of its input and weights is 1.
qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels);

// Returns how many input channels of the convolution the accelerator can process at once: all of
// them, or else about as many as fit its buffers. In the second case, the number is a multiple of
// `alignment` if at least that many fit. Returns 0 if not even one channel fits. Also returns all
// if the convolution doesn't fit for another reason than its number of channels, for example
// because the bias of a depthwise convolution isn't constant.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment);

}  // namespace quiren::zuna
