#pragma once

#include "proprietary/backends/zuna/legalization/Rewriter.h"

namespace quiren::zuna {

// The layer with another number of input channels, to ask whether it fits. It is no part of any
// graph, and its operands have no data.
qir::LayerPtr<> MakeConvCandidate(qir::Context& context, const qir::Conv2DBase& layer,
                                  uint32_t channels);

// How many input channels can be computed at once: all, or about the most that fit, a multiple of
// `alignment` where there are that many. 0 when not even one fits.
uint32_t FindInputChannels(Rewriter& rewriter, const qir::Conv2DBase& layer, uint32_t alignment);

}  // namespace quiren::zuna
