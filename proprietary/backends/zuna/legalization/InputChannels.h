#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// Returns a copy of the convolution with only `channels` input channels. The caller must not ask
// for more channels than `layer` has. The copy only serves to ask whether such a convolution would
// fit the accelerator's buffers. It isn't in a graph, its weights may be any numbers, and the scale
// of its input and weights is 1.
qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels);

// Returns how many input channels of the convolution a command should process at once. If all of
// them are too many for the accelerator's buffers, this is about the largest number that fits: a
// multiple of `alignment` if at least that many fit, and 0 if not even one channel fits. Otherwise,
// it is the number of all channels, even if the accelerator can't compute the convolution for
// another reason, for example because the bias of a depthwise convolution isn't constant.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment);

}  // namespace quiren::zuna
